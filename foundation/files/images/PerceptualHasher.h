#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/files/images/AreaShrinker.h"

namespace tarvel {

// Computes the perceptual hash of a picture whose rows arrive one by one. For one thread at a time.
class PerceptualHasher {
public:
    PerceptualHasher(Resolution resolution, int channels);

    void AddRows(const uint8_t* rows, int count);

    // Once all rows have been added: the hash of the picture turned upright, or none for a blank one.
    std::set<Bytes> Finish(int orientation);

private:
    void AddColorRow(const uint8_t* row, int width);

    const Resolution resolution_;
    const int channels_;
    std::optional<AreaShrinker> colors_;  // large pictures with transparency are shrunk before they are laid on white
    AreaShrinker greys_;
    std::vector<uint8_t> grey_row_;
};

}  // namespace tarvel
