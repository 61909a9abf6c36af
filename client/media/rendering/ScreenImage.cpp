#include "client/media/rendering/ScreenImage.h"

#include <opencv2/imgproc.hpp>

#include "foundation/files/images/Mats.h"

namespace tarvel::client {

void ScreenImage::Assign(const PixelArray& pixels, Resolution target, PixelRect part) {
    if (!pixels) return data_.reset();
    const auto [width, height] = pixels.GetResolution();
    if (data_.use_count() != 1 || part_.width != width || part_.height != height) {
        data_ = AllocatePixels(size_t{4} * width * height);
    }
    target_ = target;
    part_ = {part.x, part.y, width, height};
    has_alpha_ = pixels.GetNumChannels() == 4;

    cv::Mat converted(height, width, CV_8UC4, data_.get());
    if (has_alpha_) {
        cv::Mat premultiplied;
        cv::cvtColor(ViewAsMat(pixels), premultiplied, cv::COLOR_RGBA2mRGBA);
        cv::cvtColor(premultiplied, converted, cv::COLOR_RGBA2BGRA);
    } else {
        cv::cvtColor(ViewAsMat(pixels), converted, cv::COLOR_RGB2BGRA);
    }
}

bool ScreenImage::Covers(Resolution target, PixelRect part) const {
    return data_ && target == target_ && part.x >= part_.x && part.y >= part_.y &&
           part.x + part.width <= part_.x + part_.width && part.y + part.height <= part_.y + part_.height;
}

}  // namespace tarvel::client
