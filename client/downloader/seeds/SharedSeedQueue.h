#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "client/downloader/seeds/ImportTopics.h"
#include "client/downloader/seeds/SeedQueue.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Keys.h"

namespace tarvel::client {

// What FileSeedCache and GallerySeedLog have in common: a SeedQueue that threads share, and that announces every change
// on its topic. Thread-safe; its lock is never held while it publishes.
template <class Seed>
class SharedSeedQueue {
public:
    using SeedPtr = std::shared_ptr<Seed>;
    using Seeds = std::vector<SeedPtr>;
    using GetTime = int64_t (Seed::*)() const;

    // Compaction never drops the last `num_kept` seeds. It compares the times that `get_time` returns.
    SharedSeedQueue(const Topic<Bytes, Seeds>& topic, size_t num_kept, GetTime get_time);

    // ---- changing

    Seeds Insert(size_t index, const Seeds& seeds);  // those that are not there yet, which it returns
    void Remove(const Seeds& seeds);
    void RemoveByStatus(const std::vector<ImportStatus>& statuses);
    void RemoveAllButUnknown();
    void Move(const SeedPtr& seed, int step);         // one place up (-1) or down (1)
    void PutOff(const Seed& seed, std::string note);  // it becomes unknown, and the last one
    void Retry(ImportStatus status);                  // those seeds become unknown
    void Refresh(const Seeds& seeds);                 // after their status has changed
    void Load(const JsonValue& tuple);                // without an announcement

    // Compaction drops the finished seeds whose time is not after the cutoff. Each needed one is kept as if it were the
    // last one: with those before it.
    bool CanCompact(int64_t cutoff) const;
    void Compact(int64_t cutoff, const std::unordered_set<SeedPtr>& needed = {});

    // ---- reading

    const Bytes& GetKey() const { return key_; }  // names the queue in announcements; not stored
    size_t size() const;
    SeedPtr FindFirst(ImportStatus status) const;  // null when there is none
    SeedPtr FindEqual(const Seed& seed) const;     // null when there is none
    std::optional<size_t> FindIndex(const Seed& seed) const;
    SeedPtr FindAnyOf(const std::vector<std::string>& identities) const;  // null when there is none
    Seeds GetSeeds(std::optional<ImportStatus> status = std::nullopt) const;
    Seeds GetFrom(const Seed& seed, size_t count) const;  // the seed and those after it; none if it is not there
    int64_t Count(std::optional<ImportStatus> status) const;
    StatusesToCounts GetCounts() const;
    std::pair<int64_t, int64_t> GetValueRange() const;  // processed and total
    int64_t GetChangeTime() const;

private:
    // Calls `change` with the seeds under the lock, announces those that it returns, and returns them.
    template <class Change>
    Seeds ChangeAndNotify(const Change& change);

    const Topic<Bytes, Seeds>& topic_;
    const size_t num_kept_;
    const GetTime get_time_;
    const Bytes key_ = GenerateKey();
    mutable Mutex lock_;
    mutable SeedQueue<Seed> seeds_ GUARDED_BY(lock_);  // looking for the next seed updates its counts
    int64_t change_time_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client
