// What a new picture costs: typed, measured, hashed and thumbnailed, beside a bare loop that decodes and shrinks the
// same files. An argument sets the number of files (1000).

#include <charconv>
#include <cstdio>

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include "foundation/base/Clock.h"
#include "foundation/files/FileInspector.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace {

using namespace tarvel;

// Pictures of 12 megapixels with soft shapes and a camera's noise, of 3 to 5 MB.
void WriteCameraPictures(const std::filesystem::path& folder, int count) {
    for (int i = 0; i < count; ++i) {
        cv::Mat shapes(30 + 10 * i, 40 + 10 * i, CV_8UC3), picture, noise(3000, 4000, CV_8UC3);
        cv::randu(shapes, 0, 256);
        cv::resize(shapes, picture, noise.size(), 0, 0, cv::INTER_CUBIC);
        cv::randn(noise, 8, 8);
        cv::add(picture, noise, picture);
        cv::imwrite(folder / (std::to_string(i) + ".jpg"), picture, {cv::IMWRITE_JPEG_QUALITY, 92});
    }
}

template <class Work>
double Measure(const char* name, int count, Work work) {
    const double start = GetNowPrecise();
    for (int i = 0; i < count; ++i) work(i);
    const double seconds = GetNowPrecise() - start;
    std::printf("%-52s %8.2f s %8.2f ms each\n", name, seconds, seconds * 1000 / count);
    return seconds;
}

}  // namespace

int main(int argc, char** argv) {
    int count = 1000;
    if (argc > 1) std::from_chars(argv[1], argv[1] + std::strlen(argv[1]), count);
    cv::setNumThreads(1);

    constexpr int DISTINCT = 8;
    const TemporaryDirectory folder = GetTempDir();
    WriteCameraPictures(folder.path(), DISTINCT);
    const auto get_path = [&](int i) { return folder.path() / (std::to_string(i % DISTINCT) + ".jpg"); };

    const double floor = Measure("bare loop: cv::imread and cv::resize", count, [&](int i) {
        cv::Mat small;
        cv::resize(cv::imread(get_path(i)), small, {160, 120}, 0, 0, cv::INTER_AREA);
    });
    const double whole = Measure("type, size, 4 digests, thumbnail, perceptual hash", count, [&](int i) {
        FileInspector inspector(get_path(i),
                                {.thumbnail_bounding_box = Resolution{160, 120}, .perceptual_hashes = true});
        inspector.GetHashes();
        inspector.GetFileInfo();
        inspector.GetThumbnailBytes();
        inspector.GetPerceptualHashes();
    });
    const double thumbnail = Measure(
        "thumbnail alone", count, [&](int i) { GenerateThumbnailBytes(get_path(i), {160, 120}, IMAGE_JPEG, {}, {}); });
    std::printf("whole import / bare loop: %.2f (at most 1.3)\nthumbnail / bare loop: %.2f\n", whole / floor,
                thumbnail / floor);

    cv::imwrite(folder.path() / "a.png", cv::Mat(1000, 1000, CV_8UC3, cv::Scalar(1, 2, 3)));
    const double typing = Measure("type of a PNG", 10000, [&](int) { GetMime(folder.path() / "a.png"); });
    std::printf("type of a PNG: %.3f ms (below 0.1)\n", typing / 10);
}
