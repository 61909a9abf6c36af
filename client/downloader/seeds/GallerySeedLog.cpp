#include "client/downloader/seeds/GallerySeedLog.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/seeds/GallerySeed.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

GallerySeedLogStatus GenerateGallerySeedLogStatus(StatusesToCounts counts) {
    constexpr std::pair<ImportStatus, const char*> WORDS[] = {{STATUS_SUCCESSFUL_AND_NEW, "successful"},
                                                              {STATUS_VETOED, "ignored"},
                                                              {STATUS_ERROR, "failed"},
                                                              {STATUS_SKIPPED, "skipped"},
                                                              {STATUS_UNKNOWN, "pending"}};
    std::vector<std::string> parts;
    for (const auto& [status, word] : WORDS) {
        if (counts[status] > 0) parts.push_back(fmt::format("{} {}", ToHumanInt(counts[status]), word));
    }
    int64_t total = 0;
    for (const auto& [status, count] : counts) total += count;
    return {JoinTexts(parts, ", "), {total - counts[STATUS_UNKNOWN], total}};
}

// Calls `change` with the queue under the lock, announces the seeds that it returns, and returns their number.
template <class Change>
int64_t GallerySeedLog::ChangeAndNotify(const Change& change) {
    GallerySeeds changed;
    {
        Lock lock(lock_);
        changed = change(seeds_);
        if (changed.empty()) return 0;
        change_time_ = GetNow();
    }
    GetImportContext().publisher.pub(topic::gallery_seed_log_gallery_seeds_updated, key_, changed);
    return static_cast<int64_t>(changed.size());
}

int64_t GallerySeedLog::AddGallerySeeds(const GallerySeeds& seeds) {
    return ChangeAndNotify([&](auto& queue) { return queue.Insert(queue.size(), seeds); });
}

void GallerySeedLog::RemoveGallerySeeds(const GallerySeeds& seeds) {
    ChangeAndNotify([&](auto& queue) { return queue.Remove(seeds); });
}

void GallerySeedLog::RemoveGallerySeedsByStatus(const std::vector<ImportStatus>& statuses) {
    ChangeAndNotify([&](auto& queue) {
        return queue.RemoveIf(
            [&](const GallerySeed& seed, size_t) { return std::ranges::count(statuses, seed.GetStatus()) > 0; });
    });
}

void GallerySeedLog::RemoveAllButUnknownGallerySeeds() {
    ChangeAndNotify([](auto& queue) {
        return queue.RemoveIf([](const GallerySeed& seed, size_t) { return seed.GetStatus() != STATUS_UNKNOWN; });
    });
}

void GallerySeedLog::AdvanceGallerySeed(const GallerySeedPtr& seed) {
    ChangeAndNotify([&](auto& queue) {
        queue.Move(*seed, -1);
        return GallerySeeds{seed};
    });
}

void GallerySeedLog::DelayGallerySeed(const GallerySeedPtr& seed) {
    ChangeAndNotify([&](auto& queue) {
        queue.Move(*seed, 1);
        return GallerySeeds{seed};
    });
}

void GallerySeedLog::RetryFailures() {
    GallerySeeds seeds = GetGallerySeeds(STATUS_ERROR);
    for (const GallerySeedPtr& seed : seeds) seed->SetStatus(STATUS_UNKNOWN);
    NotifyGallerySeedsUpdated(seeds);
}

GallerySeedPtr GallerySeedLog::GetFailedLastSeed() const {
    Lock lock(lock_);
    if (seeds_.size() == 0) return nullptr;
    const GallerySeedPtr& last = seeds_[seeds_.size() - 1];
    return last->GetStatus() == STATUS_ERROR ? last : nullptr;
}

void GallerySeedLog::RestartFailedSearch() {
    if (GallerySeedPtr last = GetFailedLastSeed()) AddGallerySeeds({last->GenerateRestartedDuplicate(true)});
}

bool GallerySeedLog::CanCompact(int64_t cutoff) const {
    Lock lock(lock_);
    for (size_t i = 0; i + COMPACT_NUMBER < seeds_.size(); ++i) {
        if (seeds_[i]->GetStatus() != STATUS_UNKNOWN && seeds_[i]->GetCreated() < cutoff) return true;
    }
    return false;
}

void GallerySeedLog::Compact(int64_t cutoff) {
    ChangeAndNotify([&](auto& queue) {
        return queue.RemoveIf([&, size = queue.size()](const GallerySeed& seed, size_t index) {
            return index + COMPACT_NUMBER < size && seed.GetStatus() != STATUS_UNKNOWN && seed.GetCreated() <= cutoff;
        });
    });
}

void GallerySeedLog::NotifyGallerySeedsUpdated(const GallerySeeds& seeds) {
    ChangeAndNotify([&](auto& queue) {
        queue.Refresh(seeds);
        return seeds;
    });
}

size_t GallerySeedLog::size() const {
    Lock lock(lock_);
    return seeds_.size();
}

GallerySeedPtr GallerySeedLog::GetNextGallerySeed(ImportStatus status) const {
    Lock lock(lock_);
    return seeds_.FindFirst(status);
}

GallerySeeds GallerySeedLog::GetGallerySeeds(std::optional<ImportStatus> status) const {
    Lock lock(lock_);
    return seeds_.GetSeeds(status);
}

int64_t GallerySeedLog::GetGallerySeedCount(std::optional<ImportStatus> status) const {
    Lock lock(lock_);
    return seeds_.Count(status);
}

size_t GallerySeedLog::GetGallerySeedIndex(const GallerySeed& seed) const {
    Lock lock(lock_);
    if (auto index = seeds_.FindIndex(seed.GetIdentity())) return *index;
    throw DataMissing("That page is not in the gallery log!");
}

GallerySeedPtr GallerySeedLog::FindEqualGallerySeed(const GallerySeed& seed) const {
    Lock lock(lock_);
    auto index = seeds_.FindIndex(seed.GetIdentity());
    return index ? seeds_[*index] : nullptr;
}

bool GallerySeedLog::HasGalleryURL(const std::string& url) const {
    try {
        const std::string normalised = GetImportContext().domains().NormaliseURL(url);
        return std::ranges::count(GetGallerySeeds(), normalised, &GallerySeed::GetURL) > 0;
    } catch (const ParseException&) {
        return false;
    }
}

std::set<std::string> GallerySeedLog::GetGalleryURLs() const {
    std::set<std::string> urls;
    for (const GallerySeedPtr& seed : GetGallerySeeds()) urls.insert(seed->GetURL());
    return urls;
}

GallerySeedLogStatus GallerySeedLog::GetStatus() const {
    return GenerateGallerySeedLogStatus(GetStatusesToCounts());
}

int64_t GallerySeedLog::GetStatusGenerationTime() const {
    Lock lock(lock_);
    return change_time_;
}

StatusesToCounts GallerySeedLog::GetStatusesToCounts() const {
    Lock lock(lock_);
    return seeds_.GetCounts();
}

JsonMap GallerySeedLog::GetAPIInfoDict(bool simple) const {
    const GallerySeedLogStatus status = GetStatus();
    JsonMap info;
    info["status"] = ToJson(status.status);
    info["total_processed"] = status.value_range.first;
    info["total_to_process"] = status.value_range.second;
    if (!simple) {
        JsonList& items = info["log_items"].emplace_array();
        for (const GallerySeedPtr& seed : GetGallerySeeds()) items.push_back(seed->GetAPIInfoDict(simple));
    }
    return info;
}

JsonValue GallerySeedLog::GetSerialisableInfo() const {
    return SeedQueue<GallerySeed>::ToTuple(GetGallerySeeds());
}

void GallerySeedLog::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    const GallerySeeds seeds = SeedQueue<GallerySeed>::FromTuple(info);
    Lock lock(lock_);
    seeds_ = {};
    seeds_.Insert(0, seeds);
}

}  // namespace tarvel::client
