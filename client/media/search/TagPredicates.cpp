#include "client/media/search/TagPredicates.h"

#include <unordered_map>

#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"

namespace tarvel::client {

Predicates FilterPredicates(const TagCensorshipManager& censorship, const ServiceKey& service_key,
                            Predicates predicates) {
    std::erase_if(predicates, [&](const Predicate& predicate) {
        return predicate.GetType() == PREDICATE_TYPE_TAG &&
               !censorship.TagOK(service_key, predicate.GetValue<std::string>());
    });
    return predicates;
}

Predicates CollapsePredicates(const TagSiblingsManager& siblings, const ServiceKey& service_key,
                              const Predicates& predicates) {
    auto groups = siblings.GetGroups(service_key);
    Predicates result;
    Predicates of_tags;
    std::unordered_map<std::string, size_t> places;  // among those of tags
    for (const Predicate& predicate : predicates) {
        if (predicate.GetType() != PREDICATE_TYPE_TAG) {
            result.push_back(predicate);
            continue;
        }
        auto [at, is_new] = places.try_emplace(predicate.GetValue<std::string>(), of_tags.size());
        if (is_new) {
            of_tags.push_back(predicate);
        } else {
            of_tags[at->second] = predicate;
        }
    }

    std::vector<bool> dropped(of_tags.size());
    for (size_t i = 0, size = of_tags.size(); i < size; ++i) {
        const TagText* ideal = groups->FindIdeal(of_tags[i].GetValue<std::string>());
        if (!ideal) continue;
        dropped[i] = true;
        auto [at, is_new] = places.try_emplace(ideal->str(), of_tags.size());
        if (is_new) {
            of_tags.emplace_back(PREDICATE_TYPE_TAG, ideal->str(), of_tags[i].IsInclusive());
            dropped.push_back(false);
        }
        of_tags[at->second].AddCounts(of_tags[i]);
    }
    for (size_t i = 0; i < of_tags.size(); ++i) {
        if (!dropped[i]) result.push_back(std::move(of_tags[i]));
    }
    return result;
}

Predicates ExpandPredicates(const TagParentsManager& parents, const ServiceKey& service_key,
                            const Predicates& predicates) {
    Predicates result;
    for (const Predicate& predicate : predicates) {
        result.push_back(predicate);
        if (predicate.GetType() != PREDICATE_TYPE_TAG) continue;
        for (const TagText& parent : parents.GetParents(service_key, predicate.GetValue<std::string>())) {
            result.emplace_back(PREDICATE_TYPE_PARENT, parent.str());
        }
    }
    return result;
}

}  // namespace tarvel::client
