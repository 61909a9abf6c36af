#pragma once

#include <filesystem>

#include <opencv2/core/mat.hpp>

#include "foundation/files/images/PixelArray.h"

// Between our pixel arrays and OpenCV's. Include this in few places: it takes long to compile.

namespace tarvel {

// Returns a read-only view of the pixels. The array must outlive it.
cv::Mat ViewAsMat(const PixelArray& array);

// An array of the given size that the call draws into. OpenCV does so as long as the result has that size and type.
template <class Draw>
PixelArray DrawPixelArray(Resolution resolution, int channels, Draw draw) {
    const auto pixels = AllocatePixels(static_cast<size_t>(resolution.width) * resolution.height * channels);
    cv::Mat mat(resolution.height, resolution.width, CV_8UC(channels), pixels.get());
    draw(mat);
    CV_Assert(mat.data == pixels.get());
    return {resolution, channels, pixels};
}

enum class Interpolation;
int GetOpenCVInterpolation(Interpolation interpolation);

}  // namespace tarvel
