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

GallerySeedLog::GallerySeedLog()
    : seeds_(topic::gallery_seed_log_gallery_seeds_updated, COMPACT_NUMBER, &GallerySeed::GetCreated) {}

int64_t GallerySeedLog::AddGallerySeeds(const GallerySeeds& seeds) {
    return std::ssize(seeds_.Insert(SIZE_MAX, seeds));
}

GallerySeedPtr GallerySeedLog::GetFailedLastSeed() const {
    const GallerySeeds seeds = GetGallerySeeds();
    return !seeds.empty() && seeds.back()->GetStatus() == STATUS_ERROR ? seeds.back() : nullptr;
}

void GallerySeedLog::RestartFailedSearch() {
    if (GallerySeedPtr last = GetFailedLastSeed()) AddGallerySeeds({last->GenerateRestartedDuplicate(true)});
}

size_t GallerySeedLog::GetGallerySeedIndex(const GallerySeed& seed) const {
    if (auto index = seeds_.FindIndex(seed)) return *index;
    throw DataMissing("That page is not in the gallery log!");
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
    seeds_.Load(info);
}

}  // namespace tarvel::client
