#include "client/db/tags/Autocomplete.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/db_actions/TagActions.h"
#include "client/core/jobs/JobKey.h"
#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/core/tag_rules/TagSearch.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/db/common/Schema.h"
#include "client/db/tags/TagWildcards.h"
#include "client/media/search/TagPredicates.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

void Autocomplete::ServeActions(ActionHandlers& actions) {
    // It writes when it replaces the row of a lost tag.
    actions.ServeWriting(action::autocomplete_predicates, &Autocomplete::Find, this);
    actions.Serve(action::filter_existing_tags, &Autocomplete::FilterExistingTags, this);
}

Predicates Autocomplete::Find(const AutocompleteQuery& query) {
    auto cancelled = [&query] { return query.job_key && query.job_key->IsCancelled(); };
    Sqlite::CancelReads cancel(db_, cancelled);
    Predicates found;
    int num_services = 0;  // that have any of the tags
    try {
        std::vector<TagId> tag_ids =
            query.exact_match ? FindExactTagIds({query.search_text, query.typed_tag}) : FindTagIds(query.search_text);
        if (tag_ids.empty()) return {};
        AddSiblings(tag_ids, query.tag_service_key);
        std::ranges::sort(tag_ids);  // so that neighbours are read together

        for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
            const ServiceKey& tag_service_key = services_.GetServiceKey(tag_service_id);
            if (query.tag_service_key != COMBINED_TAG_SERVICE_KEY && query.tag_service_key != tag_service_key) continue;
            auto counts = GetCounts(tag_service_id, query.file_service_key, tag_ids);
            std::vector<TagId> counted;
            for (const auto& [tag_id, count] : counts) counted.push_back(tag_id);
            const std::vector<TagText> tags = definitions_.GetTags(counted);

            Predicates predicates;
            predicates.reserve(counts.size());
            for (size_t i = 0; i < counts.size(); ++i) {
                const Counts& count = counts[i].second;
                predicates.emplace_back(PREDICATE_TYPE_TAG, tags[i].str(), query.inclusive,
                                        PredicateCount{query.include_current ? count.current : 0, {}},
                                        PredicateCount{query.include_pending ? count.pending : 0, {}});
            }
            if (const TagSiblingsManager* siblings = client_.GetTagSiblings(); siblings && query.collapse_siblings) {
                predicates = CollapsePredicates(*siblings, tag_service_key, predicates);
            }
            if (const TagCensorshipManager* censorship = client_.GetTagCensorship()) {
                predicates = FilterPredicates(*censorship, tag_service_key, std::move(predicates));
            }
            if (predicates.empty()) continue;
            ++num_services;
            if (found.empty()) {
                found = std::move(predicates);
            } else {
                found.insert(found.end(), predicates.begin(), predicates.end());
            }
            if (cancelled()) return {};
        }
    } catch (const CancelledException&) {
        return {};
    }
    if (num_services < 2 && !query.add_namespaceless) return found;
    return MergePredicates(found, query.add_namespaceless);
}

// ---- which tags

// The tags themselves, and those without a namespace as subtags of any.
std::vector<TagId> Autocomplete::FindExactTagIds(const std::set<std::string>& tags) {
    std::set<TagId> tag_ids;
    for (const std::string& tag : tags) {
        auto [tag_namespace, subtag] = SplitTag(tag);
        if (auto subtag_id = definitions_.FindSubtagId(tag_namespace.empty() ? subtag : tag)) {
            tag_ids.merge(db_.QuerySet<TagId>("SELECT tag_id FROM tags WHERE subtag_id = ?;", *subtag_id));
        }
        if (auto tag_id = definitions_.FindTagId(tag)) tag_ids.insert(*tag_id);
    }
    return {tag_ids.begin(), tag_ids.end()};
}

std::vector<TagId> Autocomplete::FindTagIds(const std::string& search_text) {
    auto [tag_namespace, subtag] = SplitTag(search_text);
    bool any_subtag = subtag.empty() || subtag == "*";
    if (tag_namespace.empty() && any_subtag) return {};  // too many

    std::vector<int64_t> namespace_ids;  // sorted
    if (tag_namespace.find('*') != std::string::npos) {
        namespace_ids = FindNamespaceIdsByWildcard(db_, tag_namespace);
        std::ranges::sort(namespace_ids);
    } else if (auto namespace_id = definitions_.FindNamespaceId(tag_namespace)) {
        namespace_ids = {*namespace_id};
    }
    if (namespace_ids.empty() && (any_subtag || IsComplexWildcard(subtag))) return {};

    std::vector<TagId> tag_ids;
    auto add = [&](TagId tag_id, int64_t namespace_id) {
        if (tag_namespace.empty() || std::ranges::binary_search(namespace_ids, namespace_id)) tag_ids.push_back(tag_id);
    };
    if (any_subtag) {
        return db_.SelectFromList<TagId>("SELECT tag_id FROM tags WHERE namespace_id IN {};", namespace_ids);
    }
    if (IsComplexWildcard(subtag)) {
        db_.ForEachFromList<TagId, int64_t>("SELECT tag_id, namespace_id FROM tags WHERE subtag_id IN {};",
                                            FindSubtagIdsByWildcard(db_, subtag), add);
        return tag_ids;
    }
    auto find_phrase = [&](std::string phrase) {
        std::erase(phrase, '"');  // would end it
        return db_.QueryList<TagId, int64_t>(
            "SELECT tag_id, namespace_id FROM subtags_fts4 CROSS JOIN tags ON subtag_id = docid WHERE subtag MATCH ?;",
            fmt::format("\"{}\"", phrase));
    };
    if (!namespace_ids.empty()) {
        for (auto [tag_id, namespace_id] : find_phrase(subtag)) add(tag_id, namespace_id);
    }
    // A title may have a colon of its own, as in "title:star wars: a new hope".
    if (!tag_namespace.empty() && tag_namespace.find('*') == std::string::npos) {
        for (auto [tag_id, namespace_id] : find_phrase(search_text)) {
            if (!std::ranges::binary_search(namespace_ids, namespace_id)) tag_ids.push_back(tag_id);
        }
    }
    return tag_ids;
}

// Whoever types one name of a thing is shown its other names, too.
void Autocomplete::AddSiblings(std::vector<TagId>& tag_ids, const ServiceKey& tag_service_key) {
    bool of_all = client_.GetOptions().GetBoolean("apply_all_siblings_to_all_services");
    ServiceId service_id = services_.GetServiceId(of_all ? COMBINED_TAG_SERVICE_KEY : tag_service_key);
    std::set<TagId> siblings = tag_pairs_.GetSiblings(service_id, tag_ids);
    tag_ids.insert(tag_ids.end(), siblings.begin(), siblings.end());
}

// ---- how many files

// Without tags that no file has.
std::vector<std::pair<TagId, Autocomplete::Counts>> Autocomplete::GetCounts(ServiceId tag_service_id,
                                                                            const ServiceKey& file_service_key,
                                                                            const std::vector<TagId>& tag_ids) {
    std::vector<std::pair<TagId, Counts>> result;
    auto read = [&](const std::string& table) {
        db_.ForEachFromList<TagId, int64_t, int64_t>(
            fmt::format("SELECT tag_id, current_count, pending_count FROM {} WHERE tag_id IN {{}};", table), tag_ids,
            [&](TagId tag_id, int64_t current, int64_t pending) { result.push_back({tag_id, {current, pending}}); });
    };
    if (file_service_key == COMBINED_FILE_SERVICE_KEY) {
        read(GenerateCombinedFilesMappingsCacheTableName(tag_service_id));
        return result;
    }
    ServiceId file_service_id = services_.GetServiceId(file_service_key);
    if (Contains(AUTOCOMPLETE_CACHE_SPECIFIC_FILE_SERVICES, services_.GetServiceType(file_service_id))) {
        read(GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id).ac);
        return result;
    }
    MappingsTableNames names = GenerateMappingsTableNames(tag_service_id);
    std::map<TagId, Counts> counts;
    for (const auto& [table, count] :
         {std::pair(names.current, &Counts::current), std::pair(names.pending, &Counts::pending)}) {
        db_.ForEachFromList<TagId, int64_t>(
            fmt::format(
                "SELECT tag_id, count(*) FROM {} CROSS JOIN current_files USING (hash_id) WHERE service_id = {} "
                "AND tag_id IN {{}} GROUP BY tag_id;",
                table, file_service_id),
            tag_ids, [&, count = count](TagId tag_id, int64_t files) { counts[tag_id].*count = files; });
    }
    return {counts.begin(), counts.end()};
}

std::set<std::string> Autocomplete::FilterExistingTags(const ServiceKey& tag_service_key,
                                                       const std::set<std::string>& tags) {
    std::unordered_map<TagId, std::vector<std::string>> texts;
    std::vector<TagId> tag_ids;
    for (const std::string& tag : tags) {
        auto tag_id = definitions_.FindTagId(tag);
        if (!tag_id) continue;
        tag_ids.push_back(*tag_id);
        texts[*tag_id].push_back(tag);
    }
    std::set<std::string> existing;
    for (const auto& [tag_id, counts] :
         GetCounts(services_.GetServiceId(tag_service_key), COMBINED_FILE_SERVICE_KEY, tag_ids)) {
        if (counts.current > 0) existing.insert(texts[tag_id].begin(), texts[tag_id].end());
    }
    return existing;
}

}  // namespace tarvel::client
