#include "client/media/results/MediaResult.h"

namespace tarvel::client {

MediaResult::MediaResult(FileInfoManager file_info, TagsManager::Ptr tags, LocationsManager::Ptr locations,
                         RatingsManager::Ptr ratings, FileViewingStats::Ptr viewing_stats)
    : file_info_(std::move(file_info)),
      tags_(std::move(tags)),
      locations_(std::move(locations)),
      ratings_(std::move(ratings)),
      viewing_stats_(std::move(viewing_stats)) {}

bool MediaResult::IsStaticImage() const {
    return Contains(IMAGES, GetMime()) && GetDuration().value_or(0) == 0;
}

void MediaResult::ProcessContentUpdate(const ServiceKey& service_key, const ContentUpdate& update) {
    switch (update.GetDataType()) {
        case CONTENT_TYPE_MAPPINGS:
            tags_.Update(
                [&](const auto& tags) { return TagsManager::ProcessContentUpdate(tags, service_key, update); });
            break;
        case CONTENT_TYPE_FILES:
        case CONTENT_TYPE_URLS:
            locations_.Update([&](const auto& locations) {
                return LocationsManager::ProcessContentUpdate(locations, service_key, update);
            });
            break;
        case CONTENT_TYPE_FILE_VIEWING_STATS:
            viewing_stats_.Update(
                [&](const auto& stats) { return FileViewingStats::ProcessContentUpdate(stats, update); });
            break;
        case CONTENT_TYPE_RATINGS:
            ratings_.Update([&](const auto& ratings) {
                return RatingsManager::ProcessContentUpdate(ratings, service_key, update);
            });
            break;
        default:
            break;
    }
}

void MediaResult::DeletePending(const ServiceKey& service_key) {
    tags_.Update([&](const auto& tags) { return TagsManager::DeletePending(tags, service_key); });
    locations_.Update([&](const auto& locations) { return LocationsManager::DeletePending(locations, service_key); });
}

void MediaResult::ResetService(const ServiceKey& service_key) {
    tags_.Update([&](const auto& tags) { return TagsManager::ResetService(tags, service_key); });
    locations_.Update([&](const auto& locations) { return LocationsManager::ResetService(locations, service_key); });
}

std::shared_ptr<MediaResult> MediaResult::Duplicate() const {
    // The parts never change, so that both may hold them.
    return std::make_shared<MediaResult>(file_info_, GetTagsManager(), GetLocationsManager(), GetRatingsManager(),
                                         GetFileViewingStats());
}

void ApplyUnwrittenUpdates(const std::vector<MediaResultPtr>& files, const ServiceKeysToContentUpdates& updates) {
    for (const auto& [service_key, of_service] : updates) {
        for (const ContentUpdate& update : of_service) {
            const Hashes hashes = update.GetHashes();
            for (const MediaResultPtr& file : files) {
                if (hashes.contains(file->GetHash())) file->ProcessContentUpdate(service_key, update);
            }
        }
    }
}

}  // namespace tarvel::client
