#include "client/media/results/TagsManager.h"

#include <algorithm>
#include <set>

#include "client/core/tag_rules/TagSiblings.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

const StatusesToTags NO_TAGS;

// Calls act(subtag) for each tag of the namespace.
template <class Act>
void ForEachOfNamespace(const TagSet& tags, std::string_view tag_namespace, const Act& act) {
    if (tag_namespace.empty()) {
        for (const TagText& tag : tags) {
            if (auto [own_namespace, subtag] = SplitTag(tag); own_namespace.empty()) act(tag, subtag);
        }
        return;
    }
    std::string prefix = std::string(tag_namespace) + ":";
    for (auto at = tags.lower_bound(prefix); at != tags.end() && at->view().starts_with(prefix); ++at) {
        act(*at, at->view().substr(prefix.size()));
    }
}

// Returns whether anything changed.
bool Apply(StatusesToTags& tags, ContentUpdateAction action, const std::string& tag) {
    TagSet& current = tags[CONTENT_STATUS_CURRENT];
    TagSet& pending = tags[CONTENT_STATUS_PENDING];
    TagSet& deleted = tags[CONTENT_STATUS_DELETED];
    TagSet& petitioned = tags[CONTENT_STATUS_PETITIONED];
    switch (action) {
        case CONTENT_UPDATE_ADD:
            return current.insert(TagText::Shared(tag)) + deleted.erase(tag) + pending.erase(tag) > 0;
        case CONTENT_UPDATE_DELETE:
            return deleted.insert(TagText::Shared(tag)) + current.erase(tag) + petitioned.erase(tag) > 0;
        case CONTENT_UPDATE_PEND:
            return !current.contains(tag) && pending.insert(TagText::Shared(tag));
        case CONTENT_UPDATE_RESCIND_PEND:
            return pending.erase(tag);
        case CONTENT_UPDATE_PETITION:
            return current.contains(tag) && petitioned.insert(TagText::Shared(tag));
        case CONTENT_UPDATE_RESCIND_PETITION:
            return petitioned.erase(tag);
        case CONTENT_UPDATE_CLEAR_DELETE_RECORD:
            return deleted.erase(tag);
        default:
            return false;
    }
}

}  // namespace

TagsManager::TagsManager(ServiceKeysToStatusesToTags tags, const TagSiblings* siblings)
    : tags_(std::move(tags)), siblings_(siblings) {}

const StatusesToTags& TagsManager::GetStatusesToTags(const ServiceKey& service_key) const {
    auto found = tags_.find(service_key);
    return found == tags_.end() ? NO_TAGS : found->second;
}

std::shared_ptr<const StatusesToTags> TagsManager::GetCombined() const {
    uint64_t generation = siblings_ ? siblings_->GetGeneration() : 0;
    auto combined = combined_.Load();
    if (!combined || combined->siblings_generation != generation) {
        auto fresh = std::make_shared<Combined>();
        fresh->siblings_generation = generation;
        for (const auto& [service_key, tags] : tags_) {
            const StatusesToTags& collapsed = siblings_ ? siblings_->CollapseStatusesToTags(service_key, tags) : tags;
            for (size_t i = 0; i < collapsed.tags.size(); ++i) {
                fresh->tags.tags[i] = Union(fresh->tags.tags[i], collapsed.tags[i]);
            }
        }
        combined = std::move(fresh);
        combined_.Store(combined);
    }
    return {combined, &combined->tags};
}

TagSet TagsManager::GetTags(ContentStatus status, const ServiceKey& service_key) const {
    if (service_key == COMBINED_TAG_SERVICE_KEY) return (*GetCombined())[status];
    return GetStatusesToTags(service_key)[status];
}

TagSet TagsManager::GetCurrentAndPending(const ServiceKey& service_key) const {
    return Union(GetCurrent(service_key), GetPending(service_key));
}

size_t TagsManager::GetNumTags(const ServiceKey& service_key, bool include_current, bool include_pending) const {
    auto count = [&](const StatusesToTags& tags) {
        return (include_current ? tags[CONTENT_STATUS_CURRENT].size() : 0) +
               (include_pending ? tags[CONTENT_STATUS_PENDING].size() : 0);
    };
    if (service_key == COMBINED_TAG_SERVICE_KEY) return count(*GetCombined());
    return count(GetStatusesToTags(service_key));
}

bool TagsManager::HasTag(std::string_view tag) const {
    auto combined = GetCombined();
    return (*combined)[CONTENT_STATUS_CURRENT].contains(tag) || (*combined)[CONTENT_STATUS_PENDING].contains(tag);
}

TagSet TagsManager::GetNamespaceSlice(const std::vector<std::string>& namespaces) const {
    auto combined = GetCombined();
    std::vector<TagText> slice;
    for (const std::string& tag_namespace : namespaces) {
        for (ContentStatus status : {CONTENT_STATUS_CURRENT, CONTENT_STATUS_PENDING}) {
            ForEachOfNamespace((*combined)[status], tag_namespace,
                               [&slice](const TagText& tag, std::string_view) { slice.push_back(tag); });
        }
    }
    return TagSet(std::move(slice));
}

std::vector<std::vector<std::string>> TagsManager::GetComparableNamespaceSlice(
    const std::vector<std::string>& namespaces) const {
    auto combined = GetCombined();
    std::vector<std::vector<std::string>> slices;
    slices.reserve(namespaces.size());
    for (const std::string& tag_namespace : namespaces) {
        std::vector<std::string>& keys = slices.emplace_back();
        for (ContentStatus status : {CONTENT_STATUS_CURRENT, CONTENT_STATUS_PENDING}) {
            ForEachOfNamespace((*combined)[status], tag_namespace, [&](const TagText& tag, std::string_view subtag) {
                bool counted = status == CONTENT_STATUS_PENDING && (*combined)[CONTENT_STATUS_CURRENT].contains(tag);
                if (!counted) keys.push_back(ConvertTagToSortable(subtag));
            });
        }
        std::sort(keys.begin(), keys.end());
    }
    return slices;
}

TagsManager::Ptr TagsManager::WithService(const ServiceKey& service_key, StatusesToTags tags) const {
    ServiceKeysToStatusesToTags all = tags_;
    all[service_key] = std::move(tags);
    return std::make_shared<const TagsManager>(std::move(all), siblings_);
}

TagsManager::Ptr TagsManager::ProcessContentUpdate(const Ptr& tags, const ServiceKey& service_key,
                                                   const ContentUpdate& update) {
    const auto* row = std::get_if<MappingRow>(&update.GetRow());
    if (!row) return tags;
    StatusesToTags changed = tags->GetStatusesToTags(service_key);
    if (!Apply(changed, update.GetAction(), row->tag)) return tags;
    return tags->WithService(service_key, std::move(changed));
}

TagsManager::Ptr TagsManager::DeletePending(const Ptr& tags, const ServiceKey& service_key) {
    StatusesToTags changed = tags->GetStatusesToTags(service_key);
    if (changed[CONTENT_STATUS_PENDING].empty() && changed[CONTENT_STATUS_PETITIONED].empty()) return tags;
    changed[CONTENT_STATUS_PENDING] = {};
    changed[CONTENT_STATUS_PETITIONED] = {};
    return tags->WithService(service_key, std::move(changed));
}

TagsManager::Ptr TagsManager::ResetService(const Ptr& tags, const ServiceKey& service_key) {
    if (!tags->tags_.contains(service_key)) return tags;
    ServiceKeysToStatusesToTags rest = tags->tags_;
    rest.erase(service_key);
    return std::make_shared<const TagsManager>(std::move(rest), tags->siblings_);
}

TagsManager::Ptr TagsManager::Merge(const std::vector<Ptr>& files) {
    std::map<ServiceKey, std::array<std::vector<TagText>, 2>> gathered;
    for (const Ptr& file : files) {
        for (const auto& [service_key, tags] : file->tags_) {
            for (ContentStatus status : {CONTENT_STATUS_CURRENT, CONTENT_STATUS_PENDING}) {
                auto& all = gathered[service_key][static_cast<size_t>(status)];
                all.insert(all.end(), tags[status].begin(), tags[status].end());
            }
        }
    }
    ServiceKeysToStatusesToTags merged;
    for (auto& [service_key, tags] : gathered) {
        merged[service_key][CONTENT_STATUS_CURRENT] = TagSet(std::move(tags[CONTENT_STATUS_CURRENT]));
        merged[service_key][CONTENT_STATUS_PENDING] = TagSet(std::move(tags[CONTENT_STATUS_PENDING]));
    }
    return std::make_shared<const TagsManager>(std::move(merged), files.empty() ? nullptr : files.front()->siblings_);
}

}  // namespace tarvel::client
