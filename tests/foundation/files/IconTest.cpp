#include "foundation/base/Exceptions.h"
#include "foundation/files/images/ImageHandling.h"
#include "tests/foundation/files/Samples.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

using namespace test;

std::string MakeIcon(const std::vector<std::string>& pictures) {
    std::string directory = std::string("\0\0\1\0", 4) + Number(pictures.size(), 2);
    std::string data;
    for (const auto& picture : pictures) {
        const size_t offset = 6 + 16 * pictures.size() + data.size();
        directory += std::string(8, '\0') + Number(picture.size(), 4) + Number(offset, 4);
        data += picture;
    }
    return directory + data;
}

std::string MakeHeader(int width, int height, int depth) {
    return Number(40, 4) + Number(width, 4) + Number(height * 2, 4) + Number(1, 2) + Number(depth, 2) +
           std::string(24, '\0');
}

std::vector<int> GetPixels(const PixelArray& array) {
    return {array.data(), array.data() + array.size()};
}

TEST(Icon, EveryDepth) {
    TemporaryFolder folder;
    const std::string red = std::string("\0\0\xFF\0", 4), green = std::string("\0\xFF\0\0", 4);
    const std::string no_mask(4, '\0'), left_masked = std::string("\x80\0\0\0", 4);
    const std::vector<int> opaque = {255, 0, 0, 0, 255, 0};
    const struct {
        int depth;
        std::string data;
        std::vector<int> expected;
    } cases[] = {
        {1, green + red + std::string("\x80\0\0\0", 4) + no_mask, opaque},
        {4, green + red + std::string(56, '\0') + std::string("\x10\0\0\0", 4) + no_mask, opaque},
        {8, green + red + std::string(1016, '\0') + std::string("\1\0\0\0", 4) + no_mask, opaque},
        {24, red.substr(0, 3) + green.substr(0, 3) + std::string(2, '\0') + no_mask, opaque},
        {24,
         red.substr(0, 3) + green.substr(0, 3) + std::string(2, '\0') + left_masked,
         {255, 0, 0, 0, 0, 255, 0, 255}},
        {32, red + green + no_mask, opaque},
        {32, std::string("\0\0\xFF\x64\0\xFF\0\xFF", 8) + left_masked, {255, 0, 0, 100, 0, 255, 0, 255}},
    };
    for (const auto& [depth, data, expected] : cases) {
        WriteFile(folder / "a.ico", MakeIcon({MakeHeader(2, 1, depth) + data}));
        EXPECT_EQ(GetPixels(GeneratePixelArray(folder / "a.ico", IMAGE_ICON)), expected) << depth;
    }
}

TEST(Icon, GivesTheLargestPicture) {
    TemporaryFolder folder;
    WritePicture(folder / "a.png", MakePicture(300, 200));
    const std::string small = MakeHeader(1, 1, 32) + std::string(8, '\x7F');
    WriteFile(folder / "a.ico", MakeIcon({small, ReadFile(folder / "a.png"), small}));
    EXPECT_EQ(GetImageProperties(folder / "a.ico", IMAGE_ICON).resolution, (Resolution{300, 200}));
}

TEST(Icon, Damaged) {
    TemporaryFolder folder;
    const std::string good = MakeIcon({MakeHeader(2, 2, 32) + std::string(24, '\x7F')});
    for (const std::string& bytes :
         {good.substr(0, 5), good.substr(0, 30), good.substr(0, good.size() - 20), MakeIcon({}),
          MakeIcon({MakeHeader(2, 2, 17) + std::string(24, 'x')}), MakeIcon({MakeHeader(-5, 0x7FFFFFF, 32)}),
          MakeIcon({MakeHeader(8000, 8000, 32)}), MakeIcon({"\x89PNG\r\n\x1A\n"})}) {
        WriteFile(folder / "a.ico", bytes);
        EXPECT_THROW(GeneratePixelArray(folder / "a.ico", IMAGE_ICON), MimeException) << bytes.size();
    }
}

}  // namespace
}  // namespace tarvel
