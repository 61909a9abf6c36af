#include "client/downloader/seeds/SharedSeedQueue.h"

#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/GallerySeed.h"
#include "foundation/base/Clock.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

template <class Seed>
SharedSeedQueue<Seed>::SharedSeedQueue(const Topic<Bytes, Seeds>& topic, size_t num_kept, GetTime get_time)
    : topic_(topic), num_kept_(num_kept), get_time_(get_time) {}

template <class Seed>
template <class Change>
auto SharedSeedQueue<Seed>::ChangeAndNotify(const Change& change) -> Seeds {
    Seeds changed;
    {
        Lock lock(lock_);
        changed = change(seeds_);
        if (changed.empty()) return {};
        change_time_ = GetNow();
    }
    GetImportContext().publisher.pub(topic_, key_, changed);
    return changed;
}

template <class Seed>
auto SharedSeedQueue<Seed>::Insert(size_t index, const Seeds& seeds) -> Seeds {
    return ChangeAndNotify([&](auto& queue) { return queue.Insert(index, seeds); });
}

template <class Seed>
void SharedSeedQueue<Seed>::Remove(const Seeds& seeds) {
    if (!seeds.empty()) ChangeAndNotify([&](auto& queue) { return queue.Remove(seeds); });
}

template <class Seed>
void SharedSeedQueue<Seed>::RemoveByStatus(const std::vector<ImportStatus>& statuses) {
    ChangeAndNotify([&](auto& queue) {
        return queue.RemoveIf(
            [&](const Seed& seed, size_t) { return std::ranges::count(statuses, seed.GetStatus()) > 0; });
    });
}

template <class Seed>
void SharedSeedQueue<Seed>::RemoveAllButUnknown() {
    ChangeAndNotify([](auto& queue) {
        return queue.RemoveIf([](const Seed& seed, size_t) { return seed.GetStatus() != STATUS_UNKNOWN; });
    });
}

template <class Seed>
void SharedSeedQueue<Seed>::Move(const SeedPtr& seed, int step) {
    ChangeAndNotify([&](auto& queue) {
        queue.Move(*seed, step);
        return Seeds{seed};
    });
}

template <class Seed>
void SharedSeedQueue<Seed>::PutOff(const Seed& seed, std::string note) {
    const SeedPtr queued = FindEqual(seed);
    if (!queued) return;
    queued->SetStatus(STATUS_UNKNOWN, std::move(note));
    ChangeAndNotify([&](auto& queue) {
        queue.MoveToEnd(*queued);
        queue.Refresh({queued});
        return Seeds{queued};
    });
}

template <class Seed>
void SharedSeedQueue<Seed>::Retry(ImportStatus status) {
    const Seeds seeds = GetSeeds(status);
    for (const SeedPtr& seed : seeds) seed->SetStatus(STATUS_UNKNOWN);
    Refresh(seeds);
}

template <class Seed>
void SharedSeedQueue<Seed>::Refresh(const Seeds& seeds) {
    ChangeAndNotify([&](auto& queue) {
        queue.Refresh(seeds);
        return seeds;
    });
}

template <class Seed>
void SharedSeedQueue<Seed>::Load(const JsonValue& tuple) {
    const Seeds seeds = SeedQueue<Seed>::FromTuple(tuple);
    Lock lock(lock_);
    seeds_ = {};
    seeds_.Insert(0, seeds);
}

template <class Seed>
bool SharedSeedQueue<Seed>::CanCompact(int64_t cutoff) const {
    Lock lock(lock_);
    for (size_t i = 0; i + num_kept_ < seeds_.size(); ++i) {
        const Seed& seed = *seeds_[i];
        if (seed.GetStatus() != STATUS_UNKNOWN && (seed.*get_time_)() < cutoff) return true;
    }
    return false;
}

template <class Seed>
void SharedSeedQueue<Seed>::Compact(int64_t cutoff, const std::unordered_set<SeedPtr>& needed) {
    ChangeAndNotify([&](auto& queue) {
        std::vector<bool> is_kept(queue.size());
        size_t num_left = num_kept_;
        for (size_t index = queue.size(); index-- > 0;) {
            if (needed.contains(queue[index])) num_left = num_kept_;
            if (num_left == 0) continue;
            is_kept[index] = true;
            --num_left;
        }
        return queue.RemoveIf([&](const Seed& seed, size_t index) {
            return !is_kept[index] && seed.GetStatus() != STATUS_UNKNOWN && (seed.*get_time_)() <= cutoff;
        });
    });
}

template <class Seed>
size_t SharedSeedQueue<Seed>::size() const {
    Lock lock(lock_);
    return seeds_.size();
}

template <class Seed>
auto SharedSeedQueue<Seed>::FindFirst(ImportStatus status) const -> SeedPtr {
    Lock lock(lock_);
    return seeds_.FindFirst(status);
}

template <class Seed>
auto SharedSeedQueue<Seed>::FindEqual(const Seed& seed) const -> SeedPtr {
    Lock lock(lock_);
    auto index = seeds_.FindIndex(seed.GetIdentity());
    return index ? seeds_[*index] : nullptr;
}

template <class Seed>
std::optional<size_t> SharedSeedQueue<Seed>::FindIndex(const Seed& seed) const {
    Lock lock(lock_);
    return seeds_.FindIndex(seed.GetIdentity());
}

template <class Seed>
auto SharedSeedQueue<Seed>::FindAnyOf(const std::vector<std::string>& identities) const -> SeedPtr {
    Lock lock(lock_);
    for (const std::string& identity : identities) {
        if (auto index = seeds_.FindIndex(identity)) return seeds_[*index];
    }
    return nullptr;
}

template <class Seed>
auto SharedSeedQueue<Seed>::GetSeeds(std::optional<ImportStatus> status) const -> Seeds {
    Lock lock(lock_);
    return seeds_.GetSeeds(status);
}

template <class Seed>
auto SharedSeedQueue<Seed>::GetFrom(const Seed& seed, size_t count) const -> Seeds {
    Lock lock(lock_);
    Seeds seeds;
    for (auto i = seeds_.FindIndex(seed.GetIdentity()); i && *i < seeds_.size() && seeds.size() < count; ++*i) {
        seeds.push_back(seeds_[*i]);
    }
    return seeds;
}

template <class Seed>
int64_t SharedSeedQueue<Seed>::Count(std::optional<ImportStatus> status) const {
    Lock lock(lock_);
    return seeds_.Count(status);
}

template <class Seed>
StatusesToCounts SharedSeedQueue<Seed>::GetCounts() const {
    Lock lock(lock_);
    return seeds_.GetCounts();
}

template <class Seed>
std::pair<int64_t, int64_t> SharedSeedQueue<Seed>::GetValueRange() const {
    Lock lock(lock_);
    const auto total = static_cast<int64_t>(seeds_.size());
    return {total - seeds_.Count(STATUS_UNKNOWN), total};
}

template <class Seed>
int64_t SharedSeedQueue<Seed>::GetChangeTime() const {
    Lock lock(lock_);
    return change_time_;
}

template class SharedSeedQueue<FileSeed>;
template class SharedSeedQueue<GallerySeed>;

}  // namespace tarvel::client
