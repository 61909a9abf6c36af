#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "client/downloader/seeds/ImportTopics.h"
#include "client/downloader/seeds/SharedSeedQueue.h"

namespace tarvel::client {

struct GallerySeedLogStatus {
    std::string status;                       // "2 successful, 1 pending"
    std::pair<int64_t, int64_t> value_range;  // processed and total
    bool operator==(const GallerySeedLogStatus&) const = default;
};

// The ordered list of the pages that an importer has fetched or will fetch. Thread-safe. Every change is announced on
// topic::gallery_seed_log_gallery_seeds_updated.
class GallerySeedLog : public Serialisable<GallerySeedLog, SERIALISABLE_TYPE_GALLERY_SEED_LOG, 1> {
public:
    static constexpr size_t COMPACT_NUMBER = 100;  // the newest entries that are never compacted away

    GallerySeedLog();

    // ---- changing

    int64_t AddGallerySeeds(const GallerySeeds& seeds);  // skips those that are there, and returns the number added
    void RemoveGallerySeeds(const GallerySeeds& seeds) { seeds_.Remove(seeds); }
    void RemoveGallerySeedsByStatus(const std::vector<ImportStatus>& statuses) { seeds_.RemoveByStatus(statuses); }
    void RemoveAllButUnknownGallerySeeds() { seeds_.RemoveAllButUnknown(); }
    void AdvanceGallerySeed(const GallerySeedPtr& seed) { seeds_.Move(seed, -1); }
    void DelayGallerySeed(const GallerySeedPtr& seed) { seeds_.Move(seed, 1); }
    void PutOffGallerySeed(const GallerySeed& seed, std::string note) { seeds_.PutOff(seed, std::move(note)); }
    void RetryFailures() { seeds_.Retry(STATUS_ERROR); }

    // A search has failed when its last page has. Restarting appends that page again.
    bool CanRestartFailedSearch() const { return GetFailedLastSeed() != nullptr; }
    void RestartFailedSearch();

    // Compaction drops the finished entries that were not created after the cutoff.
    bool CanCompact(int64_t cutoff) const { return seeds_.CanCompact(cutoff); }
    void Compact(int64_t cutoff) { seeds_.Compact(cutoff); }

    // Call this after changing seeds.
    void NotifyGallerySeedsUpdated(const GallerySeeds& seeds) { seeds_.Refresh(seeds); }

    // ---- reading

    const Bytes& GetGallerySeedLogKey() const { return seeds_.GetKey(); }  // not stored
    size_t size() const { return seeds_.size(); }
    GallerySeeds GetGallerySeeds(std::optional<ImportStatus> status = std::nullopt) const {
        return seeds_.GetSeeds(status);
    }
    int64_t GetGallerySeedCount(std::optional<ImportStatus> status = std::nullopt) const {
        return seeds_.Count(status);
    }
    size_t GetGallerySeedIndex(const GallerySeed& seed) const;  // throws DataMissing
    // These return null when there is none.
    GallerySeedPtr GetNextGallerySeed(ImportStatus status) const { return seeds_.FindFirst(status); }
    GallerySeedPtr FindEqualGallerySeed(const GallerySeed& seed) const { return seeds_.FindEqual(seed); }
    bool HasGallerySeed(const GallerySeed& seed) const { return FindEqualGallerySeed(seed) != nullptr; }
    bool HasGalleryURL(const std::string& url) const;  // in its normal form
    std::set<std::string> GetGalleryURLs() const;

    GallerySeedLogStatus GetStatus() const;
    int64_t GetStatusGenerationTime() const { return seeds_.GetChangeTime(); }
    StatusesToCounts GetStatusesToCounts() const { return seeds_.GetCounts(); }
    bool WorkToDo() const { return GetNextGallerySeed(STATUS_UNKNOWN) != nullptr; }
    JsonMap GetAPIInfoDict(bool simple) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    GallerySeedPtr GetFailedLastSeed() const;

    SharedSeedQueue<GallerySeed> seeds_;
};
using GallerySeedLogPtr = std::shared_ptr<GallerySeedLog>;

GallerySeedLogStatus GenerateGallerySeedLogStatus(StatusesToCounts counts);

}  // namespace tarvel::client
