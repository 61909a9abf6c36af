#include "client/core/tag_rules/TagParentsManager.h"

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

TagParentsManager::TagParentsManager(Publisher& publisher, JobSchedulers& schedulers, TagSiblingsManager& siblings)
    : DelayedRefresh(schedulers, "refresh tag parents"), publisher_(publisher), siblings_(siblings) {}

void TagParentsManager::Subscribe() {
    publisher_.sub(topic::notify_new_parents, weak_from_this(), &TagParentsManager::NotifyNewParents);
    publisher_.sub(topic::notify_new_siblings_data, weak_from_this(), &TagParentsManager::NotifyNewParents);
    publisher_.sub(topic::notify_new_services_data, weak_from_this(), &TagParentsManager::NotifyNewParents);
    publisher_.sub(topic::notify_edited_tag_rules, weak_from_this(), [this] { SetDirty(0); });  // siblings, too
}

void TagParentsManager::DoRefresh(TarvelDB& db) {
    siblings_.RefreshIfDirty();  // both may have changed, and parents are those of ideal tags

    auto rows = db.Read(action::tag_parents, std::nullopt);
    auto maps = std::make_shared<const ParentMaps>(
        rows, [this](const ServiceKey& service_key) { return siblings_.GetGroups(service_key); });
    DestroyUnused(maps_.Exchange(std::move(maps)));
}

std::shared_ptr<const ParentGraph> TagParentsManager::GetGraph(const ServiceKey& service_key,
                                                               bool service_strict) const {
    auto maps = maps_.Load();
    const ParentGraph& graph =
        maps->Get(apply_all_to_all_services_ && !service_strict ? COMBINED_TAG_SERVICE_KEY : service_key);
    return {std::move(maps), &graph};
}

std::vector<TagText> TagParentsManager::GetParents(const ServiceKey& service_key, std::string_view tag,
                                                   bool service_strict) const {
    return GetGraph(service_key, service_strict)->GetAncestors(tag);
}

TagSet TagParentsManager::ExpandTags(const ServiceKey& service_key, const TagSet& tags, bool service_strict) const {
    auto graph = GetGraph(service_key, service_strict);
    std::vector<TagText> result(tags.begin(), tags.end());
    for (const TagText& tag : tags) {
        std::vector<TagText> parents = graph->GetAncestors(tag);
        result.insert(result.end(), parents.begin(), parents.end());
    }
    return TagSet(std::move(result));
}

}  // namespace tarvel::client
