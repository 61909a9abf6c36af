#include "client/media/duplicates/MergeDuplicates.h"

#include "client/core/services/KnownServices.h"

namespace tarvel::client {

namespace {

class Merge {
public:
    Merge(const MediaResult& first, const MediaResult& second) : first_(first), second_(second) {}

    void MergeTags(const DuplicateActionOptions::TagAction& action, ServiceType service_type) {
        std::vector<ContentUpdate> updates;
        std::set<std::string> first = GetTags(first_, action);
        std::set<std::string> second = GetTags(second_, action);
        auto give = [&](const MediaResult& to, const std::set<std::string>& own, const std::set<std::string>& others) {
            for (const std::string& tag : others) {
                if (own.contains(tag)) continue;
                updates.emplace_back(CONTENT_TYPE_MAPPINGS,
                                     service_type == LOCAL_TAG ? CONTENT_UPDATE_ADD : CONTENT_UPDATE_PEND,
                                     MappingRow{tag, {to.GetHash()}});
            }
        };
        // What others share on a repository is not deleted from there.
        if (action.action == CONTENT_MERGE_ACTION_MOVE && service_type != LOCAL_TAG) return;
        give(first_, first, second);
        if (action.action == CONTENT_MERGE_ACTION_TWO_WAY_MERGE) give(second_, second, first);
        if (action.action == CONTENT_MERGE_ACTION_MOVE) {
            for (const std::string& tag : second) {
                updates.emplace_back(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_DELETE,
                                     MappingRow{tag, {second_.GetHash()}});
            }
        }
        Add(action.service_key, std::move(updates));
    }

    void MergeRatings(const DuplicateActionOptions::RatingAction& action) {
        std::vector<ContentUpdate> updates;
        auto rate = [&updates](const MediaResult& file, std::optional<double> rating) {
            updates.emplace_back(CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{rating, {file.GetHash()}});
        };
        auto first = first_.GetRatingsManager()->GetRating(action.service_key);
        auto second = second_.GetRatingsManager()->GetRating(action.service_key);
        // No rating is lower than any.
        if (first < second) {
            rate(first_, second);
        } else if (second < first && action.action == CONTENT_MERGE_ACTION_TWO_WAY_MERGE) {
            rate(second_, first);
        }
        if (second && action.action == CONTENT_MERGE_ACTION_MOVE) rate(second_, std::nullopt);
        Add(action.service_key, std::move(updates));
    }

    void SyncArchive() {
        if (first_.GetInbox() == second_.GetInbox()) return;
        const MediaResult& in_inbox = first_.GetInbox() ? first_ : second_;
        Add(COMBINED_LOCAL_FILE_SERVICE_KEY,
            {ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, Hashes{in_inbox.GetHash()})});
    }

    void SyncURLs(ContentMergeAction action) {
        if (action == CONTENT_MERGE_ACTION_MOVE) return;
        GiveURLs(second_, first_);
        if (action == CONTENT_MERGE_ACTION_TWO_WAY_MERGE) GiveURLs(first_, second_);
    }

    void Delete(const MediaResult& file, const std::string& reason) {
        auto locations = file.GetLocationsManager();
        for (const ServiceKey& service_key : {LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY}) {
            if (!locations->current.contains(service_key)) continue;
            Add(service_key,
                {ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{file.GetHash()}, reason)});
            return;
        }
    }

    ServiceKeysToContentUpdates TakeUpdates() { return std::move(updates_); }

private:
    static std::set<std::string> GetTags(const MediaResult& file, const DuplicateActionOptions::TagAction& action) {
        std::set<std::string> tags;
        for (const TagText& tag : file.GetTagsManager()->GetCurrentAndPending(action.service_key)) {
            tags.insert(tags.end(), tag.str());
        }
        return action.filter->Filter(tags);
    }

    void GiveURLs(const MediaResult& from, const MediaResult& to) {
        std::set<std::string> missing = from.GetLocationsManager()->urls;
        auto locations = to.GetLocationsManager();
        for (const std::string& url : locations->urls) missing.erase(url);
        if (missing.empty()) return;
        Add(COMBINED_LOCAL_FILE_SERVICE_KEY,
            {ContentUpdate(CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{std::move(missing), {to.GetHash()}})});
    }

    void Add(const ServiceKey& service_key, std::vector<ContentUpdate> updates) {
        if (updates.empty()) return;
        std::vector<ContentUpdate>& all = updates_[service_key];
        for (ContentUpdate& update : updates) all.push_back(std::move(update));
    }

    const MediaResult& first_;
    const MediaResult& second_;
    ServiceKeysToContentUpdates updates_;
};

}  // namespace

ServiceKeysToContentUpdates MergeDuplicates(const DuplicateActionOptions& options, const MediaResult& first,
                                            const MediaResult& second, const DuplicateDeletion& deletion,
                                            const KnownServices& services) {
    Merge merge(first, second);
    for (const auto& action : options.tag_actions) {
        auto service = services.FindKnownService(action.service_key);
        if (service && Contains(TAG_SERVICES, service->type)) merge.MergeTags(action, service->type);
    }
    for (const auto& action : options.rating_actions) {
        if (services.FindKnownService(action.service_key)) merge.MergeRatings(action);
    }
    if (options.sync_archive) merge.SyncArchive();
    if (options.sync_urls_action) merge.SyncURLs(*options.sync_urls_action);
    if (deletion.first) merge.Delete(first, deletion.reason);
    if (deletion.second) merge.Delete(second, deletion.reason);
    return merge.TakeUpdates();
}

}  // namespace tarvel::client
