#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <unordered_map>

#include <fmt/format.h>

#include "foundation/base/Bytes.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

// A least-recently-used cache by file hash, bounded by the memory of its values and by their idle time. Thread-safe.
// Its owner calls MaintainCache on each topic::memory_maintenance_pulse.
//
// Data has GetEstimatedMemoryFootprint(), which is called under the cache's lock. A footprint may change; the cache
// reads it again whenever the value is used, and in MaintainCache.
template <class Data>
class DataCache {
public:
    using DataPtr = std::shared_ptr<Data>;

    explicit DataCache(int64_t cache_size, int64_t timeout = 1200) : cache_size_(cache_size), timeout_(timeout) {}

    // Returns the cached value: a key that is present keeps its value. Old entries are evicted first, so the newest
    // entry stays however large it is.
    DataPtr AddData(const Hash& key, DataPtr data) {
        Lock lock(lock_);
        if (auto found = index_.find(key); found != index_.end()) return found->second->data;
        while (total_ > cache_size_ && !entries_.empty()) Erase(entries_.begin());
        auto entry = entries_.insert(entries_.end(), {key, std::move(data), GetNow()});
        index_.emplace(key, entry);
        Measure(*entry);
        return entry->data;
    }

    // Both make the entry the newest. For a missing key the first returns null and the second throws DataMissing.
    DataPtr GetIfHasData(const Hash& key) {
        Lock lock(lock_);
        auto found = index_.find(key);
        if (found == index_.end()) return nullptr;
        entries_.splice(entries_.end(), entries_, found->second);
        found->second->last_access = GetNow();
        Measure(*found->second);
        return found->second->data;
    }
    DataPtr GetData(const Hash& key) {
        if (DataPtr data = GetIfHasData(key)) return data;
        throw DataMissing(fmt::format("Cache error! Looking for {}, but it was missing.", key.ToHex()));
    }

    bool HasData(const Hash& key) const {
        Lock lock(lock_);
        return index_.contains(key);
    }

    void DeleteData(const Hash& key) {
        Lock lock(lock_);
        if (auto found = index_.find(key); found != index_.end()) Erase(found->second);
    }

    void Clear() {
        Lock lock(lock_);
        index_.clear();
        entries_.clear();
        total_ = 0;
    }

    // Evicts the entries that were not used within the timeout.
    void MaintainCache() {
        Lock lock(lock_);
        while (!entries_.empty() && TimeHasPassed(entries_.front().last_access + timeout_)) Erase(entries_.begin());
        for (Entry& entry : entries_) Measure(entry);
    }

    int64_t GetTotalEstimatedMemoryFootprint() const {
        Lock lock(lock_);
        return total_;
    }

private:
    struct Entry {
        Hash key;
        DataPtr data;
        int64_t last_access;
        int64_t footprint = 0;
    };
    using Position = typename std::list<Entry>::iterator;

    void Measure(Entry& entry) REQUIRES(lock_) {
        const auto footprint = static_cast<int64_t>(entry.data->GetEstimatedMemoryFootprint());
        total_ += footprint - entry.footprint;
        entry.footprint = footprint;
    }
    void Erase(Position entry) REQUIRES(lock_) {
        total_ -= entry->footprint;
        index_.erase(entry->key);
        entries_.erase(entry);
    }

    const int64_t cache_size_;  // bytes
    const int64_t timeout_;     // seconds

    mutable Mutex lock_;
    std::list<Entry> entries_ GUARDED_BY(lock_);  // the oldest first
    std::unordered_map<Hash, Position> index_ GUARDED_BY(lock_);
    int64_t total_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client
