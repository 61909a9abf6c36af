#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

// The ratings of one file: 0 or 1 on like/dislike services, 0.0 to 1.0 on numerical ones; no entry where it has none.
// Never changes once it is shared.
struct RatingsManager {
    std::map<ServiceKey, double> ratings;

    std::optional<double> GetRating(const ServiceKey& service_key) const;
    // To group files by: two files with equal slices have the same ratings on all of these services.
    std::set<std::pair<ServiceKey, double>> GetRatingSlice(const std::vector<ServiceKey>& service_keys) const;

    using Ptr = std::shared_ptr<const RatingsManager>;
    static Ptr ProcessContentUpdate(const Ptr& ratings, const ServiceKey& service_key, const ContentUpdate& update);
};

}  // namespace tarvel::client
