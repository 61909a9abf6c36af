#include "client/media/lists/MediaOptions.h"

#include <algorithm>

namespace tarvel::client {

DuplicateScores MediaOptions::GetDuplicateScores() const {
    // Whatever was stored, the sum of all scores is a number.
    auto get = [this](IntegerOption option) {
        return static_cast<int>(std::clamp<int64_t>(options_.GetInteger(option), -1'000'000, 1'000'000));
    };
    return {.higher_jpeg_quality = get("duplicate_comparison_score_higher_jpeg_quality"),
            .much_higher_jpeg_quality = get("duplicate_comparison_score_much_higher_jpeg_quality"),
            .higher_filesize = get("duplicate_comparison_score_higher_filesize"),
            .much_higher_filesize = get("duplicate_comparison_score_much_higher_filesize"),
            .higher_resolution = get("duplicate_comparison_score_higher_resolution"),
            .much_higher_resolution = get("duplicate_comparison_score_much_higher_resolution"),
            .more_tags = get("duplicate_comparison_score_more_tags"),
            .older = get("duplicate_comparison_score_older")};
}

}  // namespace tarvel::client
