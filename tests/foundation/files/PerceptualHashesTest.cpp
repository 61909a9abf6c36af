#include <opencv2/imgproc.hpp>

#include "foundation/base/model/Keys.h"
#include "foundation/files/FileHandling.h"
#include "foundation/files/images/PerceptualHasher.h"
#include "foundation/files/images/PerceptualHashes.h"
#include "tests/foundation/files/Samples.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

using namespace test;

// A few blurred spots of any colour. Only whole numbers, so that it is the same everywhere.
cv::Mat MakeSpots(int width, int height, int channels) {
    const auto spot = [](int x, int y, int c) { return int64_t{(x * 7919 + y * 104'729 + c * 1'299'709) * 31 % 251}; };
    cv::Mat picture(height, width, CV_8UC(channels));
    for (int y = 0; y < height; ++y) {
        const int row = y * 6 / height, below = y * 6 % height;
        for (int x = 0; x < width; ++x) {
            const int column = x * 7 / width, right = x * 7 % width;
            for (int c = 0; c < channels; ++c) {
                const int64_t above_value = spot(column, row, c) * (width - right) + spot(column + 1, row, c) * right;
                const int64_t below_value =
                    spot(column, row + 1, c) * (width - right) + spot(column + 1, row + 1, c) * right;
                picture.ptr(y, x)[c] =
                    static_cast<uint8_t>((above_value * (height - below) + below_value * below) / width / height);
            }
        }
    }
    return picture;
}

std::string GetHash(const cv::Mat& picture) {
    TemporaryFolder folder;
    WritePicture(folder / "a.png", picture);
    const auto hashes = GenerateShapePerceptualHashes(folder / "a.png", IMAGE_PNG);
    return hashes.empty() ? "" : hashes.begin()->ToHex();
}

// What is stored must never change.
TEST(PerceptualHashes, StayAsTheyAre) {
    EXPECT_EQ(GetHash(MakeSpots(640, 480, 3)), "caaff4e4c86c066c");
    EXPECT_EQ(GetHash(MakeSpots(640, 480, 4)), "add660c9ca2d962d");
    EXPECT_EQ(GetHash(MakeSpots(1500, 1200, 4)), "add660c9ca2d962d");
    EXPECT_EQ(GetHash(MakeSpots(20, 300, 3)), "da8fe4c0cb6c266c");
}

TEST(PerceptualHashes, AgreeWithTheTransformInFractions) {
    cv::theRNG().state = 1;
    for (int i = 0; i < 20; ++i) {
        cv::Mat shapes(7, 6, CV_8UC3), picture, grey, small;
        cv::randu(shapes, 0, 256);
        cv::resize(shapes, picture, {300 + i * 10, 200}, 0, 0, cv::INTER_CUBIC);
        cv::cvtColor(picture, grey, cv::COLOR_BGR2GRAY);
        cv::resize(grey, small, {32, 32}, 0, 0, cv::INTER_AREA);
        small.convertTo(small, CV_32F);
        cv::dct(small, small);
        const cv::Mat block = small(cv::Rect(0, 0, 8, 8)).clone();
        std::vector<float> sorted(block.begin<float>() + 1, block.end<float>());
        std::ranges::sort(sorted);
        std::string hash(8, '\0');
        for (int bit = 0; bit < 64; ++bit) {
            if (block.at<float>(bit / 8, bit % 8) > sorted[31]) hash[bit / 8] |= static_cast<char>(0x80 >> bit % 8);
        }
        EXPECT_EQ(GetHash(picture), Bytes(hash).ToHex()) << i;
    }
}

TEST(PerceptualHashes, LookAlikes) {
    const cv::Mat picture = MakeSpots(640, 480, 3);
    cv::Mat smaller, other = MakePicture(640, 480);
    cv::resize(picture, smaller, {201, 150}, 0, 0, cv::INTER_AREA);
    const Bytes hash = Bytes::FromHex(GetHash(picture));
    EXPECT_LE(Get64BitHammingDistance(hash, Bytes::FromHex(GetHash(smaller))), 2);
    EXPECT_GT(Get64BitHammingDistance(hash, Bytes::FromHex(GetHash(other))), 8);
}

TEST(PerceptualHashes, TransparencyCountsAsWhite) {
    cv::Mat on_white = MakePicture(100, 80, CV_8UC4);
    cv::Mat transparent = on_white.clone();
    const cv::Rect hole(10, 10, 50, 40);
    on_white(hole) = cv::Scalar(255, 255, 255, 255);
    transparent(hole) = cv::Scalar(0, 0, 0, 0);
    EXPECT_EQ(GetHash(transparent), GetHash(on_white));
    EXPECT_EQ(GetHash(cv::Mat(80, 100, CV_8UC4, cv::Scalar(0, 0, 0, 0))), "");
}

TEST(PerceptualHashes, BlankOnesAreDropped) {
    const Bytes four_bits = Bytes::FromHex("8f00000000000000"), five_bits = Bytes::FromHex("8f00000000000001");
    EXPECT_EQ(DiscardBlankPerceptualHashes({four_bits, five_bits}), std::set{five_bits});
    EXPECT_EQ(GetHash(cv::Mat(50, 50, CV_8UC3, cv::Scalar(10, 20, 30))), "");
}

}  // namespace
}  // namespace tarvel
