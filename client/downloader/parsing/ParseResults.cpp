#include "client/downloader/parsing/ParseResults.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/downloader/parsing/DecimalInteger.h"
#include "foundation/base/Collections.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

// Calls `visit(additional_info, value)` for each result of one kind.
template <class Content, class Value = std::string, class Visit>
void ForEach(const ParseResults& results, const Visit& visit) {
    for (const ParseResult& result : results) {
        const auto* info = std::get_if<Content>(&result.content->additional_info);
        const auto* value = std::get_if<Value>(&result.value);
        if (info && value) visit(*info, *value);
    }
}

}  // namespace

std::set<std::string> GetTagsFromParseResults(const ParseResults& results) {
    std::vector<std::string> tags;
    ForEach<TagContent>(results, [&](const TagContent& info, const std::string& subtag) {
        tags.push_back(CombineTag(info.tag_namespace, subtag));
    });
    return CleanTags(tags);
}

std::vector<std::string> GetURLsFromParseResults(const ParseResults& results, const std::vector<URLType>& url_types,
                                                 bool only_get_top_priority) {
    using Group = std::pair<int64_t, std::vector<std::string>>;
    std::vector<Group> groups;
    ForEach<URLContent>(results, [&](const URLContent& info, const std::string& url) {
        if (!Contains(url_types, info.url_type)) return;
        auto group = std::ranges::find(groups, info.priority, &Group::first);
        if (group == groups.end()) group = groups.insert(group, {info.priority, {}});
        group->second.push_back(url);
    });

    if (only_get_top_priority && !groups.empty()) {
        return DedupeList(std::move(std::ranges::max_element(groups, {}, &Group::first)->second));
    }
    std::vector<std::string> urls;
    for (Group& group : groups) std::ranges::move(group.second, std::back_inserter(urls));
    return DedupeList(std::move(urls));
}

std::vector<std::pair<std::string, Bytes>> GetHashesFromParseResults(const ParseResults& results) {
    std::vector<std::pair<std::string, Bytes>> hashes;
    ForEach<HashContent, Bytes>(
        results, [&](const HashContent& info, const Bytes& hash) { hashes.emplace_back(info.hash_type, hash); });
    return hashes;
}

std::optional<int64_t> GetTimestampFromParseResults(const ParseResults& results, int timestamp_type) {
    std::optional<int64_t> earliest;
    ForEach<TimestampContent>(results, [&](const TimestampContent& info, const std::string& text) {
        const std::optional<int64_t> timestamp = ReadDecimalInteger(text);
        if (info.timestamp_type == timestamp_type && timestamp && (!earliest || *timestamp < *earliest)) {
            earliest = timestamp;
        }
    });
    if (earliest && timestamp_type == TIMESTAMP_TYPE_SOURCE) return std::min(*earliest, GetNow() - 30);
    return earliest;
}

std::optional<std::string> GetTitleFromAllParseResults(const AllParseResults& all_results) {
    std::optional<std::pair<int64_t, std::string_view>> best;
    for (const ParseResults& results : all_results) {
        ForEach<TitleContent>(results, [&](const TitleContent& info, std::string_view title) {
            if (!best || *best < std::pair(info.priority, title)) best.emplace(info.priority, title);
        });
    }
    if (!best) return std::nullopt;
    return std::string(best->second);
}

std::optional<std::pair<std::string, std::string>> GetVariableFromParseResults(const ParseResults& results) {
    std::optional<std::pair<std::string, std::string>> variable;
    ForEach<VariableContent>(results, [&](const VariableContent& info, const std::string& value) {
        if (!variable) variable.emplace(info.variable_name, value);
    });
    return variable;
}

std::string ConvertParseResultToPrettyString(const ParseResult& result) {
    struct {
        std::string operator()(const TagContent&) const {
            const std::set<std::string> tags = GetTagsFromParseResults({result});
            return fmt::format("tag: {}", tags.empty() ? "unparsable tag, will likely be discarded" : *tags.begin());
        }
        std::string operator()(const URLContent& info) const {
            return fmt::format("{} (priority {}): {}", url_type_string_lookup[info.url_type], info.priority, text);
        }
        std::string operator()(const HashContent& info) const {
            const auto* hash = std::get_if<Bytes>(&result.value);
            return fmt::format("{} hash: {}", info.hash_type, hash ? hash->ToHex() : text);
        }
        std::string operator()(const TimestampContent&) const {
            const std::optional<int64_t> timestamp = ReadDecimalInteger(text);
            return fmt::format("source time: {}",
                               timestamp ? ConvertTimestampToPrettyTime(timestamp) : "could not convert to integer");
        }
        std::string operator()(const TitleContent& info) const {
            return fmt::format("watcher page title (priority {}): {}", info.priority, text);
        }
        std::string operator()(const VetoContent&) const { return fmt::format("veto: {}", result.content->name); }
        std::string operator()(const VariableContent& info) const {
            return fmt::format("temp variable \"{}\": {}", info.variable_name, text);
        }

        const ParseResult& result;
        std::string text;
    } describe{result, MakeParsedTextPretty(result.value)};
    return std::visit(describe, result.content->additional_info);
}

}  // namespace tarvel::client
