#include "client/core/options/DuplicateActionOptions.h"

#include <tuple>

#include "client/core/services/KnownServices.h"

namespace tarvel::client {

namespace {

using StoredTagAction = std::tuple<ServiceKey, ContentMergeAction, std::shared_ptr<const TagFilter>>;
using StoredRatingAction = std::tuple<ServiceKey, ContentMergeAction>;

}  // namespace

bool operator==(const DuplicateActionOptions::TagAction& a, const DuplicateActionOptions::TagAction& b) {
    return a.service_key == b.service_key && a.action == b.action && *a.filter == *b.filter;
}

bool operator==(const DuplicateActionOptions& a, const DuplicateActionOptions& b) {
    return a.tag_actions == b.tag_actions && a.rating_actions == b.rating_actions && a.sync_archive == b.sync_archive &&
           a.sync_urls_action == b.sync_urls_action;
}

void DuplicateActionOptions::DropInvalidActions(const KnownServices& services) {
    auto is_invalid = [&services](const auto& types) {
        return [&services, types](const auto& action) {
            auto service = services.FindKnownService(action.service_key);
            return !service || !Contains(types, service->type);
        };
    };
    std::erase_if(tag_actions, is_invalid(TAG_SERVICES));
    std::erase_if(rating_actions, is_invalid(std::array{LOCAL_RATING_LIKE, LOCAL_RATING_NUMERICAL}));
}

JsonValue DuplicateActionOptions::GetSerialisableInfo() const {
    DuplicateActionOptions valid = *this;
    if (const auto services = GetServicesOfStoredObjects()) valid.DropInvalidActions(*services);
    std::vector<StoredTagAction> tags;
    for (const TagAction& action : valid.tag_actions)
        tags.emplace_back(action.service_key, action.action, action.filter);
    std::vector<StoredRatingAction> ratings;
    for (const RatingAction& action : valid.rating_actions) ratings.emplace_back(action.service_key, action.action);
    return ToJsonList(tags, ratings, sync_archive, sync_urls_action);
}

void DuplicateActionOptions::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::vector<StoredTagAction> tags;
    std::vector<StoredRatingAction> ratings;
    ReadJsonList(info, tags, ratings, sync_archive, sync_urls_action);
    tag_actions.clear();
    for (auto& [service_key, action, filter] : tags) tag_actions.push_back({service_key, action, filter});
    rating_actions.clear();
    for (auto& [service_key, action] : ratings) rating_actions.push_back({service_key, action});
}

std::pair<int, JsonValue> DuplicateActionOptions::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version == 1) {  // (services with actions, delete second file)
        std::vector<StoredRatingAction> actions;
        bool delete_second_file;
        ReadJsonList(old_info, actions, delete_second_file);
        std::vector<StoredTagAction> tags;
        for (const auto& [service_key, action] : actions) {
            tags.emplace_back(service_key, action, std::make_shared<const TagFilter>());
        }
        return {2, ToJsonList(tags, actions, delete_second_file, /*sync archive*/ delete_second_file, false)};
    }
    JsonList info = AsList(old_info);
    if (version == 2) {
        info.push_back(nullptr);
        return {3, info};
    }
    // (tags, ratings, delete second file, sync archive, delete both files, sync URLs)
    return {4, ToJsonList(At(old_info, 0), At(old_info, 1), At(old_info, 3), At(old_info, 5))};
}

}  // namespace tarvel::client
