#include "client/core/import_options/ServiceTagImportOptions.h"

#include <algorithm>

#include "client/core/tag_rules/TagRules.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

ServiceTagImportOptions::Tags ServiceTagImportOptions::GetTags(const ServiceKey& service_key, ImportStatus status,
                                                               bool in_inbox, const Tags& parsed_tags,
                                                               const TagRules& rules) const {
    if (!NewInboxArchiveMatch(apply_to, status, in_inbox)) return {};
    Tags tags = CleanTags(additional_tags);
    if (get_tags) tags.merge(get_tags_filter.Filter(parsed_tags));
    if (!only_add_existing_tags) return tags;

    const Tags tested = only_add_existing_filter.Filter(tags);
    if (tested.empty()) return tags;
    const Tags existing = rules.FilterExistingTags(service_key, tested);
    std::erase_if(tags, [&](const std::string& tag) { return tested.contains(tag) && !existing.contains(tag); });
    return tags;
}

std::vector<std::string> ServiceTagImportOptions::GetSummaryStatements() const {
    std::vector<std::string> statements;
    if (get_tags) statements.push_back(get_tags_filter.ToPermittedString());
    if (HasAdditionalTags()) statements.push_back("additional tags: " + JoinTexts(additional_tags, ", "));
    return statements;
}

void ServiceTagImportOptions::GetNamespaces(const std::set<std::string>& namespaces) {
    get_tags = true;
    TagFilter::Rules rules = {{":", FILTER_BLACKLIST}};
    if (!namespaces.contains("")) rules[""] = FILTER_BLACKLIST;
    for (const std::string& name : namespaces) {
        if (!name.empty()) rules[name + ":"] = FILTER_WHITELIST;
    }
    get_tags_filter = TagFilter(rules);
}

JsonValue ServiceTagImportOptions::GetSerialisableInfo() const {
    return ToJsonList(get_tags, get_tags_filter.GetSerialisableTuple(), additional_tags, apply_to.new_files,
                      apply_to.inbox, apply_to.archive, only_add_existing_tags,
                      only_add_existing_filter.GetSerialisableTuple());
}

void ServiceTagImportOptions::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::shared_ptr<const TagFilter> wanted, existing;
    ReadJsonList(info, get_tags, wanted, additional_tags, apply_to.new_files, apply_to.inbox, apply_to.archive,
                 only_add_existing_tags, existing);
    get_tags_filter = *wanted;
    only_add_existing_filter = *existing;
}

std::pair<int, JsonValue> ServiceTagImportOptions::UpdateSerialisableInfo(int version, JsonValue old_info) {
    switch (version) {
        case 1: {  // (get all tags, namespaces, additional tags, ...) gained both filters
            JsonList info = AsList(old_info);
            if (info.empty()) ThrowWrongJsonKind("tag import options", old_info);
            info.insert(info.begin() + 1, TagFilter().GetSerialisableTuple());
            info.push_back(TagFilter().GetSerialisableTuple());
            return {2, std::move(info)};
        }
        case 2: {  // the list of namespaces became rules of the first filter
            JsonList info = AsList(old_info);
            if (info.size() != 9) ThrowWrongJsonKind("tag import options", old_info);
            const auto namespaces = FromJson<std::set<std::string>>(info[2]);
            info.erase(info.begin() + 2);
            if (!FromJson<bool>(info[0]) && !namespaces.empty()) {
                ServiceTagImportOptions wanted;
                wanted.GetNamespaces(namespaces);
                info[0] = true;
                info[1] = wanted.get_tags_filter.GetSerialisableTuple();
            }
            return {3, std::move(info)};
        }
        default:
            return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    }
}

}  // namespace tarvel::client
