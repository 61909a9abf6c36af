#include "client/core/display/Ratings.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace tarvel::client {

int GetNumStarsOn(double rating, int num_stars, bool allow_zero) {
    if (allow_zero) return static_cast<int>(std::nearbyint(rating * num_stars));
    return static_cast<int>(std::nearbyint(rating * (num_stars - 1))) + 1;
}

double GetRatingFromStars(int stars, int num_stars, bool allow_zero) {
    const int lowest = allow_zero ? 0 : 1;
    if (num_stars <= lowest) return 1.0;
    return static_cast<double>(std::clamp(stars, lowest, num_stars) - lowest) / (num_stars - lowest);
}

RatingState GetLikeStateFromRating(std::optional<double> rating) {
    if (rating == 1.0) return RATING_STATE_LIKE;
    if (rating == 0.0) return RATING_STATE_DISLIKE;
    return RATING_STATE_NULL;
}

std::pair<RatingState, std::optional<double>> GetNumericalStateFromRatings(const FileRatings& ratings) {
    bool agree = std::adjacent_find(ratings.begin(), ratings.end(), std::not_equal_to<>()) == ratings.end();
    if (!agree) return {RATING_STATE_MIXED, std::nullopt};
    if (ratings.empty() || !ratings.front()) return {RATING_STATE_NULL, std::nullopt};
    return {RATING_STATE_SET, ratings.front()};
}

RatingState GetLikeStateFromRatings(const FileRatings& ratings) {
    auto [state, rating] = GetNumericalStateFromRatings(ratings);
    return state == RATING_STATE_SET ? GetLikeStateFromRating(rating) : state;
}

}  // namespace tarvel::client
