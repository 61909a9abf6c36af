#include <opencv2/core/utils/logger.hpp>
#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include "foundation/files/images/Mats.h"
#include "foundation/files/images/PictureReader.h"

namespace tarvel {

namespace {

// Keeps the picture as OpenCV decoded it, and makes rows of the usual kind only as they are read: a few bytes may
// unfold to a picture that fills much of the memory, of which there is no need to hold a second copy.
class OpenCVReader : public PictureReader {
public:
    OpenCVReader(cv::Mat picture, bool weighted) : picture_(std::move(picture)), weighted_(weighted) {
        resolution_ = {picture_.cols, picture_.rows};
        channels_ = picture_.channels() == 4 ? 4 : 3;
        if (picture_.depth() == CV_8U || picture_.depth() == CV_16U) return;
        // Fractions count from 0 to 1, or in brighter pictures up to their largest value.
        picture_.convertTo(picture_, CV_32F);
        cv::patchNaNs(picture_, 0);
        double highest = 0;
        cv::minMaxLoc(picture_.reshape(1), nullptr, &highest);
        scale_ = 255 / std::clamp(highest, 1.0, 1e30);
    }

    void ReadRows(uint8_t* rows, int count) override {
        const cv::Mat stored = ReduceTo8Bits(picture_.rowRange(next_, next_ + count));
        cv::Mat result(count, resolution_.width, CV_8UC(channels_), rows);
        cv::cvtColor(stored, result,
                     stored.channels() == 1 ? cv::COLOR_GRAY2RGB
                     : channels_ == 4       ? cv::COLOR_BGRA2RGBA
                                            : cv::COLOR_BGR2RGB);
        if (weighted_ && channels_ == 4) DivideByAlpha(rows, static_cast<size_t>(resolution_.width) * count);
        next_ += count;
    }

private:
    cv::Mat ReduceTo8Bits(const cv::Mat& rows) const {
        if (rows.depth() == CV_8U) return rows;
        cv::Mat result(rows.size(), CV_8UC(rows.channels()));
        if (rows.depth() == CV_32F) {
            rows.convertTo(result, CV_8U, scale_);
            return result;
        }
        for (int y = 0; y < rows.rows; ++y) {
            const auto* row = rows.ptr<uint16_t>(y);
            auto* out = result.ptr(y);
            for (int i = 0; i < rows.cols * rows.channels(); ++i) out[i] = static_cast<uint8_t>(row[i] >> 8);
        }
        return result;
    }

    cv::Mat picture_;
    const bool weighted_;
    double scale_ = 1;  // of fractions
    int next_ = 0;      // row
};

}  // namespace

cv::Mat ReadWithOpenCV(const std::filesystem::path& path) {
    static const auto quiet = cv::utils::logging::setLogLevel(cv::utils::logging::LOG_LEVEL_SILENT);
    static_cast<void>(quiet);
    try {
        return cv::imread(path, cv::IMREAD_UNCHANGED);
    } catch (const cv::Exception&) {
        return {};
    }
}

std::unique_ptr<PictureReader> OpenWithOpenCV(const std::filesystem::path& path, bool weighted) {
    cv::Mat picture = ReadWithOpenCV(path);
    if (picture.empty() || picture.channels() == 2 || picture.channels() > 4) return {};
    return std::make_unique<OpenCVReader>(std::move(picture), weighted);
}

}  // namespace tarvel
