#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "client/core/display/Colour.h"

// What is shown of ratings. A like/dislike service stores 1 and 0, a numerical one 0.0 to 1.0; a file without a rating
// has no value.

namespace tarvel::client {

enum RatingState : int {
    RATING_STATE_LIKE = 0,
    RATING_STATE_DISLIKE = 1,
    RATING_STATE_NULL = 2,   // no rating
    RATING_STATE_SET = 3,    // a numerical one
    RATING_STATE_MIXED = 4,  // the chosen files disagree
};

enum RatingShape : int {
    RATING_SHAPE_CIRCLE = 0,
    RATING_SHAPE_SQUARE = 1,
    RATING_SHAPE_STAR = 2,
};

struct PenAndBrush {
    Colour pen;
    Colour brush;
    bool operator==(const PenAndBrush&) const = default;
    JsonValue ToJson() const { return ToJsonList(pen.ToRGBJson(), brush.ToRGBJson()); }
    static PenAndBrush FromJson(const JsonValue& value) {
        PenAndBrush colours;
        ReadJsonList(value, colours.pen, colours.brush);
        return colours;
    }
};
using RatingColours = std::map<RatingState, PenAndBrush>;

// These are the default colours of a new rating service.
inline const RatingColours default_like_colours = {
    {RATING_STATE_LIKE, {{0, 0, 0}, {80, 200, 120}}},
    {RATING_STATE_DISLIKE, {{0, 0, 0}, {200, 80, 120}}},
    {RATING_STATE_NULL, {{0, 0, 0}, {191, 191, 191}}},
    {RATING_STATE_MIXED, {{0, 0, 0}, {95, 95, 95}}},
};
inline const RatingColours default_numerical_colours = {
    {RATING_STATE_LIKE, {{0, 0, 0}, {80, 200, 120}}},
    {RATING_STATE_DISLIKE, {{0, 0, 0}, {255, 255, 255}}},
    {RATING_STATE_NULL, {{0, 0, 0}, {191, 191, 191}}},
    {RATING_STATE_MIXED, {{0, 0, 0}, {95, 95, 95}}},
};

// The closed outline of a star, 12 pixels wide and high.
inline constexpr std::array<std::pair<int, int>, 10> STAR_COORDS = {
    {{6, 0}, {9, 4}, {12, 4}, {9, 8}, {10, 12}, {6, 10}, {2, 12}, {3, 8}, {0, 4}, {3, 4}}};

constexpr int GetNumericalWidth(int num_stars) {
    return 4 + 12 * num_stars;
}

// How many stars a numerical rating turns on. Where zero is not allowed, the lowest rating is one star.
int GetNumStarsOn(double rating, int num_stars, bool allow_zero);
// The reverse; the number is limited to what the service has. The only star of a service without zero is 1.0. Use this
// wherever a rating is stored, so that equal stars compare equal.
double GetRatingFromStars(int stars, int num_stars, bool allow_zero);

using FileRatings = std::vector<std::optional<double>>;  // of the chosen files on one service

RatingState GetLikeStateFromRating(std::optional<double> rating);
RatingState GetLikeStateFromRatings(const FileRatings& ratings);
// Returns the state, and the rating if the state is SET.
std::pair<RatingState, std::optional<double>> GetNumericalStateFromRatings(const FileRatings& ratings);

}  // namespace tarvel::client
