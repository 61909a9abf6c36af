#include "client/core/tag_rules/TagSiblingsManager.h"

#include <algorithm>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

TagSiblingsManager::TagSiblingsManager(Publisher& publisher, JobSchedulers& schedulers, const KnownServices& services)
    : DelayedRefresh(schedulers, "refresh tag siblings"), publisher_(publisher), services_(services) {}

void TagSiblingsManager::Subscribe() {
    publisher_.sub(topic::notify_new_siblings_data, weak_from_this(), &TagSiblingsManager::NotifyNewSiblings);
    // A deleted service takes its pairs along, and the names of the others say whose pairs come first.
    publisher_.sub(topic::notify_new_services_data, weak_from_this(), &TagSiblingsManager::NotifyNewSiblings);
}

void TagSiblingsManager::SetApplyAllToAllServices(bool apply) {
    if (apply_all_to_all_services_.exchange(apply) == apply) return;
    ++generation_;
    publisher_.pub(topic::notify_new_siblings_gui);
    publisher_.pub(topic::notify_new_siblings_data);  // parents are those of ideal tags, and have to follow
}

void TagSiblingsManager::DoRefresh(TarvelDB& db) {
    auto get_keys = [this](ServiceType type) {
        std::vector<ServiceKey> keys;
        for (const KnownService& service : services_.GetKnownServices({type})) keys.push_back(service.key);
        return keys;
    };
    auto maps = std::make_shared<const SiblingMaps>(db.Read(action::tag_siblings, std::nullopt), get_keys(LOCAL_TAG),
                                                    get_keys(TAG_REPOSITORY));
    auto old_maps = maps_.Exchange(std::move(maps));
    ++generation_;
    publisher_.pub(topic::notify_new_siblings_gui);
    DestroyUnused(std::move(old_maps));
}

std::shared_ptr<const SiblingGroups> TagSiblingsManager::GetGroups(const ServiceKey& service_key,
                                                                   bool service_strict) const {
    auto maps = maps_.Load();
    const SiblingGroups& groups =
        maps->Get(apply_all_to_all_services_ && !service_strict ? COMBINED_TAG_SERVICE_KEY : service_key);
    return {std::move(maps), &groups};
}

std::string TagSiblingsManager::CollapseTag(const ServiceKey& service_key, std::string_view tag) const {
    return GetSibling(service_key, tag).value_or(std::string(tag));
}

StatusesToTags TagSiblingsManager::CollapseStatusesToTags(const ServiceKey& service_key,
                                                          const StatusesToTags& tags) const {
    auto groups = GetGroups(service_key);
    StatusesToTags result;
    for (size_t status = 0; status < tags.tags.size(); ++status) {
        result.tags[status] = groups->Collapse(tags.tags[status]);
    }
    return result;
}

std::vector<const SiblingGroups*> TagSiblingsManager::GetForSearches(const SiblingMaps& maps,
                                                                     const ServiceKey& service_key) const {
    if (apply_all_to_all_services_) return {&maps.Get(COMBINED_TAG_SERVICE_KEY)};
    return maps.GetForSearches(service_key);
}

std::vector<std::string> TagSiblingsManager::GetAllSiblings(const ServiceKey& service_key, std::string_view tag) const {
    const auto maps = maps_.Load();
    if (!maps->HasPairOf(tag)) return {std::string(tag)};  // like most of the thousands that each key stroke asks for
    std::vector<std::string> all;
    for (const SiblingGroups* groups : GetForSearches(*maps, service_key)) {
        std::vector<std::string> siblings = groups->GetAll(tag);
        if (all.size() <= 1) {  // at most the tag itself
            all = std::move(siblings);
        } else if (siblings.size() > 1) {
            all.insert(all.end(), siblings.begin(), siblings.end());
            std::ranges::sort(all);
            all.erase(std::ranges::unique(all).begin(), all.end());
        }
    }
    return all;
}

std::vector<std::string> TagSiblingsManager::GetSiblingsOf(const ServiceKey& service_key,
                                                           const std::function<bool(std::string_view)>& test) const {
    const auto maps = maps_.Load();
    return maps->GetSiblingsOf(GetForSearches(*maps, service_key), test);
}

std::optional<std::string> TagSiblingsManager::GetSibling(const ServiceKey& service_key, std::string_view tag,
                                                          bool service_strict) const {
    auto groups = GetGroups(service_key, service_strict);
    const TagText* ideal = groups->FindIdeal(tag);
    return ideal ? std::optional(ideal->str()) : std::nullopt;
}

TagSet TagSiblingsManager::CollapseTags(const ServiceKey& service_key, const TagSet& tags, bool service_strict) const {
    return GetGroups(service_key, service_strict)->Collapse(tags);
}

std::set<TagPair> TagSiblingsManager::CollapsePairs(const ServiceKey& service_key,
                                                    const std::set<TagPair>& pairs) const {
    auto groups = GetGroups(service_key);
    auto collapse = [&](const std::string& tag) {
        const TagText* ideal = groups->FindIdeal(tag);
        return ideal ? ideal->str() : tag;
    };
    std::set<TagPair> result;
    for (const auto& [first, second] : pairs) result.emplace(collapse(first), collapse(second));
    return result;
}

std::map<std::string, int64_t> TagSiblingsManager::CollapseTagsToCount(
    const ServiceKey& service_key, const std::map<std::string, int64_t>& tags_to_count) const {
    auto groups = GetGroups(service_key);
    std::map<std::string, int64_t> result;
    for (const auto& [tag, count] : tags_to_count) {
        const TagText* ideal = groups->FindIdeal(tag);
        result[ideal ? ideal->str() : tag] += count;
    }
    return result;
}

}  // namespace tarvel::client
