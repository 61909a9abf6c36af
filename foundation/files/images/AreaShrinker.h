#pragma once

#include <cstdint>
#include <vector>

#include "foundation/files/images/PixelArray.h"

namespace tarvel {

// Resizes a picture whose rows arrive one by one: each new pixel is the average of the area that it covers, weighted in
// whole numbers and rounded to the nearest, halves to even. The result is the same on every machine, and turning or
// mirroring before gives the same as after. With four channels the colours are also weighted by their alpha, so that
// invisible pixels do not tint visible ones. For one thread at a time.
class AreaShrinker {
public:
    // Sides of at most 2^20 pixels. The target may also be larger than the source.
    AreaShrinker(Resolution source, Resolution target, int channels);

    void AddRow(const uint8_t* row);

    // The result, once all rows have been added: target width * height * channels bytes.
    PixelArray GetPixelArray() const { return {target_, channels_, pixels_}; }

private:
    template <class Sum>
    void FinishRow(std::vector<Sum>& sums);

    const Resolution source_;
    const Resolution target_;
    const int channels_;
    std::vector<uint32_t> sums_;                 // weighted sums of the source's columns for the row in work
    std::vector<uint64_t> alpha_weighted_sums_;  // in their place, for four channels
    int64_t missing_;                            // weight that the row in work still lacks
    int row_ = 0;
    std::shared_ptr<uint8_t[]> pixels_;
};

}  // namespace tarvel
