#include "client/db/tags/TagSuggestions.h"

#include <algorithm>
#include <map>
#include <random>
#include <set>
#include <unordered_map>

#include <fmt/format.h>

#include "client/core/db_actions/TagActions.h"
#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/db/common/Schema.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

template <class Ids>
void Shuffle(Ids& ids) {
    static std::mt19937_64 random{std::random_device()()};
    std::ranges::shuffle(ids, random);
}

}  // namespace

void TagSuggestions::ServeActions(ActionHandlers& actions) {
    actions.ServeWriting(action::recent_tags, &TagSuggestions::GetRecentTags, this);
    actions.Serve(action::push_recent_tags, &TagSuggestions::PushRecentTags, this);
    actions.ServeWriting(action::related_tags, &TagSuggestions::GetRelatedTags, this);
}

// ---- recent tags

std::vector<std::string> TagSuggestions::GetRecentTags(const ServiceKey& service_key) {
    ServiceId service_id = services_.GetServiceId(service_key);
    // In the order in which they came. The clock may have been ahead when the older ones did.
    auto tag_ids =
        db_.QueryList<TagId>("SELECT tag_id FROM recent_tags WHERE service_id = ? ORDER BY rowid DESC;", service_id);
    int64_t num_kept = client_.GetOptions().GetNoneableInteger("num_recent_tags").value_or(20);
    while (static_cast<int64_t>(tag_ids.size()) > std::max<int64_t>(num_kept, 0)) {
        db_.Execute("DELETE FROM recent_tags WHERE service_id = ? AND tag_id = ?;", service_id, tag_ids.back());
        tag_ids.pop_back();
    }
    std::vector<std::string> tags;
    for (const TagText& tag : definitions_.GetTags(tag_ids)) tags.push_back(tag.str());
    return tags;
}

void TagSuggestions::PushRecentTags(const ServiceKey& service_key,
                                    const std::optional<std::vector<std::string>>& tags) {
    ServiceId service_id = services_.GetServiceId(service_key);
    if (!tags) {
        db_.Execute("DELETE FROM recent_tags WHERE service_id = ?;", service_id);
        return;
    }
    int64_t now = GetNow();
    for (const std::string& tag : *tags) {
        db_.Execute("REPLACE INTO recent_tags (service_id, tag_id, timestamp) VALUES (?, ?, ?);", service_id,
                    definitions_.GetTagId(tag), now);
    }
}

// ---- related tags

// The files that have most of the tags, as far as the time allowed to find out.
std::vector<HashId> TagSuggestions::FindMostAlike(const std::string& mappings, std::vector<TagId> tag_ids,
                                                  std::optional<HashId> skip, const IsLate& is_late) {
    Shuffle(tag_ids);
    std::unordered_map<HashId, int> counts;
    for (TagId tag_id : tag_ids) {
        int num_read = 0;
        for (HashId hash_id :
             db_.Query<HashId>(fmt::format("SELECT hash_id FROM {} WHERE tag_id = ?;", mappings), tag_id)) {
            ++counts[hash_id];
            if (++num_read % 100 == 0 && is_late()) break;
        }
        if (is_late()) break;
    }
    if (skip) counts.erase(*skip);
    int most = 0;
    for (auto [hash_id, count] : counts) most = std::max(most, count);
    std::vector<HashId> hash_ids;
    for (auto [hash_id, count] : counts) {
        if (count > 0.8 * most) hash_ids.push_back(hash_id);
    }
    Shuffle(hash_ids);
    return hash_ids;
}

Predicates TagSuggestions::GetRelatedTags(const RelatedTagsQuery& query) {
    IsLate is_late = [end = GetNowPrecise() + query.max_time_to_take / 2] { return GetNowPrecise() > end; };
    const TagSiblingsManager* siblings = client_.GetTagSiblings();
    std::set<std::string> search_tags;
    std::vector<TagId> search_ids;
    for (const std::string& tag : query.search_tags) {
        auto ideal = siblings ? siblings->GetSibling(query.service_key, tag, true) : std::nullopt;
        if (!search_tags.insert(ideal.value_or(tag)).second) continue;
        if (auto tag_id = definitions_.FindTagId(ideal.value_or(tag))) search_ids.push_back(*tag_id);
    }

    const std::string mappings = GenerateMappingsTableNames(services_.GetServiceId(query.service_key)).current;
    std::unordered_map<TagId, int64_t> counts;
    for (HashId hash_id : FindMostAlike(mappings, search_ids, definitions_.FindHashId(query.skip_hash), is_late)) {
        for (TagId tag_id :
             db_.Query<TagId>(fmt::format("SELECT tag_id FROM {} WHERE hash_id = ?;", mappings), hash_id)) {
            ++counts[tag_id];
        }
        if (is_late()) break;
    }
    for (TagId tag_id : search_ids) counts.erase(tag_id);

    std::vector<std::pair<int64_t, TagId>> common;
    for (auto [tag_id, count] : counts) common.emplace_back(count, tag_id);
    std::ranges::sort(common, std::greater());
    common.resize(std::min(common.size(), query.max_results));

    std::vector<TagId> tag_ids;
    for (auto [count, tag_id] : common) tag_ids.push_back(tag_id);
    const std::vector<TagText> texts = definitions_.GetTags(tag_ids);
    std::map<std::string, int64_t> tags;
    for (size_t i = 0; i < common.size(); ++i) tags[texts[i].str()] = common[i].first;
    if (siblings) tags = siblings->CollapseTagsToCount(query.service_key, tags);

    Predicates predicates;
    const TagCensorshipManager* censorship = client_.GetTagCensorship();
    for (const auto& [tag, count] : tags) {
        if (search_tags.contains(tag) || (censorship && !censorship->TagOK(query.service_key, tag))) continue;
        predicates.emplace_back(PREDICATE_TYPE_TAG, tag, true, PredicateCount{count, {}});
    }
    return predicates;
}

}  // namespace tarvel::client
