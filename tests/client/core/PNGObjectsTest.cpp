#include <fstream>

#include <gmock/gmock.h>
#include <opencv2/imgcodecs.hpp>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/import_options/CheckerOptions.h"
#include "client/core/options/MediaSort.h"
#include "client/core/stored/DefaultObjects.h"
#include "client/core/stored/PNGObjects.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel::client {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class PNGObjects : public testing::Test {
protected:
    std::string GetFailure(const std::filesystem::path& path) {
        try {
            LoadFromPng(path);
        } catch (const TarvelException& error) {
            return error.what();
        }
        return "";
    }
    test::TemporaryFolder folder_;
    const std::filesystem::path path_ = folder_ / "object.png";
};

TEST_F(PNGObjects, ThePayloadFillsWholeRowsBelowTheCard) {
    constexpr int WIDTH = 300;
    for (auto [size, rows] : {std::pair(0, 1), {WIDTH - 4, 1}, {WIDTH - 3, 2}, {100'000, 334}}) {
        std::string bytes(size, '\0');
        for (int i = 0; i < size; ++i) bytes[i] = static_cast<char>(i * 7);
        DumpToPng(WIDTH, Bytes(bytes), "A title that needs more than one line", "Bytes", "some text", path_);
        EXPECT_EQ(LoadFromPng(path_), Bytes(bytes));

        const cv::Mat image = cv::imread(path_.string(), cv::IMREAD_UNCHANGED);
        ASSERT_EQ(image.type(), CV_8UC1);
        const int card_height = image.at<uint8_t>(0, 0) * 256 + image.at<uint8_t>(0, 1);
        EXPECT_EQ(image.rows - card_height, rows);
        EXPECT_EQ(image.at<uint8_t>(card_height, 3), size % 256);
        EXPECT_LT(cv::mean(image.rowRange(1, card_height))[0], 255);  // something is written there
    }
}

TEST_F(PNGObjects, SaysWhatIsWrongWithOtherPictures) {
    auto write = [&](int type, std::vector<int> first_pixels) {
        cv::Mat image = cv::Mat::zeros(20, 20, type);
        std::copy(first_pixels.begin(), first_pixels.end(), image.data);
        cv::imwrite(path_.string(), image);
        return GetFailure(path_);
    };
    EXPECT_THAT(write(CV_8UC3, {}), HasSubstr("The file did not appear to be monochrome!"));
    EXPECT_THAT(write(CV_16UC1, {}), HasSubstr("The file did not appear to be monochrome!"));
    EXPECT_THAT(write(CV_8UC1, {255, 255}), HasSubstr("Payload bytes were invalid!"));
    EXPECT_THAT(write(CV_8UC1, {0, 0, 1, 143}), HasSubstr("Payload bytes were invalid!"));  // 399, and 396 are there
    std::ofstream(path_) << "a text";
    EXPECT_EQ(GetFailure(path_), "That did not appear to be a valid image!");
}

TEST_F(PNGObjects, DefaultObjects) {
    RegisterBaseObjects();
    RegisterCoreObjects();
    SerialisableList list;
    list.Add(std::make_shared<MediaSort>());
    list.Add(std::make_shared<CheckerOptions>());
    list.Add(std::make_shared<MediaSort>());
    EXPECT_EQ(GetPayloadTypeString(list), "A list of 2 Media Sort, 1 Checker Timing Options");
    DumpToPng(200, list.DumpToNetworkBytes(), "sorts", "", "", path_);
    std::ofstream(folder_ / "readme.txt") << "a text";
    EXPECT_EQ(GetDefaultObjectsFromPNGs(folder_.path(), {SERIALISABLE_TYPE_MEDIA_SORT}).size(), 2);
    EXPECT_TRUE(GetDefaultObjectsFromPNGs(folder_ / "none", {SERIALISABLE_TYPE_MEDIA_SORT}).empty());
}

}  // namespace
}  // namespace tarvel::client
