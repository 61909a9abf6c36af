#include "client/media/results/RatingsManager.h"

namespace tarvel::client {

std::optional<double> RatingsManager::GetRating(const ServiceKey& service_key) const {
    auto found = ratings.find(service_key);
    return found == ratings.end() ? std::nullopt : std::optional(found->second);
}

std::set<std::pair<ServiceKey, double>> RatingsManager::GetRatingSlice(
    const std::vector<ServiceKey>& service_keys) const {
    std::set<std::pair<ServiceKey, double>> slice;
    for (const ServiceKey& service_key : service_keys) {
        if (auto rating = GetRating(service_key)) slice.emplace(service_key, *rating);
    }
    return slice;
}

RatingsManager::Ptr RatingsManager::ProcessContentUpdate(const Ptr& ratings, const ServiceKey& service_key,
                                                         const ContentUpdate& update) {
    const auto* row = std::get_if<RatingRow>(&update.GetRow());
    if (!row || update.GetAction() != CONTENT_UPDATE_ADD || ratings->GetRating(service_key) == row->rating) {
        return ratings;
    }
    auto changed = std::make_shared<RatingsManager>(*ratings);
    if (row->rating) {
        changed->ratings[service_key] = *row->rating;
    } else {
        changed->ratings.erase(service_key);
    }
    return changed;
}

}  // namespace tarvel::client
