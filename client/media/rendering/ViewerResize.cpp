#include "client/media/rendering/ViewerResize.h"

#include <cmath>

#include <opencv2/imgproc.hpp>

#include "client/core/options/ClientOptions.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/files/images/Mats.h"

namespace tarvel::client {

namespace {

Interpolation ChooseInterpolation(Mime mime, Resolution source, Resolution target, const ClientOptions& options) {
    const auto [scale_up, scale_down] = options.GetMediaZoomQuality(mime);
    switch (target.width > source.width || target.height > source.height ? scale_up : scale_down) {
        case ZOOM_NEAREST:
            return Interpolation::NEAREST;
        case ZOOM_LINEAR:
            return Interpolation::LINEAR;
        case ZOOM_AREA:
            return Interpolation::AREA;
        case ZOOM_CUBIC:
            return Interpolation::CUBIC;
        default:
            return Interpolation::LANCZOS4;
    }
}

// Along one axis: the source pixels that a visible range needs, and where they lie in the target.
struct Span {
    cv::Range source;
    cv::Range target;
};

Span FindSpan(int source_length, int target_length, int first, int end) {
    constexpr int MARGIN = 4;  // source pixels that the widest filter reads on each side
    const double scale = static_cast<double>(target_length) / source_length;
    const cv::Range source(std::max(static_cast<int>(first / scale) - MARGIN, 0),
                           std::min(static_cast<int>(std::ceil(end / scale)) + MARGIN, source_length));
    return {source,
            {std::min(static_cast<int>(std::lround(source.start * scale)), first),
             std::max(static_cast<int>(std::lround(source.end * scale)), end)}};
}

}  // namespace

PixelArray ResizePixelArrayForMediaViewer(Mime mime, const PixelArray& array, Resolution target,
                                          const ClientOptions& options) {
    return ResizePixelArray(array, target, ChooseInterpolation(mime, array.GetResolution(), target, options));
}

PixelArray ResizePixelArrayForMediaViewer(Mime mime, const PixelArray& array, Resolution target, PixelRect visible,
                                          const ClientOptions& options) {
    return ResizeVisiblePart(array, target, visible, ChooseInterpolation(mime, array.GetResolution(), target, options));
}

PixelArray ResizeVisiblePart(const PixelArray& array, Resolution target, PixelRect visible,
                             Interpolation interpolation) {
    const cv::Rect whole(0, 0, target.width, target.height);
    const cv::Rect part = cv::Rect(visible.x, visible.y, visible.width, visible.height) & whole;
    if (part.empty()) return {};
    if (part == whole) return ResizePixelArray(array, target, interpolation);

    const Resolution source = array.GetResolution();
    const Span across = FindSpan(source.width, target.width, part.x, part.x + part.width);
    const Span down = FindSpan(source.height, target.height, part.y, part.y + part.height);
    cv::Mat resized;
    cv::resize(ViewAsMat(array)(down.source, across.source), resized, {across.target.size(), down.target.size()}, 0, 0,
               GetOpenCVInterpolation(interpolation));
    return DrawPixelArray({part.width, part.height}, array.GetNumChannels(), [&](cv::Mat& result) {
        resized(part - cv::Point(across.target.start, down.target.start)).copyTo(result);
    });
}

}  // namespace tarvel::client
