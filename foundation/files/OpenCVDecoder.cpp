#include <opencv2/core/utils/logger.hpp>
#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include "foundation/files/Mats.h"
#include "foundation/files/PictureReader.h"

namespace tarvel {

namespace {

// The top byte of long whole numbers. Fractions count from 0 to 1, or in brighter pictures up to their largest value.
cv::Mat ReduceTo8Bits(const cv::Mat& mat) {
    if (mat.depth() == CV_8U) return mat;
    cv::Mat result(mat.size(), CV_8UC(mat.channels()));
    if (mat.depth() == CV_16U) {
        for (int y = 0; y < mat.rows; ++y) {
            const auto* row = mat.ptr<uint16_t>(y);
            auto* out = result.ptr(y);
            for (int i = 0; i < mat.cols * mat.channels(); ++i) out[i] = static_cast<uint8_t>(row[i] >> 8);
        }
        return result;
    }
    cv::Mat fractions;
    mat.convertTo(fractions, CV_32F);
    cv::patchNaNs(fractions, 0);
    double lowest = 0, highest = 0;
    cv::minMaxLoc(fractions.reshape(1), &lowest, &highest);
    fractions.convertTo(result, CV_8U, 255 / std::clamp(highest, 1.0, 1e30));
    return result;
}

}  // namespace

PixelArray DecodeWithOpenCV(const std::filesystem::path& path) {
    static const auto quiet = cv::utils::logging::setLogLevel(cv::utils::logging::LOG_LEVEL_SILENT);
    static_cast<void>(quiet);
    try {
        cv::Mat mat = ReduceTo8Bits(cv::imread(path, cv::IMREAD_UNCHANGED));
        switch (mat.channels()) {
            case 1:
                cv::cvtColor(mat, mat, cv::COLOR_GRAY2RGB);
                break;
            case 3:
                cv::cvtColor(mat, mat, cv::COLOR_BGR2RGB);
                break;
            case 4:
                cv::cvtColor(mat, mat, cv::COLOR_BGRA2RGBA);
                break;
            default:
                return {};
        }
        return mat.empty() ? PixelArray() : TakeMat(mat);
    } catch (const cv::Exception&) {
        return {};
    }
}

}  // namespace tarvel
