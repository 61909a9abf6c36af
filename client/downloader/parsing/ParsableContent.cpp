#include "client/downloader/parsing/ParsableContent.h"

#include <algorithm>
#include <map>

#include <fmt/format.h>

#include "foundation/base/TextLookup.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// What distinguishes contents of one type in a summary.
std::string GetDetail(const AdditionalInfo& info) {
    if (const auto* tags = std::get_if<TagContent>(&info)) return tags->tag_namespace;
    if (const auto* hash = std::get_if<HashContent>(&info)) return hash->hash_type;
    if (const auto* variable = std::get_if<VariableContent>(&info)) return variable->variable_name;
    if (const auto* url = std::get_if<URLContent>(&info)) {
        if (url->url_type == URL_TYPE_DESIRED) return "downloadable/pursuable url";
        return url->url_type == URL_TYPE_SOURCE ? "associable/source url" : "gallery next page url";
    }
    return {};
}

}  // namespace

ContentType ParsableContent::GetContentType() const {
    // In the order of AdditionalInfo's alternatives.
    constexpr std::array<ContentType, std::variant_size_v<AdditionalInfo>> TYPES = {
        CONTENT_TYPE_MAPPINGS, CONTENT_TYPE_URLS, CONTENT_TYPE_HASH,    CONTENT_TYPE_TIMESTAMP,
        CONTENT_TYPE_TITLE,    CONTENT_TYPE_VETO, CONTENT_TYPE_VARIABLE};
    return TYPES[additional_info.index()];
}

void MergeParsableContent(ParsableContents& contents, const ParsableContents& more) {
    for (const ParsableContent& content : more) {
        if (!Contains(contents, content)) contents.push_back(content);
    }
}

std::set<std::string> GetNamespacesFromParsableContent(const ParsableContents& contents) {
    std::set<std::string> namespaces;
    for (const ParsableContent& content : contents) {
        if (const auto* tags = std::get_if<TagContent>(&content.additional_info))
            namespaces.insert(tags->tag_namespace);
    }
    return namespaces;
}

std::string ConvertParsableContentToPrettyString(const ParsableContents& contents, bool include_veto) {
    std::map<std::pair<ContentType, std::string>, std::set<std::string>> groups;
    for (const ParsableContent& content : contents) {
        groups[{content.GetContentType(), content.name}].insert(GetDetail(content.additional_info));
    }

    std::vector<std::string> texts;
    for (const auto& [group, detail_set] : groups) {
        const auto& [type, name] = group;
        std::vector<std::string> details(detail_set.begin(), detail_set.end());
        if (type == CONTENT_TYPE_URLS) {
            texts.insert(texts.end(), details.begin(), details.end());
        } else if (type == CONTENT_TYPE_MAPPINGS) {
            if (std::erase(details, "") > 0) details.emplace_back("unnamespaced");
            texts.push_back(fmt::format("tags: {}", JoinTexts(details, ", ")));
        } else if (type == CONTENT_TYPE_HASH) {
            texts.push_back(fmt::format("{}: {}", details.size() == 1 ? "hash" : "hashes", JoinTexts(details, ", ")));
        } else if (type == CONTENT_TYPE_TIMESTAMP) {
            texts.emplace_back("source time");
        } else if (type == CONTENT_TYPE_TITLE) {
            texts.emplace_back("watcher page title");
        } else if (type == CONTENT_TYPE_VARIABLE) {
            texts.push_back(fmt::format("temp variables: {}", JoinTexts(details, ", ")));
        } else if (include_veto) {
            texts.push_back(fmt::format("veto: {}", name));
        }
    }
    std::ranges::sort(texts);
    return texts.empty() ? "nothing" : JoinTexts(texts, ", ");
}

}  // namespace tarvel::client
