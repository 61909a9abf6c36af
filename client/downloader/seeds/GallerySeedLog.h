#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "client/downloader/seeds/ImportTopics.h"
#include "client/downloader/seeds/SeedQueue.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Keys.h"

namespace tarvel::client {

struct GallerySeedLogStatus {
    std::string status;                       // "2 successful, 1 pending"
    std::pair<int64_t, int64_t> value_range;  // processed and total
    bool operator==(const GallerySeedLogStatus&) const = default;
};

// The ordered list of the pages that an importer has fetched or will fetch. Thread-safe; its lock is never held while
// it publishes. Every change is announced on topic::gallery_seed_log_gallery_seeds_updated.
class GallerySeedLog : public Serialisable<GallerySeedLog, SERIALISABLE_TYPE_GALLERY_SEED_LOG, 1> {
public:
    static constexpr size_t COMPACT_NUMBER = 100;  // the newest entries that are never compacted away

    // ---- changing

    int64_t AddGallerySeeds(const GallerySeeds& seeds);  // skips those that are there, and returns the number added
    void RemoveGallerySeeds(const GallerySeeds& seeds);
    void RemoveGallerySeedsByStatus(const std::vector<ImportStatus>& statuses);
    void RemoveAllButUnknownGallerySeeds();
    void AdvanceGallerySeed(const GallerySeedPtr& seed);
    void DelayGallerySeed(const GallerySeedPtr& seed);
    void RetryFailures();

    // A search has failed when its last page has. Restarting appends that page again.
    bool CanRestartFailedSearch() const { return GetFailedLastSeed() != nullptr; }
    void RestartFailedSearch();

    // Compaction drops the finished entries that were not created after the cutoff.
    bool CanCompact(int64_t cutoff) const;
    void Compact(int64_t cutoff);

    // Call this after changing seeds.
    void NotifyGallerySeedsUpdated(const GallerySeeds& seeds);

    // ---- reading

    const Bytes& GetGallerySeedLogKey() const { return key_; }  // not stored
    size_t size() const;
    GallerySeedPtr GetNextGallerySeed(ImportStatus status) const;  // null when there is none
    GallerySeeds GetGallerySeeds(std::optional<ImportStatus> status = std::nullopt) const;
    int64_t GetGallerySeedCount(std::optional<ImportStatus> status = std::nullopt) const;
    size_t GetGallerySeedIndex(const GallerySeed& seed) const;           // throws DataMissing
    GallerySeedPtr FindEqualGallerySeed(const GallerySeed& seed) const;  // null when there is none
    bool HasGallerySeed(const GallerySeed& seed) const { return FindEqualGallerySeed(seed) != nullptr; }
    bool HasGalleryURL(const std::string& url) const;  // in its normal form
    std::set<std::string> GetGalleryURLs() const;

    GallerySeedLogStatus GetStatus() const;
    int64_t GetStatusGenerationTime() const;  // when the log last changed
    StatusesToCounts GetStatusesToCounts() const;
    bool WorkToDo() const { return GetNextGallerySeed(STATUS_UNKNOWN) != nullptr; }
    JsonMap GetAPIInfoDict(bool simple) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    GallerySeedPtr GetFailedLastSeed() const;
    template <class Change>
    int64_t ChangeAndNotify(const Change& change);

    const Bytes key_ = GenerateKey();
    mutable Mutex lock_;
    mutable SeedQueue<GallerySeed> seeds_ GUARDED_BY(lock_);  // looking for the next seed updates its counts
    int64_t change_time_ GUARDED_BY(lock_) = 0;
};
using GallerySeedLogPtr = std::shared_ptr<GallerySeedLog>;

GallerySeedLogStatus GenerateGallerySeedLogStatus(StatusesToCounts counts);

}  // namespace tarvel::client
