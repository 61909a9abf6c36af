#pragma once

#include <string>

#include "client/core/display/Ratings.h"
#include "client/core/services/Service.h"

namespace tarvel::client {

// Files are rated on it. Its settings never change: the user's edits make a new object.
class ServiceLocalRating : public Service {
public:
    ServiceLocalRating(ServiceKey service_key, ServiceType service_type, std::string name,
                       const SerialisableDictionary& dictionary);

    RatingShape GetShape() const { return shape_; }
    // A state without colours of its own gets those of an unrated file.
    PenAndBrush GetColour(RatingState rating_state) const;

protected:
    SerialisableDictionary CollectSettings() const override REQUIRES(lock_);

private:
    const RatingShape shape_;
    const RatingColours colours_;
};

class ServiceLocalRatingLike : public ServiceLocalRating {
public:
    using ServiceLocalRating::ServiceLocalRating;
};

class ServiceLocalRatingNumerical : public ServiceLocalRating {
public:
    ServiceLocalRatingNumerical(ServiceKey service_key, ServiceType service_type, std::string name,
                                const SerialisableDictionary& dictionary);

    int GetNumStars() const { return num_stars_; }
    bool AllowZero() const { return allow_zero_; }

protected:
    SerialisableDictionary CollectSettings() const override REQUIRES(lock_);

private:
    const int num_stars_;
    const bool allow_zero_;
};

}  // namespace tarvel::client
