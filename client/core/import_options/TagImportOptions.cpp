#include "client/core/import_options/TagImportOptions.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/commands/ContentUpdateTools.h"
#include "client/core/services/KnownServices.h"
#include "client/core/tag_rules/TagRules.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// Of older versions: a map by hexadecimal service keys, or the list of its pairs.
std::map<ServiceKey, std::set<std::string>> ReadKeysToTexts(const JsonValue& value) {
    using Texts = std::set<std::string>;
    if (!value.is_object()) return FromJson<std::map<ServiceKey, Texts>>(value);
    std::map<ServiceKey, Texts> result;
    for (auto& [hex, texts] : FromJson<std::map<std::string, Texts>>(value)) {
        result[ServiceKey::FromHex(hex)] = std::move(texts);
    }
    return result;
}

}  // namespace

void TagImportOptions::CheckBlacklist(const Tags& tags, const TagRules& rules) const {
    if (tag_blacklist.AllowsEverything()) return;
    for (const Tags& tested : {tags, rules.CollapseTags(COMBINED_TAG_SERVICE_KEY, tags)}) {
        const Tags passed = tag_blacklist.Filter(tested);
        std::vector<std::string> refused;
        std::ranges::set_difference(tested, passed, std::back_inserter(refused));
        if (!refused.empty()) {
            throw VetoException(JoinTexts(SortNumericTags(std::move(refused)), ", ") + " is blacklisted!");
        }
    }
}

ServiceKeysToContentUpdates TagImportOptions::GetServiceKeysToContentUpdates(
    ImportStatus status, bool in_inbox, const Hash& hash, const Tags& parsed_tags, const TagRules& rules,
    const KnownServices& known_services) const {
    const Tags clean_tags = CleanTags(parsed_tags);
    std::map<ServiceKey, Tags> service_keys_to_tags;
    for (const auto& [service_key, options] : services) {
        if (!known_services.FindKnownService(service_key)) continue;
        auto apply_rules = [&, &key = service_key](const Tags& tags) {
            return rules.ExpandTags(key, rules.CollapseTags(key, tags));
        };
        const Tags tags = options.GetTags(service_key, status, in_inbox, apply_rules(clean_tags), rules);
        if (!tags.empty()) service_keys_to_tags[service_key] = apply_rules(tags);
    }
    return ConvertServiceKeysToTagsToServiceKeysToContentUpdates({hash}, service_keys_to_tags, known_services);
}

bool TagImportOptions::HasAdditionalTags() const {
    return std::ranges::any_of(services, [](const auto& service) { return service.second.HasAdditionalTags(); });
}

bool TagImportOptions::WorthFetchingTags() const {
    return std::ranges::any_of(services, [](const auto& service) { return service.second.WorthFetchingTags(); });
}

std::string TagImportOptions::GetSummary(bool show_downloader_options, const KnownServices& known_services) const {
    if (is_default) return "Using whatever the default tag import options is at at time of import.";

    std::vector<std::string> blocks;
    for (const auto& [service_key, options] : services) {
        const auto statements = options.GetSummaryStatements();
        auto service = known_services.FindKnownService(service_key);
        if (!service || statements.empty()) continue;
        blocks.push_back(fmt::format("{}:\n\n{}", service->name, JoinTexts(statements, "\n")));
    }
    if (blocks.empty()) return "not adding any tags";
    if (show_downloader_options) {
        auto describe_fetching = [](bool fetches, const std::string& what) {
            return fetches ? "fetching tags even if " + what : "not fetching tags if " + what;
        };
        blocks.insert(blocks.begin(), {tag_blacklist.ToBlacklistString(),
                                       describe_fetching(fetch_tags_even_if_url_known_and_file_already_in_db,
                                                         "url is recognised and file already in db"),
                                       describe_fetching(fetch_tags_even_if_hash_known_and_file_already_in_db,
                                                         "hash is recognised and file already in db"),
                                       "---"});
    }
    return JoinTexts(blocks, "\n\n");
}

JsonValue TagImportOptions::GetSerialisableInfo() const {
    const auto known_services = GetServicesOfStoredObjects();
    JsonList stored_services;
    for (const auto& [service_key, options] : services) {
        if (known_services && !known_services->FindKnownService(service_key)) continue;
        stored_services.push_back(ToJsonList(service_key, options.GetSerialisableTuple()));
    }
    return ToJsonList(fetch_tags_even_if_url_known_and_file_already_in_db,
                      fetch_tags_even_if_hash_known_and_file_already_in_db, tag_blacklist.GetSerialisableTuple(),
                      JsonValue(std::move(stored_services)), is_default);
}

void TagImportOptions::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::shared_ptr<const TagFilter> blacklist;
    std::vector<std::pair<ServiceKey, std::shared_ptr<const ServiceTagImportOptions>>> stored_services;
    ReadJsonList(info, fetch_tags_even_if_url_known_and_file_already_in_db,
                 fetch_tags_even_if_hash_known_and_file_already_in_db, blacklist, stored_services, is_default);
    tag_blacklist = *blacklist;
    services.clear();
    for (const auto& [service_key, options] : stored_services) services[service_key] = *options;
}

std::pair<int, JsonValue> TagImportOptions::UpdateSerialisableInfo(int version, JsonValue old_info) {
    JsonList info = version == 1 ? JsonList() : AsList(old_info);
    auto insert = [&](size_t index, JsonValue value) {
        if (info.size() < index) ThrowWrongJsonKind("tag import options", old_info);
        info.insert(info.begin() + index, std::move(value));
    };
    switch (version) {
        case 1:  // namespaces by service; gained additional tags
            info = {old_info, JsonList()};
            break;
        case 2:  // gained whether to fetch tags for known URLs
            insert(0, false);
            break;
        case 3:  // gained a blacklist
            insert(1, TagFilter().GetSerialisableTuple());
            break;
        case 4:  // gained services that get all tags
            insert(2, JsonList());
            break;
        case 5: {  // all choices for a service in one place, and whether to fetch tags for known hashes
            bool fetch;
            JsonValue blacklist;
            std::set<ServiceKey> get_all;
            JsonValue namespaces, additional_tags;
            ReadJsonList(old_info, fetch, blacklist, get_all, namespaces, additional_tags);
            std::map<ServiceKey, ServiceTagImportOptions> updated;
            for (const auto& [service_key, names] : ReadKeysToTexts(namespaces)) {
                // A choice of namespaces stays one.
                if (names.contains("all namespaces")) {
                    updated[service_key].get_tags = true;
                } else if (!names.empty()) {
                    updated[service_key].GetNamespaces(names);
                }
            }
            for (const auto& [service_key, tags] : ReadKeysToTexts(additional_tags)) {
                updated[service_key].additional_tags = tags;
            }
            for (const ServiceKey& service_key : get_all) {
                updated[service_key].get_tags = true;
                updated[service_key].get_tags_filter = TagFilter();
            }
            JsonList services;
            for (const auto& [service_key, options] : updated) {
                services.push_back(ToJsonList(service_key, options.GetSerialisableTuple()));
            }
            return {6, ToJsonList(fetch, fetch, blacklist, JsonValue(std::move(services)))};
        }
        case 6:  // gained whether it is the default kind
            info.push_back(false);
            break;
        default:
            return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    }
    return {version + 1, std::move(info)};
}

}  // namespace tarvel::client
