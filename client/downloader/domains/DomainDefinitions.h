#pragma once

#include <unordered_map>

#include "client/downloader/domains/NetworkDomainManager.h"

namespace tarvel::client {

// Everything that a NetworkDomainManager holds, as one value without a lock. Only the manager uses it: readers share an
// immutable one, and a change works on a copy.
struct DomainDefinitions {
    DomainDefinitions();

    std::vector<GUGPtr> gugs;
    std::set<Bytes> gug_keys_to_display;
    std::vector<URLClassPtr> url_classes;  // sorted by name
    std::set<Bytes> url_class_keys_to_display;
    std::vector<PageParserPtr> parsers;  // sorted by name
    URLClassKeysToParserKeys links;
    DefaultTagImportOptions tag_import_options;
    NetworkContextsToCustomHeaderDicts headers;

    // Derived from the lists by RecalcCache.
    std::unordered_map<std::string, std::vector<URLClassPtr>> url_classes_by_domain;  // in the order they are tried
    std::unordered_map<Bytes, PageParserPtr> parsers_by_key;
    std::vector<std::string> parser_namespaces;

    void RecalcCache();

    URLClassPtr GetURLClass(std::string_view url) const;
    // The normalised URL at the end of the API links, with its class. Throws URLClassException.
    std::pair<std::string, URLClassPtr> FollowAPILinks(std::string_view url) const;
    PageParserPtr GetLinkedParser(const URLClass& url_class) const;  // null when there is none

    void SetGUGs(std::vector<GUGPtr> new_gugs);
    void SetURLClasses(std::vector<URLClassPtr> new_url_classes);
    void SetParsers(std::vector<PageParserPtr> new_parsers);
    void AddLinks(const URLClassKeysToParserKeys& new_links);  // they replace existing ones

    JsonValue ToJson() const;
    static DomainDefinitions FromJson(const JsonValue& info);
    static JsonValue UpdateInfo(int version, const JsonValue& old_info);  // to the next version
};

}  // namespace tarvel::client
