#include "client/media/lists/MediaList.h"

#include <algorithm>
#include <map>

#include "client/core/services/KnownServices.h"
#include "client/media/lists/MediaListOptions.h"
#include "client/media/lists/MediaSorter.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

// Calls act with the files that an update changes. GetHashes would copy them, and one update may tag 100,000 files
// while each of a hundred pages asks for them.
template <class Act>
void WithHashes(const ContentUpdate& update, const Act& act) {
    const ContentUpdateRow& row = update.GetRow();
    if (const auto* hashes = std::get_if<Hashes>(&row)) return act(*hashes);
    if (const auto* mapping = std::get_if<MappingRow>(&row)) return act(mapping->hashes);
    if (const auto* rating = std::get_if<RatingRow>(&row)) return act(rating->hashes);
    act(update.GetHashes());
}

}  // namespace

MediaList::MediaList(const KnownServices& services, const MediaListOptions& options, ServiceKey file_service_key)
    : services_(services), options_(options), file_service_key_(std::move(file_service_key)) {}

MediaList::MediaList(const MediaList& other, ServiceKey file_service_key, const ResultsQuery& query)
    : services_(other.services_), options_(other.options_), file_service_key_(std::move(file_service_key)) {
    if (other.collect_.DoesACollect()) {
        for (MediaResultPtr& file : other.GenerateMediaResults(query)) {
            Append(std::make_shared<MediaSingleton>(std::move(file)));
        }
        return;
    }
    media_ = other.media_;
    hashes_to_media_ = other.hashes_to_media_;
    const auto takes = MakeTest(query);
    const size_t num_left_out = std::erase_if(media_, [&](const MediaPtr& media) {
        if (!query.selected || query.selected->contains(media.get())) {
            if (takes(*static_cast<const MediaSingleton&>(*media).GetMediaResult())) return false;
        }
        hashes_to_media_.Erase(media->GetHash());
        return true;
    });
    if (num_left_out == 0) media_to_index_ = other.media_to_index_;
}

template <class Act>
void MediaList::ForEachCollection(const Act& act) const {
    for (const MediaPtr& media : media_) {
        if (media->IsCollection()) act(static_cast<MediaCollection&>(*media));
    }
}

void MediaList::Append(const MediaPtr& media) {
    for (const Hash& hash : media->GetHashes()) hashes_to_media_.Set(hash, media);
    media_.push_back(media);
    if (media_to_index_.use_count() > 1) media_to_index_ = nullptr;
    if (media_to_index_) media_to_index_->emplace(media.get(), media_.size() - 1);
}

std::vector<MediaSingletonPtr> MediaList::AddMediaResults(const std::vector<MediaResultPtr>& media_results) {
    std::vector<MediaSingletonPtr> added;
    for (const MediaResultPtr& media_result : media_results) {
        if (hashes_to_media_.Contains(media_result->GetHash())) continue;
        added.push_back(GenerateMediaSingleton(media_result));
        Append(added.back());
    }
    return added;
}

std::vector<MediaSingletonPtr> MediaList::AddMedia(const std::vector<MediaPtr>& media) {
    std::vector<MediaSingletonPtr> added;
    for (MediaSingletonPtr& file : FlattenMedia(media)) {
        if (hashes_to_media_.Contains(file->GetHash())) continue;
        Append(file);
        added.push_back(std::move(file));
    }
    return added;
}

void MediaList::RemoveMediaByHashes(const std::unordered_set<Hash>& hashes) {
    std::set<MediaPtr> gone;
    for (const MediaPtr& media : GetMedia(hashes)) {
        std::vector<Hash> own = media->GetHashes();
        if (std::all_of(own.begin(), own.end(), [&hashes](const Hash& hash) { return hashes.contains(hash); })) {
            gone.insert(media);
            continue;
        }
        static_cast<MediaCollection&>(*media).RemoveHashes(hashes);
        for (const Hash& hash : own) {
            if (hashes.contains(hash)) hashes_to_media_.Erase(hash);
        }
    }
    if (!gone.empty()) RemoveMediaDirectly(gone);
}

void MediaList::RemoveMediaDirectly(const std::set<MediaPtr>& media) {
    std::erase_if(media_, [&](const MediaPtr& item) {
        if (!media.contains(item)) return false;
        for (const Hash& hash : item->GetHashes()) hashes_to_media_.Erase(hash);
        return true;
    });
    media_to_index_ = nullptr;
}

void MediaList::Collect(std::optional<MediaCollect> collect) {
    if (collect) collect_ = std::move(*collect);
    std::vector<MediaSingletonPtr> files = GetFlatMedia();
    media_.clear();
    hashes_to_media_.Clear();
    media_to_index_ = nullptr;
    if (!collect_.DoesACollect()) {
        for (const MediaSingletonPtr& file : files) Append(file);
        return;
    }
    using Key = std::pair<TagSet, std::set<std::pair<ServiceKey, double>>>;
    std::map<Key, std::vector<MediaSingletonPtr>> groups;
    for (MediaSingletonPtr& file : files) {
        Key key = {file->GetTagsManager()->GetNamespaceSlice(collect_.namespaces),
                   file->GetRatingsManager()->GetRatingSlice(collect_.rating_service_keys)};
        groups[std::move(key)].push_back(std::move(file));
    }
    if (!collect_.collect_unmatched) {
        if (auto unmatched = groups.extract(Key())) {
            for (const MediaSingletonPtr& file : unmatched.mapped()) Append(file);
        }
    }
    for (auto& [key, members] : groups) Append(GenerateMediaCollection(std::move(members)));
}

void MediaList::Sort(std::optional<MediaSort> sort) {
    if (sort) sort_ = std::move(*sort);
    MediaSorter sorter(sort_, options_.GetFallbackSort(), file_service_key_, services_);
    ForEachCollection([&sorter](MediaCollection& collection) {
        std::vector<MediaSingletonPtr> members = collection.GetMembers();
        sorter.Sort(members);
        collection.Reorder(std::move(members));
    });
    sorter.Sort(media_);
    media_to_index_ = nullptr;
}

std::vector<Hash> MediaList::GetHashes(const MediaFilter& filter) const {
    std::vector<Hash> hashes;
    hashes.reserve(filter.IsEmpty() ? GetNumFiles() : 0);
    for (const MediaPtr& media : media_) {
        for (Hash& hash : media->GetHashes(filter)) hashes.push_back(std::move(hash));
    }
    return hashes;
}

std::set<MediaPtr> MediaList::GetMedia(const std::unordered_set<Hash>& hashes) const {
    std::set<MediaPtr> media;
    for (const Hash& hash : hashes) {
        if (MediaPtr found = hashes_to_media_.Find(hash)) media.insert(std::move(found));
    }
    return media;
}

std::set<MediaPtr> MediaList::GetMediaChangedBy(const ContentUpdate& update) const {
    std::set<MediaPtr> media;
    WithHashes(update, [&](const Hashes& hashes) {
        hashes_to_media_.ForEachOf(hashes, [&](const Hash&, const MediaPtr& found) { media.insert(found); });
    });
    return media;
}

std::function<bool(const MediaResult&)> MediaList::MakeTest(const ResultsQuery& query) const {
    const auto is_viewable = [this](Mime mime) {
        const MediaViewerAction action = options_.GetMediaShowAction(mime);
        return action != MEDIA_VIEWER_ACTION_DO_NOT_SHOW_ON_ACTIVATION_OPEN_EXTERNALLY &&
               action != MEDIA_VIEWER_ACTION_DO_NOT_SHOW;
    };
    return [&query, is_viewable, viewable = std::map<Mime, bool>()](const MediaResult& file) mutable {
        if (!query.filter.IsEmpty() && !query.filter.Matches(file)) return false;
        if (query.unrated && file.GetRatingsManager()->GetRating(*query.unrated)) return false;
        if (!query.for_media_viewer) return true;
        const auto [known, is_new] = viewable.try_emplace(file.GetMime());
        if (is_new) known->second = is_viewable(file.GetMime());
        return known->second;
    };
}

std::vector<MediaResultPtr> MediaList::GenerateMediaResults(const ResultsQuery& query) const {
    std::vector<MediaResultPtr> results;
    const auto add = [&results, takes = MakeTest(query)](const MediaResultPtr& file) {
        if (takes(*file)) results.push_back(file);
    };
    for (const MediaPtr& media : media_) {
        if (query.selected && !query.selected->contains(media.get())) continue;
        if (!media->IsCollection()) {
            add(static_cast<const MediaSingleton&>(*media).GetMediaResult());
            continue;
        }
        const auto& has_location = query.filter.has_location;
        if (has_location && !media->GetLocationsManager()->current.contains(*has_location)) continue;
        for (const MediaSingletonPtr& member : static_cast<const MediaCollection&>(*media).GetMembers()) {
            add(member->GetMediaResult());
        }
    }
    return results;
}

size_t MediaList::GetNumInbox() const {
    size_t num_inbox = 0;
    for (const MediaPtr& media : media_) num_inbox += media->GetNumInbox();
    return num_inbox;
}

bool MediaList::HasMedia(const Media& media) const {
    for (const Hash& hash : media.GetHashes()) {
        const MediaPtr found = hashes_to_media_.Find(hash);
        if (!found) continue;
        if (found.get() == &media) return true;
        if (!found->IsCollection()) continue;
        const auto& members = static_cast<const MediaCollection&>(*found).GetMembers();
        return std::any_of(members.begin(), members.end(),
                           [&media](const MediaSingletonPtr& member) { return member.get() == &media; });
    }
    return false;
}

bool MediaList::HasAnyOfTheseHashes(const std::unordered_set<Hash>& hashes) const {
    return std::any_of(hashes.begin(), hashes.end(),
                       [this](const Hash& hash) { return hashes_to_media_.Contains(hash); });
}

size_t MediaList::GetMediaIndex(const Media& media) const {
    if (!media_to_index_) {
        media_to_index_ = std::make_shared<std::unordered_map<const Media*, size_t>>();
        media_to_index_->reserve(media_.size());
        for (size_t i = 0; i < media_.size(); ++i) media_to_index_->emplace(media_[i].get(), i);
    }
    auto found = media_to_index_->find(&media);
    if (found == media_to_index_->end()) throw DataMissing("That file is not in this list!");
    return found->second;
}

MediaPtr MediaList::GetNeighbour(const Media* media, size_t distance) const {
    return media ? media_[(GetMediaIndex(*media) + distance) % media_.size()] : nullptr;
}

JsonValue MediaList::GetAPIInfoDict(bool simple) const {
    JsonMap info;
    info["num_files"] = GetNumFiles();
    if (!simple) info["hashes"] = ToJson(GetHashes());
    return info;
}

bool DeletedFilesLeaveView(const KnownServices& services, const MediaListOptions& options,
                           const ServiceKey& file_service_key, const ServiceKey& deleted_from) {
    auto is_combined_or_trash = [](const ServiceKey& service_key) {
        return service_key == TRASH_SERVICE_KEY || service_key == COMBINED_LOCAL_FILE_SERVICE_KEY;
    };
    auto is_local_file_domain = [&services](const ServiceKey& service_key) {
        auto service = services.FindKnownService(service_key);
        return service && service->type == LOCAL_FILE_DOMAIN;
    };
    if (is_combined_or_trash(deleted_from)) {  // its bytes are gone
        return is_combined_or_trash(file_service_key) || is_local_file_domain(file_service_key);
    }
    if (!is_local_file_domain(deleted_from)) return deleted_from == file_service_key;
    // Pages of imports and downloads show "all local files".
    const bool was_in_view = deleted_from == file_service_key || file_service_key == COMBINED_LOCAL_FILE_SERVICE_KEY;
    return was_in_view && options.RemoveTrashedFiles();
}

void MediaList::ProcessContentUpdates(const ContentUpdatesPtr& updates) {
    std::set<MediaPtr> changed_collections;
    std::unordered_set<Hash> gone;
    for (const auto& [service_key, service_updates] : *updates) {
        bool leave_view = DeletedFilesLeaveView(services_, options_, file_service_key_, service_key);
        for (const ContentUpdate& update : service_updates) {
            bool deletes = update.GetDataType() == CONTENT_TYPE_FILES && update.GetAction() == CONTENT_UPDATE_DELETE;
            WithHashes(update, [&](const Hashes& hashes) {
                hashes_to_media_.ForEachOf(hashes, [&](const Hash& hash, const MediaPtr& found) {
                    if (found->IsCollection()) changed_collections.insert(found);
                    if (deletes && leave_view) gone.insert(hash);
                });
            });
        }
    }
    for (const MediaPtr& collection : changed_collections) static_cast<MediaCollection&>(*collection).Recalculate();
    if (!gone.empty()) RemoveMediaByHashes(gone);
}

void MediaList::ProcessServiceUpdates(const ServiceUpdatesPtr& updates) {
    for (const auto& [service_key, service_updates] : *updates) {
        for (const ServiceUpdate& update : service_updates) {
            if (update.action == SERVICE_UPDATE_RESET && service_key == file_service_key_) {
                RemoveMediaDirectly({media_.begin(), media_.end()});
            } else {
                RecalculateCollections();
            }
        }
    }
}

void MediaList::RecalculateCollections() {
    ForEachCollection([](MediaCollection& collection) { collection.Recalculate(); });
}

MediaSingletonPtr MediaList::GenerateMediaSingleton(MediaResultPtr media_result) const {
    return std::make_shared<MediaSingleton>(std::move(media_result));
}

std::shared_ptr<MediaCollection> MediaList::GenerateMediaCollection(std::vector<MediaSingletonPtr> members) const {
    return std::make_shared<MediaCollection>(std::move(members));
}

void ListeningMediaList::Listen(Publisher& publisher) {
    publisher.sub(topic::content_updates_gui, weak_from_this(), &ListeningMediaList::ProcessContentUpdates);
    publisher.sub(topic::service_updates_gui, weak_from_this(), &ListeningMediaList::ProcessServiceUpdates);
    publisher.sub(topic::notify_new_force_refresh_tags_gui, weak_from_this(),
                  &ListeningMediaList::RecalculateCollections);
}

}  // namespace tarvel::client
