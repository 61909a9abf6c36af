#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "client/core/import_options/CheckerOptions.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/downloader/seeds/SeedQueue.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Keys.h"

namespace tarvel::client {

struct FileImportOptions;

struct FileSeedCacheStatus {
    std::string status;                       // "5 successful (2 already in db), 1 failed"
    std::string simple_status;                // "6/10 - 1F"
    std::pair<int64_t, int64_t> value_range;  // processed and total
    bool operator==(const FileSeedCacheStatus&) const = default;
};

// The ordered queue of file seeds that every importer owns. Thread-safe; its lock is never held while it waits or
// publishes. Every change is announced on topic::file_seed_cache_file_seeds_updated.
//
// The status, the counts and the next unknown seed are cheap whatever the length, so windows may poll them.
class FileSeedCache : public Serialisable<FileSeedCache, SERIALISABLE_TYPE_FILE_SEED_CACHE, 8>, public FoundFileTimes {
public:
    static constexpr size_t COMPACT_NUMBER = 250;  // the newest seeds that are never compacted away

    // ---- changing

    // These normalise the seeds, and skip those that are there in any spelling and those whose URL is invalid. They
    // return the number added.
    int64_t AddFileSeeds(const FileSeeds& seeds);
    int64_t InsertFileSeeds(size_t index, const FileSeeds& seeds);
    int64_t InsertFileSeedsAfter(const FileSeed& seed, const FileSeeds& seeds);  // at the end if the seed is gone

    void RemoveFileSeeds(const FileSeeds& seeds);
    void RemoveFileSeedsByStatus(const std::vector<ImportStatus>& statuses);
    void RemoveAllButUnknownFileSeeds();
    void AdvanceFileSeed(const FileSeedPtr& seed);
    void DelayFileSeed(const FileSeedPtr& seed);
    void RetryFailures() { Retry(STATUS_ERROR); }
    void RetryIgnored() { Retry(STATUS_VETOED); }

    // Compaction drops the finished seeds whose source timestamp is not after the cutoff.
    bool CanCompact(int64_t cutoff) const;
    void Compact(int64_t cutoff);

    // Call this after changing seeds.
    void NotifyFileSeedsUpdated(const FileSeeds& seeds);

    // ---- reading

    const Bytes& GetFileSeedCacheKey() const { return key_; }  // not stored
    size_t size() const;
    FileSeedPtr GetNextFileSeed(ImportStatus status) const;  // null when there is none
    FileSeeds GetFileSeeds(std::optional<ImportStatus> status = std::nullopt) const;
    int64_t GetFileSeedCount(std::optional<ImportStatus> status = std::nullopt) const;
    size_t GetFileSeedIndex(const FileSeed& seed) const;        // throws DataMissing
    FileSeedPtr FindEqualFileSeed(const FileSeed& seed) const;  // null when there is none
    bool HasFileSeed(const FileSeed& seed) const;               // in any spelling of its URL

    std::vector<Hash> GetHashes() const;
    std::vector<Hash> GetPresentedHashes(const FileImportOptions& options) const;  // reads the database

    std::optional<int64_t> GetEarliestSourceTime() const override;
    int64_t GetLatestSourceTime() const override;
    int64_t GetLatestAddedTime() const;
    int64_t GetNumNewFilesSince(int64_t since) const override;

    FileSeedCacheStatus GetStatus() const;
    int64_t GetStatusGenerationTime() const;  // when the queue last changed
    StatusesToCounts GetStatusesToCounts() const;
    std::pair<int64_t, int64_t> GetValueRange() const;
    bool WorkToDo() const { return GetNextFileSeed(STATUS_UNKNOWN) != nullptr; }
    JsonMap GetAPIInfoDict(bool simple) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    bool HasAnyOf(const std::vector<std::string>& identities) const REQUIRES(lock_);
    void Retry(ImportStatus status);
    template <class Change>
    void ChangeAndNotify(const Change& change);

    const Bytes key_ = GenerateKey();
    Mutex insert_lock_ ACQUIRED_BEFORE(lock_);  // one insertion at a time, so that readers need not wait for it
    mutable Mutex lock_;
    mutable SeedQueue<FileSeed> seeds_ GUARDED_BY(lock_);  // looking for the next seed updates its counts
    int64_t change_time_ GUARDED_BY(lock_) = 0;
};
using FileSeedCachePtr = std::shared_ptr<FileSeedCache>;

FileSeedCacheStatus GenerateStatusesToCountsStatus(StatusesToCounts counts);
FileSeedCacheStatus GenerateFileSeedCacheStatus(const FileSeedCache& cache);
FileSeedCacheStatus GenerateFileSeedCachesStatus(const std::vector<FileSeedCachePtr>& caches);

}  // namespace tarvel::client
