#include "foundation/files/Mats.h"

namespace tarvel {

cv::Mat ViewAsMat(const PixelArray& array) {
    const auto [width, height] = array.GetResolution();
    return {height, width, CV_8UC(array.GetNumChannels()), const_cast<uint8_t*>(array.data())};
}

PixelArray TakeMat(const cv::Mat& mat) {
    auto kept = std::make_shared<const cv::Mat>(mat.isContinuous() ? mat : mat.clone());
    return {{kept->cols, kept->rows}, kept->channels(), std::shared_ptr<const uint8_t[]>(kept, kept->data)};
}

}  // namespace tarvel
