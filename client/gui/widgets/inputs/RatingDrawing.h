#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "client/core/services/ServiceLocalRating.h"
#include "client/media/lists/Media.h"

class wxDC;

// Draws ratings in the shape and colours of their service, 16 pixels high. GUI thread only.

namespace tarvel::client {

class ServicesManager;

// Both return null if the service is gone or is of another kind.
std::shared_ptr<const ServiceLocalRating> FindRatingService(const ServicesManager& services, const ServiceKey& key);
std::shared_ptr<const ServiceLocalRatingNumerical> FindNumericalRatingService(const ServicesManager& services,
                                                                              const ServiceKey& key);

// The colours of each star, from left to right.
std::vector<PenAndBrush> GetStars(const ServiceLocalRatingNumerical& service, RatingState state,
                                  std::optional<double> rating);

void DrawLike(wxDC& dc, int x, int y, const ServiceLocalRating& service, RatingState state);
void DrawNumerical(wxDC& dc, int x, int y, const ServiceLocalRatingNumerical& service, RatingState state,
                   std::optional<double> rating);

// What to draw for a selection of files.
RatingState GetLikeStateFromMedia(const std::vector<MediaPtr>& media, const ServiceKey& service_key);
std::pair<RatingState, std::optional<double>> GetNumericalStateFromMedia(const std::vector<MediaPtr>& media,
                                                                         const ServiceKey& service_key);

}  // namespace tarvel::client
