#include "client/downloader/domains/DomainDefinitions.h"

#include <fmt/format.h>

#include "client/core/import_options/TagImportOptions.h"
#include "client/downloader/parsing/PageParser.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/serialisation/SerialisableBytesDictionary.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

using StoredHeaders = std::map<NetworkContext, std::vector<std::pair<std::string, CustomHeader>>>;

template <class T>
void SortByName(std::vector<T>& objects) {
    StableSort(objects, [](const T& a, const T& b) { return a->GetName() < b->GetName(); });
}

JsonValue WriteTagImportOptions(const DefaultTagImportOptions& options) {
    return ToJsonList(options.file_posts, options.watchables, options.by_url_class_key);
}

[[noreturn]] void ThrowAPILoop(std::string_view url, size_t size) {
    std::string reason = size == 1   ? "the url class API-linked to itself"
                         : size == 2 ? "the url class and its API url class API-linked to each other"
                                     : fmt::format("it and its API url classes linked in a loop of size {}", size);
    throw URLClassException(fmt::format("Could not find an API URL Class for {} as {}!", url, reason));
}

}  // namespace

DomainDefinitions::DomainDefinitions()
    : tag_import_options{std::make_shared<TagImportOptions>(), std::make_shared<TagImportOptions>(), {}} {}

void DomainDefinitions::RecalcCache() {
    std::vector<URLClassPtr> sorted = url_classes;
    SortURLClassesByDescendingComplexity(sorted);
    url_classes_by_domain.clear();
    for (const URLClassPtr& url_class : sorted) url_classes_by_domain[url_class->GetDomain()].push_back(url_class);

    parsers_by_key.clear();
    std::set<std::string> namespaces;
    for (const PageParserPtr& parser : parsers) {
        parsers_by_key[parser->GetParserKey()] = parser;
        namespaces.merge(parser->GetNamespaces());
    }
    parser_namespaces.assign(namespaces.begin(), namespaces.end());
}

URLClassPtr DomainDefinitions::GetURLClass(std::string_view url) const {
    auto candidates = url_classes_by_domain.find(ToLower(ConvertURLIntoSecondLevelDomain(url)));
    if (candidates == url_classes_by_domain.end()) return nullptr;
    DissectedURL dissected(url);
    for (const URLClassPtr& url_class : candidates->second) {
        if (url_class->Matches(dissected)) return url_class;
    }
    return nullptr;
}

std::pair<std::string, URLClassPtr> DomainDefinitions::FollowAPILinks(std::string_view url) const {
    URLClassPtr url_class = GetURLClass(url);
    if (!url_class) throw URLClassException(fmt::format("Could not find a URL Class for {}!", url));

    std::string current(url);
    std::set<URLClassPtr> seen{url_class};
    while (url_class->UsesAPIURL()) {
        try {
            current = url_class->GetAPIURL(current);
        } catch (const StringConvertException& e) {
            throw URLClassException(e.what());
        }
        url_class = GetURLClass(current);
        if (!url_class) {
            throw URLClassException(fmt::format(
                "Could not find an API URL Class for {} URL, which originally came from {}!", current, url));
        }
        if (!seen.insert(url_class).second) ThrowAPILoop(url, seen.size());
    }
    return {url_class->Normalise(current), url_class};
}

PageParserPtr DomainDefinitions::GetLinkedParser(const URLClass& url_class) const {
    auto link = links.find(url_class.url_class_key);
    if (link == links.end() || !link->second) return nullptr;
    auto parser = parsers_by_key.find(*link->second);
    return parser == parsers_by_key.end() ? nullptr : parser->second;
}

void DomainDefinitions::SetGUGs(std::vector<GUGPtr> new_gugs) {
    std::set<Bytes> old_keys;
    for (const GUGPtr& gug : gugs) old_keys.insert(gug->gug_key);
    gugs = std::move(new_gugs);
    for (const GUGPtr& gug : gugs) {
        if (!old_keys.contains(gug->gug_key)) gug_keys_to_display.insert(gug->gug_key);
    }
}

void DomainDefinitions::SetURLClasses(std::vector<URLClassPtr> new_url_classes) {
    std::set<Bytes> old_keys;
    for (const URLClassPtr& url_class : url_classes) old_keys.insert(url_class->url_class_key);
    url_classes = std::move(new_url_classes);
    SortByName(url_classes);

    std::set<Bytes> keys;
    for (const URLClassPtr& url_class : url_classes) {
        const Bytes& key = url_class->url_class_key;
        keys.insert(key);
        if (url_class->IsPostURL() && !old_keys.contains(key)) url_class_keys_to_display.insert(key);
    }
    std::erase_if(url_class_keys_to_display, [&](const Bytes& key) { return !keys.contains(key); });
    std::erase_if(links, [&](const auto& link) { return !keys.contains(link.first); });
    for (const auto& [url_class, api_class] : ConvertURLClassesIntoAPIPairs(url_classes)) {
        links.erase(url_class->url_class_key);
    }
    RecalcCache();
}

void DomainDefinitions::SetParsers(std::vector<PageParserPtr> new_parsers) {
    parsers = std::move(new_parsers);
    SortByName(parsers);
    RecalcCache();
    std::erase_if(links, [&](const auto& link) { return !link.second || !parsers_by_key.contains(*link.second); });
}

void DomainDefinitions::AddLinks(const URLClassKeysToParserKeys& new_links) {
    for (const auto& [url_class_key, parser_key] : new_links) links[url_class_key] = parser_key;
}

JsonValue DomainDefinitions::ToJson() const {
    SerialisableBytesDictionary stored_links;
    for (const auto& [url_class_key, parser_key] : links) {
        if (parser_key) {
            stored_links.Set(url_class_key, *parser_key);
        } else {
            stored_links.Set(url_class_key, std::nullopt);
        }
    }
    StoredHeaders stored_headers;
    for (const auto& [context, dict] : headers) stored_headers[context].assign(dict.begin(), dict.end());

    return ToJsonList(ToSerialisableListTuple(gugs), gug_keys_to_display, ToSerialisableListTuple(url_classes),
                      url_class_keys_to_display, stored_links.GetSerialisableTuple(),
                      WriteTagImportOptions(tag_import_options), ToSerialisableListTuple(parsers), stored_headers);
}

DomainDefinitions DomainDefinitions::FromJson(const JsonValue& info) {
    DomainDefinitions result;
    JsonValue gugs, url_classes, options, parsers;
    std::shared_ptr<SerialisableBytesDictionary> links;
    StoredHeaders headers;
    ReadJsonList(info, gugs, result.gug_keys_to_display, url_classes, result.url_class_keys_to_display, links, options,
                 parsers, headers);

    result.gugs = FromSerialisableListTuple<GUGPtr>(gugs);
    result.url_classes = FromSerialisableListTuple<URLClassPtr>(url_classes);
    result.parsers = FromSerialisableListTuple<PageParserPtr>(parsers);
    SortByName(result.url_classes);
    SortByName(result.parsers);
    result.links = links->ToMap<Bytes, std::optional<Bytes>>();
    DefaultTagImportOptions& defaults = result.tag_import_options;
    ReadJsonList(options, defaults.file_posts, defaults.watchables, defaults.by_url_class_key);
    for (const auto& [context, list] : headers) result.headers[context].insert(list.begin(), list.end());
    result.RecalcCache();
    return result;
}

JsonValue DomainDefinitions::UpdateInfo(int version, const JsonValue& old_info) {
    const JsonValue empty_list = ToSerialisableListTuple(std::vector<GUGPtr>());
    JsonValue gugs, url_classes, displayed, links, options, parsers, headers;

    if (version == 1) {
        ReadJsonList(old_info, url_classes, headers);
        std::map<std::string, bool> names_to_display;
        JsonList post_parser_keys, gallery_parser_keys;
        for (const URLClassPtr& url_class : FromSerialisableListTuple<URLClassPtr>(url_classes)) {
            if (url_class->IsPostURL()) names_to_display[url_class->GetName()] = true;
            if (!url_class->IsParsable()) continue;
            (url_class->IsPostURL() ? post_parser_keys : gallery_parser_keys)
                .push_back(ToJsonList(url_class->GetName(), std::nullopt));
        }
        return ToJsonList(url_classes, names_to_display, JsonValue(post_parser_keys), JsonValue(gallery_parser_keys),
                          headers);
    }
    if (version == 2) {
        JsonValue post_parser_keys, gallery_parser_keys;
        ReadJsonList(old_info, url_classes, displayed, post_parser_keys, gallery_parser_keys, headers);
        std::map<std::string, bool> names_to_display;
        if (displayed.is_object()) {
            names_to_display = tarvel::FromJson<std::map<std::string, bool>>(displayed);
        } else {
            auto pairs = tarvel::FromJson<std::vector<std::pair<std::string, bool>>>(displayed);
            names_to_display.insert(pairs.begin(), pairs.end());
        }
        // Old classes get a random key each time they are read, so the list is written again with these keys.
        auto classes = FromSerialisableListTuple<URLClassPtr>(url_classes);
        std::set<Bytes> keys;
        for (const URLClassPtr& url_class : classes) {
            if (names_to_display[url_class->GetName()]) keys.insert(url_class->url_class_key);
        }
        return ToJsonList(ToSerialisableListTuple(classes), keys, SerialisableBytesDictionary().GetSerialisableTuple(),
                          empty_list, headers);
    }
    if (version == 3) {
        ReadJsonList(old_info, url_classes, displayed, links, parsers, headers);
        options = WriteTagImportOptions(DomainDefinitions().tag_import_options);
        return ToJsonList(url_classes, displayed, links, options, parsers, headers);
    }
    if (version == 4) {
        ReadJsonList(old_info, url_classes, displayed, links, options, parsers, headers);
        return ToJsonList(empty_list, url_classes, displayed, links, options, parsers, headers);
    }
    ReadJsonList(old_info, gugs, url_classes, displayed, links, options, parsers, headers);
    std::set<Bytes> gug_keys;
    for (const GUGPtr& gug : FromSerialisableListTuple<GUGPtr>(gugs)) {
        if (!HasText(gug->GetName(), "ugoira")) gug_keys.insert(gug->gug_key);
    }
    return ToJsonList(gugs, gug_keys, url_classes, displayed, links, options, parsers, headers);
}

}  // namespace tarvel::client
