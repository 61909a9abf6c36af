#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "client/core/import_options/CheckerOptions.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/downloader/seeds/SharedSeedQueue.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

struct FileImportOptions;

struct FileSeedCacheStatus {
    std::string status;                       // "5 successful (2 already in db), 1 failed"
    std::string simple_status;                // "6/10 - 1F"
    std::pair<int64_t, int64_t> value_range;  // processed and total
    bool operator==(const FileSeedCacheStatus&) const = default;
};

// The ordered queue of file seeds that every importer owns. Thread-safe. Every change is announced on
// topic::file_seed_cache_file_seeds_updated.
//
// The status, the counts and the next unknown seed are cheap whatever the length, so windows may poll them.
class FileSeedCache : public Serialisable<FileSeedCache, SERIALISABLE_TYPE_FILE_SEED_CACHE, 8>, public FoundFileTimes {
public:
    static constexpr size_t COMPACT_NUMBER = 250;  // the newest seeds that are never compacted away

    FileSeedCache();

    // ---- changing

    // These normalise the seeds, and skip those that are there in any spelling and those whose URL is invalid. They
    // return the number added. What is there gets the fixed tags of the seed that was skipped.
    int64_t AddFileSeeds(const FileSeeds& seeds);
    int64_t InsertFileSeeds(size_t index, const FileSeeds& seeds);
    int64_t InsertFileSeedsAfter(const FileSeed& seed, const FileSeeds& seeds);  // at the end if the seed is gone

    void RemoveFileSeeds(const FileSeeds& seeds) { seeds_.Remove(seeds); }
    void RemoveFileSeedsByStatus(const std::vector<ImportStatus>& statuses) { seeds_.RemoveByStatus(statuses); }
    void RemoveAllButUnknownFileSeeds() { seeds_.RemoveAllButUnknown(); }
    void AdvanceFileSeed(const FileSeedPtr& seed) { seeds_.Move(seed, -1); }
    void DelayFileSeed(const FileSeedPtr& seed) { seeds_.Move(seed, 1); }
    void PutOffFileSeed(const FileSeed& seed, std::string note) { seeds_.PutOff(seed, std::move(note)); }
    void RetryFailures() { seeds_.Retry(STATUS_ERROR); }
    void RetryIgnored() { seeds_.Retry(STATUS_VETOED); }

    // Compaction drops the finished seeds whose source timestamp is not after the cutoff, but not the needed ones and
    // those shortly before them.
    bool CanCompact(int64_t cutoff) const { return seeds_.CanCompact(cutoff); }
    void Compact(int64_t cutoff, const std::unordered_set<FileSeedPtr>& needed = {}) { seeds_.Compact(cutoff, needed); }

    // Call this after changing seeds.
    void NotifyFileSeedsUpdated(const FileSeeds& seeds) { seeds_.Refresh(seeds); }

    // ---- reading

    const Bytes& GetFileSeedCacheKey() const { return seeds_.GetKey(); }  // not stored
    size_t size() const { return seeds_.size(); }
    FileSeeds GetFileSeeds(std::optional<ImportStatus> status = std::nullopt) const { return seeds_.GetSeeds(status); }
    int64_t GetFileSeedCount(std::optional<ImportStatus> status = std::nullopt) const { return seeds_.Count(status); }
    size_t GetFileSeedIndex(const FileSeed& seed) const;  // throws DataMissing
    bool HasFileSeed(const FileSeed& seed) const { return FindFileSeed(seed) != nullptr; }
    // These return null when there is none.
    FileSeedPtr FindFileSeed(const FileSeed& seed) const;  // in any spelling of its URL
    FileSeedPtr GetNextFileSeed(ImportStatus status) const { return seeds_.FindFirst(status); }
    FileSeeds GetFileSeedsFrom(const FileSeed& seed, size_t count) const { return seeds_.GetFrom(seed, count); }
    FileSeedPtr FindEqualFileSeed(const FileSeed& seed) const { return seeds_.FindEqual(seed); }

    std::vector<Hash> GetHashes() const;
    std::vector<Hash> GetPresentedHashes(const FileImportOptions& options) const;  // reads the database

    std::optional<int64_t> GetEarliestSourceTime() const override;
    int64_t GetLatestSourceTime() const override;
    int64_t GetLatestAddedTime() const;  // without those from when the system's clock was ahead
    int64_t GetNumNewFilesSince(int64_t since) const override;

    FileSeedCacheStatus GetStatus() const;
    int64_t GetStatusGenerationTime() const { return seeds_.GetChangeTime(); }
    StatusesToCounts GetStatusesToCounts() const { return seeds_.GetCounts(); }
    std::pair<int64_t, int64_t> GetValueRange() const { return seeds_.GetValueRange(); }
    bool WorkToDo() const { return GetNextFileSeed(STATUS_UNKNOWN) != nullptr; }
    JsonMap GetAPIInfoDict(bool simple) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    SharedSeedQueue<FileSeed> seeds_;
    Mutex insert_lock_;  // one insertion at a time, so that readers need not wait for it
};
using FileSeedCachePtr = std::shared_ptr<FileSeedCache>;

FileSeedCacheStatus GenerateStatusesToCountsStatus(StatusesToCounts counts);
FileSeedCacheStatus GenerateFileSeedCacheStatus(const FileSeedCache& cache);
FileSeedCacheStatus GenerateFileSeedCachesStatus(const std::vector<FileSeedCachePtr>& caches);

}  // namespace tarvel::client
