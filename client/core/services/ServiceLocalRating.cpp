#include "client/core/services/ServiceLocalRating.h"

namespace tarvel::client {

ServiceLocalRating::ServiceLocalRating(ServiceKey service_key, ServiceType service_type, std::string name,
                                       const SerialisableDictionary& dictionary)
    : Service(std::move(service_key), service_type, std::move(name), dictionary),
      shape_(dictionary.Get<RatingShape>("shape")),
      colours_(dictionary.Get<RatingColours>("colours")) {}

PenAndBrush ServiceLocalRating::GetColour(RatingState rating_state) const {
    auto found = colours_.find(rating_state);
    if (found == colours_.end()) found = colours_.find(RATING_STATE_NULL);
    return found == colours_.end() ? default_like_colours.at(RATING_STATE_NULL) : found->second;
}

SerialisableDictionary ServiceLocalRating::CollectSettings() const {
    SerialisableDictionary dictionary = Service::CollectSettings();
    dictionary.Set("shape", shape_);
    dictionary.Set("colours", colours_);
    return dictionary;
}

ServiceLocalRatingNumerical::ServiceLocalRatingNumerical(ServiceKey service_key, ServiceType service_type,
                                                         std::string name, const SerialisableDictionary& dictionary)
    : ServiceLocalRating(std::move(service_key), service_type, std::move(name), dictionary),
      num_stars_(dictionary.Get<int>("num_stars")),
      allow_zero_(dictionary.Get<bool>("allow_zero")) {}

SerialisableDictionary ServiceLocalRatingNumerical::CollectSettings() const {
    SerialisableDictionary dictionary = ServiceLocalRating::CollectSettings();
    dictionary.Set("num_stars", num_stars_);
    dictionary.Set("allow_zero", allow_zero_);
    return dictionary;
}

}  // namespace tarvel::client
