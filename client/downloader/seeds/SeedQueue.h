#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/downloader/parsing/StoredByValue.h"
#include "client/downloader/seeds/StoredFields.h"

namespace tarvel::client {

using StatusesToCounts = std::map<ImportStatus, int64_t>;  // without counts of 0

// The ordered list in a SharedSeedQueue, whose lock guards it. The time for finding a seed, the next unknown seed and
// the counts does not depend on the length of the list.
//
// Seeds change their status without the queue. It learns of that through Refresh, and whenever the search for the next
// unknown seed passes them.
//
// Invariants:
// - No two seeds have the same identity, and order_[i]->position is i.
// - counts_ counts the statuses that the entries record.
// - No entry before first_unknown_ records STATUS_UNKNOWN.
template <class Seed>
class SeedQueue {
public:
    using SeedPtr = std::shared_ptr<Seed>;
    using Seeds = std::vector<SeedPtr>;

    size_t size() const { return order_.size(); }
    const SeedPtr& operator[](size_t index) const { return order_[index]->seed; }
    const StatusesToCounts& GetCounts() const { return counts_; }

    std::optional<size_t> FindIndex(const std::string& identity) const {
        auto found = entries_.find(identity);
        return found == entries_.end() ? std::nullopt : std::optional(found->second.position);
    }

    Seeds GetSeeds(std::optional<ImportStatus> status = std::nullopt) const {
        Seeds seeds;
        for (const Entry* entry : order_) {
            if (!status || entry->seed->GetStatus() == *status) seeds.push_back(entry->seed);
        }
        return seeds;
    }

    int64_t Count(std::optional<ImportStatus> status) const {
        if (!status) return static_cast<int64_t>(size());
        auto found = counts_.find(*status);
        return found == counts_.end() ? 0 : found->second;
    }

    // Returns null when no seed has the status.
    SeedPtr FindFirst(ImportStatus status) {
        if (status != STATUS_UNKNOWN) {
            auto found = std::ranges::find(order_, status, [](const Entry* entry) { return entry->seed->GetStatus(); });
            return found == order_.end() ? nullptr : (*found)->seed;
        }
        for (; first_unknown_ < size(); ++first_unknown_) {
            Entry& entry = *order_[first_unknown_];
            Record(entry);
            if (entry.status == STATUS_UNKNOWN) return entry.seed;
        }
        return nullptr;
    }

    // Inserts those that are not there yet, in their order, and returns them.
    Seeds Insert(size_t index, const Seeds& seeds) {
        index = std::min(index, size());
        Seeds inserted;
        std::vector<Entry*> new_entries;
        for (const SeedPtr& seed : seeds) {
            auto [found, is_new] = entries_.try_emplace(seed->GetIdentity(), Entry{seed, seed->GetStatus()});
            if (!is_new) continue;
            ++counts_[found->second.status];
            new_entries.push_back(&found->second);
            inserted.push_back(seed);
        }
        order_.insert(order_.begin() + static_cast<std::ptrdiff_t>(index), new_entries.begin(), new_entries.end());
        Renumber(index);
        return inserted;
    }

    // Removes the seeds for which test(seed, index) is true, and returns them.
    template <class Test>
    Seeds RemoveIf(const Test& test) {
        Seeds removed;
        std::erase_if(order_, [&](const Entry* entry) {
            if (!test(*entry->seed, entry->position)) return false;
            removed.push_back(entry->seed);
            Uncount(entry->status);
            return true;
        });
        for (const SeedPtr& seed : removed) entries_.erase(seed->GetIdentity());
        if (!removed.empty()) Renumber(0);
        return removed;
    }

    Seeds Remove(const Seeds& seeds) {
        std::vector<bool> doomed(size());
        for (const SeedPtr& seed : seeds) {
            if (auto index = FindIndex(seed->GetIdentity())) doomed[*index] = true;
        }
        return RemoveIf([&](const Seed&, size_t index) -> bool { return doomed[index]; });
    }

    // Swaps the seed with the one before it (-1) or after it (1), if there is one.
    void Move(const Seed& seed, int step) {
        auto index = FindIndex(seed.GetIdentity());
        if (!index) return;
        size_t other = *index + static_cast<size_t>(step);  // wraps around before the first
        if (other >= size()) return;
        std::swap(order_[*index], order_[other]);
        Renumber(std::min(*index, other));
    }

    void MoveToEnd(const Seed& seed) {
        const auto index = FindIndex(seed.GetIdentity());
        if (!index) return;
        const auto moved = order_.begin() + static_cast<std::ptrdiff_t>(*index);
        std::rotate(moved, moved + 1, order_.end());
        Renumber(*index);
    }

    void Refresh(const Seeds& seeds) {
        for (const SeedPtr& seed : seeds) {
            auto found = entries_.find(seed->GetIdentity());
            if (found != entries_.end()) Record(found->second);
        }
    }

    // The stored form: the tuple of a serialisable list.
    static JsonValue ToTuple(const Seeds& seeds) { return ToStoredFields(SERIALISABLE_TYPE_LIST, 1, ToJson(seeds)); }
    static Seeds FromTuple(const JsonValue& tuple) { return FromSerialisableListTuple<SeedPtr>(tuple); }

private:
    struct Entry {
        SeedPtr seed;
        ImportStatus status;
        size_t position = 0;
    };

    void Record(Entry& entry) {
        ImportStatus status = entry.seed->GetStatus();
        if (status == entry.status) return;
        Uncount(std::exchange(entry.status, status));
        ++counts_[status];
        if (status == STATUS_UNKNOWN) first_unknown_ = std::min(first_unknown_, entry.position);
    }

    void Uncount(ImportStatus status) {
        if (--counts_[status] == 0) counts_.erase(status);
    }

    void Renumber(size_t first) {
        for (size_t i = first; i < size(); ++i) order_[i]->position = i;
        first_unknown_ = std::min(first_unknown_, first);
    }

    std::unordered_map<std::string, Entry> entries_;  // by identity
    std::vector<Entry*> order_;
    StatusesToCounts counts_;
    size_t first_unknown_ = 0;
};

}  // namespace tarvel::client
