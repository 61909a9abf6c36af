#pragma once

#include <opencv2/core/mat.hpp>

#include "foundation/files/PixelArray.h"

// Between our pixel arrays and OpenCV's. Include this in few places: it takes long to compile.

namespace tarvel {

// Looks at the array's pixels, which must stay and must not be written to.
cv::Mat ViewAsMat(const PixelArray& array);

// Takes a matrix of 8 bits a channel over, without copying where it has no gaps.
PixelArray TakeMat(const cv::Mat& mat);

}  // namespace tarvel
