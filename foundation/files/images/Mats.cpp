#include "foundation/files/images/Mats.h"

namespace tarvel {

cv::Mat ViewAsMat(const PixelArray& array) {
    const auto [width, height] = array.GetResolution();
    return {height, width, CV_8UC(array.GetNumChannels()), const_cast<uint8_t*>(array.data())};
}

}  // namespace tarvel
