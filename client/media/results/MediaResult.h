#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "client/media/results/FileInfoManager.h"
#include "client/media/results/FileViewingStats.h"
#include "client/media/results/LocationsManager.h"
#include "client/media/results/RatingsManager.h"
#include "client/media/results/TagsManager.h"
#include "foundation/base/Snapshot.h"

namespace tarvel::client {

// The record of one file: what it is, its tags, where it lives, its ratings and how often it was looked at.
//
// The database builds one for each file that anybody looks at, and all pages, viewers and requests share it. Its parts
// are snapshots that content updates replace: whoever reads takes a part and works on it in peace, and sees the change
// at the next read. Any thread may read; the database's cache of media results applies the updates.
class MediaResult {
public:
    MediaResult(FileInfoManager file_info, TagsManager::Ptr tags, LocationsManager::Ptr locations,
                RatingsManager::Ptr ratings, FileViewingStats::Ptr viewing_stats);

    const FileInfoManager& GetFileInfoManager() const { return file_info_; }
    TagsManager::Ptr GetTagsManager() const { return tags_.Load(); }
    LocationsManager::Ptr GetLocationsManager() const { return locations_.Load(); }
    RatingsManager::Ptr GetRatingsManager() const { return ratings_.Load(); }
    FileViewingStats::Ptr GetFileViewingStats() const { return viewing_stats_.Load(); }

    const Hash& GetHash() const { return file_info_.hash; }
    HashId GetHashId() const { return file_info_.hash_id; }
    Mime GetMime() const { return file_info_.mime; }
    std::optional<int64_t> GetSize() const { return file_info_.size; }
    std::optional<int64_t> GetDuration() const { return file_info_.duration; }
    std::optional<int64_t> GetNumFrames() const { return file_info_.num_frames; }
    std::optional<int64_t> GetNumWords() const { return file_info_.num_words; }
    std::pair<std::optional<int>, std::optional<int>> GetResolution() const {
        return {file_info_.width, file_info_.height};
    }
    bool HasAudio() const { return file_info_.has_audio == true; }
    bool IsStaticImage() const;
    bool GetInbox() const { return GetLocationsManager()->inbox; }

    // An update's own kind tells which part it changes, as the list of services may be behind it.
    void ProcessContentUpdate(const ServiceKey& service_key, const ContentUpdate& update);
    void DeletePending(const ServiceKey& service_key);
    void ResetService(const ServiceKey& service_key);
    void SetTagsManager(TagsManager::Ptr tags) { tags_.Store(std::move(tags)); }

    // A record of its own, for a dialog that edits it before anything is saved.
    std::shared_ptr<MediaResult> Duplicate() const;

private:
    const FileInfoManager file_info_;
    Snapshot<TagsManager> tags_;
    Snapshot<LocationsManager> locations_;
    Snapshot<RatingsManager> ratings_;
    Snapshot<FileViewingStats> viewing_stats_;
};

using MediaResultPtr = std::shared_ptr<MediaResult>;

// Applies to each file the updates that name it. The files are Duplicate()s of the shared records, so that a later
// change builds on earlier ones that are not written yet.
void ApplyUnwrittenUpdates(const std::vector<MediaResultPtr>& files, const ServiceKeysToContentUpdates& updates);

}  // namespace tarvel::client
