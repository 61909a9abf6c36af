#include "client/gui/widgets/tags/AutocompleteFetch.h"

#include <algorithm>
#include <unordered_map>

#include "client/core/jobs/JobKey.h"
#include "client/core/tag_rules/TagSearch.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/media/lists/MediaTagCounts.h"
#include "client/media/search/TagPredicates.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

constexpr size_t FILES_BETWEEN_CANCEL_CHECKS = 1000;

AutocompleteAnswer AnswerNothing(const AutocompleteRequest& request) {
    return {.cache = {.system_predicates = request.cache.system_predicates}};
}

// Terms that share the predicates instead of copying them: a list may have 100,000.
Terms ShareAsTerms(const std::shared_ptr<const Predicates>& predicates) {
    Terms terms;
    terms.reserve(predicates->size());
    for (const Predicate& predicate : *predicates)
        terms.emplace_back(std::shared_ptr<const Predicate>(predicates, &predicate));
    return terms;
}

// The most frequent first; equal counts keep their order.
void SortByCount(Terms& terms) {
    std::vector<std::pair<int64_t, size_t>> order;
    order.reserve(terms.size());
    for (size_t i = 0; i < terms.size(); ++i) order.emplace_back(-terms[i].GetPredicate()->GetCount(), i);
    std::ranges::sort(order);
    Terms sorted;
    sorted.reserve(terms.size());
    for (const auto& [count, index] : order) sorted.push_back(std::move(terms[index]));
    terms = std::move(sorted);
}

// The cached answer for "blue" also serves "-blue".
std::shared_ptr<const Predicates> WithInclusive(std::shared_ptr<const Predicates> predicates, bool inclusive) {
    if (predicates->empty() || predicates->front().IsInclusive() == inclusive) return predicates;
    Predicates changed = *predicates;
    for (Predicate& predicate : changed) predicate.SetInclusive(inclusive);
    return std::make_shared<const Predicates>(std::move(changed));
}

AutocompleteAnswer FetchSystemPredicates(TarvelDB& db, const AutocompleteRequest& request) {
    AutocompleteAnswer answer = AnswerNothing(request);
    const bool input_just_changed = request.cache.search_text.has_value();
    if (input_just_changed || !request.cache.system_predicates || !db.CurrentlyDoingJob()) {
        const ServiceKey& service_key =
            request.file_service_key == COMBINED_FILE_SERVICE_KEY ? request.tag_service_key : request.file_service_key;
        answer.cache.system_predicates =
            std::make_shared<const Predicates>(db.Read(action::file_system_predicates, service_key));
    }
    answer.matches = FindSystemPredicates(answer.cache, request.entry);
    return answer;
}

// The query has all but its text, its services and its job.
AutocompleteAnswer FetchFromDatabase(TarvelDB& db, const TagSiblingsManager& siblings,
                                     const AutocompleteRequest& request, AutocompleteQuery query) {
    const AutocompleteEntry& entry = request.entry;
    query.file_service_key = request.file_service_key;
    query.tag_service_key = request.tag_service_key;
    query.job_key = request.job_key;
    query.exact_match = ShouldDoExactSearch(entry.cache_text, request.exact_match_threshold);
    query.search_text = query.exact_match ? *entry.cache_text : entry.search_text;
    query.typed_tag = entry.tag;

    AutocompleteAnswer answer{.cache = request.cache, .next_search_is_probably_fast = !query.exact_match};
    AutocompleteCache& cache = answer.cache;
    std::shared_ptr<const Predicates> predicates = cache.results;
    if (query.exact_match || cache.files || !CacheCanBeUsedForInput(cache.search_text, entry.cache_text)) {
        predicates = std::make_shared<const Predicates>(db.Read(action::autocomplete_predicates, query));
        if (!query.exact_match) cache = {entry.cache_text, predicates, nullptr, cache.system_predicates};
    } else {
        predicates = cache.results = WithInclusive(std::move(predicates), entry.inclusive);
    }
    if (request.job_key->IsCancelled()) return {};

    answer.matches = ShareAsTerms(predicates);
    const TagSearch search(request.tag_service_key, entry.search_text, &siblings);
    std::erase_if(answer.matches,
                  [&search](const Term& term) { return !search.Finds(term.GetPredicate()->GetValue<std::string>()); });
    SortByCount(answer.matches);
    return answer;
}

// A tag predicate with its counts for each tag of the files that the search text finds, sorted by tag.
Predicates CountMatchingTags(const TagSiblingsManager& siblings, const AutocompleteRequest& request) {
    struct Counts {
        int64_t current = 0, pending = 0;
    };
    std::unordered_map<TagText, Counts, TagTextHash> counts;
    auto add = [&](const StatusesToTags& tags) {
        if (request.include_current) {
            for (const TagText& tag : tags[CONTENT_STATUS_CURRENT]) ++counts[tag].current;
        }
        if (request.include_pending) {
            for (const TagText& tag : tags[CONTENT_STATUS_PENDING]) ++counts[tag].pending;
        }
    };
    for (size_t i = 0; i < request.files->size(); ++i) {
        if (i % FILES_BETWEEN_CANCEL_CHECKS == 0 && request.job_key->IsCancelled()) return {};
        const TagsManager& file = *(*request.files)[i];
        if (request.tag_service_key == COMBINED_TAG_SERVICE_KEY) {
            add(*file.GetCombined());
        } else {
            add(file.GetStatusesToTags(request.tag_service_key));
        }
    }

    std::vector<std::string> tags;
    tags.reserve(counts.size());
    for (const auto& [tag, count] : counts) tags.push_back(tag.str());
    tags = FilterTagsBySearchText(request.tag_service_key, request.entry.search_text, tags, &siblings);
    if (request.job_key->IsCancelled()) return {};
    std::ranges::sort(tags);

    Predicates predicates;
    predicates.reserve(tags.size());
    for (std::string& tag : tags) {
        const Counts& count = counts.at(TagText(tag));
        predicates.emplace_back(PREDICATE_TYPE_TAG, std::move(tag), true, PredicateCount{count.current, {}},
                                PredicateCount{count.pending, {}});
    }
    return predicates;
}

AutocompleteAnswer FetchFromMedia(const TagSiblingsManager& siblings, const AutocompleteRequest& request) {
    const AutocompleteEntry& entry = request.entry;
    AutocompleteAnswer answer{.cache = request.cache, .next_search_is_probably_fast = true};
    AutocompleteCache& cache = answer.cache;
    Predicates matches;
    // The tags of a file are immutable, so equal pointers mean equal counts.
    if (cache.files && *cache.files == *request.files && CacheCanBeUsedForInput(cache.search_text, entry.cache_text)) {
        matches = FilterPredicatesBySearchText(request.tag_service_key, entry.search_text, *cache.results, &siblings);
    } else {
        matches = CountMatchingTags(siblings, request);
        cache = {entry.cache_text, std::make_shared<const Predicates>(matches), request.files, cache.system_predicates};
    }
    if (request.job_key->IsCancelled()) return {};
    if (request.tag_service_key != COMBINED_TAG_SERVICE_KEY) {
        matches = CollapsePredicates(siblings, request.tag_service_key, matches);
    }
    if (SplitTag(entry.search_text).first.empty()) matches = MergePredicates(matches, true);
    for (Predicate& match : matches) match.SetInclusive(entry.inclusive);
    answer.matches = ShareAsTerms(std::make_shared<const Predicates>(std::move(matches)));
    SortByCount(answer.matches);
    return answer;
}

}  // namespace

Terms FindSystemPredicates(const AutocompleteCache& cache, const AutocompleteEntry& entry) {
    if (!cache.system_predicates) return {};
    Terms terms = ShareAsTerms(cache.system_predicates);
    const std::string start = ToLower(entry.raw_entry);
    std::erase_if(terms, [&](const Term& term) { return !term.GetPredicate()->ToString().starts_with(start); });
    // A large library does not offer "everything", so that no one opens it by mistake. Who types it means it.
    const Predicate everything(PREDICATE_TYPE_SYSTEM_EVERYTHING);
    if (terms.empty() && everything.ToString().starts_with(start)) terms.emplace_back(everything);
    return terms;
}

AutocompleteAnswer ReadFetch(TarvelDB& db, const TagSiblingsManager& siblings, const AutocompleteRequest& request) {
    const AutocompleteEntry& entry = request.entry;
    if (entry.IsForSystemPredicates()) return FetchSystemPredicates(db, request);
    if (!entry.HasSubtag()) return AnswerNothing(request);
    if (request.files) return FetchFromMedia(siblings, request);
    return FetchFromDatabase(db, siblings, request,
                             {.inclusive = entry.inclusive,
                              .include_current = request.include_current,
                              .include_pending = request.include_pending,
                              .add_namespaceless = true,
                              .collapse_siblings = true});
}

AutocompleteAnswer WriteFetch(TarvelDB& db, const TagSiblingsManager& siblings, const AutocompleteRequest& request) {
    if (!request.entry.HasSubtag()) return AnswerNothing(request);
    return FetchFromDatabase(db, siblings, request, {});
}

}  // namespace tarvel::client
