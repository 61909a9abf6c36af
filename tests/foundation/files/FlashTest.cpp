#include <lzma.h>
#include <zlib.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/files/FileHandling.h"
#include "foundation/files/video/FlashHandling.h"
#include "foundation/files/video/SWFHeader.h"
#include "tests/foundation/files/Samples.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

using namespace test;

struct Stage {
    int num_bits = 15;
    int xmin = 0, xmax = 11000, ymin = 0, ymax = 8000;  // twentieths of a pixel
    int rate = 0x1800, frames = 120;
};

std::string MakeBody(const Stage& stage) {
    std::string bits;
    const auto put = [&](int number, int count) {
        while (count--) bits += number >> count & 1 ? '1' : '0';
    };
    put(stage.num_bits, 5);
    for (int side : {stage.xmin, stage.xmax, stage.ymin, stage.ymax}) put(side, stage.num_bits);
    bits.resize((bits.size() + 7) / 8 * 8, '0');
    std::string body;
    for (size_t i = 0; i < bits.size(); i += 8) body += static_cast<char>(std::stoi(bits.substr(i, 8), nullptr, 2));
    return body + Number(stage.rate, 2) + Number(stage.frames, 2) + std::string(200, 'x');
}

std::string MakeFlash(char kind, const Stage& stage) {
    const std::string body = MakeBody(stage);
    std::string packed = body;
    if (kind == 'C') {
        uLongf size = compressBound(body.size());
        packed.resize(size);
        compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(body.data()),
                 body.size());
        packed.resize(size);
    }
    if (kind == 'Z') {
        lzma_options_lzma options;
        lzma_lzma_preset(&options, 6);
        lzma_stream stream = LZMA_STREAM_INIT;
        EXPECT_EQ(lzma_alone_encoder(&stream, &options), LZMA_OK);
        packed.resize(1000);
        stream.next_in = reinterpret_cast<const uint8_t*>(body.data());
        stream.avail_in = body.size();
        stream.next_out = reinterpret_cast<uint8_t*>(packed.data());
        stream.avail_out = packed.size();
        EXPECT_EQ(lzma_code(&stream, LZMA_FINISH), LZMA_STREAM_END);
        packed.resize(packed.size() - stream.avail_out);
        lzma_end(&stream);
        packed = Number(packed.size() - 13, 4) + packed.substr(0, 5) + packed.substr(13);
    }
    return std::string(1, kind) + "WS\x09" + Number(body.size() + 8, 4) + packed;
}

TEST(Flash, Header) {
    TemporaryFolder folder;
    const auto path = folder / "a.swf";
    for (char kind : {'F', 'C', 'Z'}) {
        SCOPED_TRACE(kind);
        WriteFile(path, MakeFlash(kind, {}));
        const auto header = SWFHeader::parse(path);
        EXPECT_EQ(header.compressed, kind != 'F');
        EXPECT_EQ(header.version, 9);
        EXPECT_EQ(std::pair(header.width, header.height), std::pair(550, 400));
        EXPECT_EQ(std::pair(header.fps, header.frames), std::pair(24, 120));
        EXPECT_EQ(GetFlashProperties(path).duration, 5000);
    }
    WriteFile(path, MakeFlash('F', {.xmin = -2000, .xmax = 2000, .rate = 0x0C80}));
    EXPECT_EQ(SWFHeader::parse(path).xmin, -100);
    EXPECT_EQ(SWFHeader::parse(path).width, 200);
    EXPECT_EQ(SWFHeader::parse(path).fps, 12);
    EXPECT_EQ(GetFileInfo(path), (FileInfo{.size = static_cast<int64_t>(std::filesystem::file_size(path)),
                                           .mime = APPLICATION_FLASH,
                                           .width = 200,
                                           .height = 400,
                                           .duration = 10000,
                                           .num_frames = 120,
                                           .has_audio = true}));
}

TEST(Flash, DamagedHeaders) {
    TemporaryFolder folder;
    const auto path = folder / "a.swf";
    WriteFile(path, MakeFlash('F', {.rate = 0}));
    EXPECT_THROW(GetFlashProperties(path), MimeException);
    WriteFile(path, "GIF89a");
    EXPECT_THROW(SWFHeader::parse(path), MimeException);
    for (char kind : {'F', 'C', 'Z'}) {
        for (size_t size = 0; size < 30; ++size) {
            WriteFile(path, MakeFlash(kind, {}).substr(0, size));
            try {
                SWFHeader::parse(path);
            } catch (const MimeException&) {
            }
        }
        WriteFile(path, MakeFlash(kind, {}).substr(0, 8));
        EXPECT_THROW(SWFHeader::parse(path), MimeException);
    }
}

// swfrender is in no package: a script takes its place.
TEST(Flash, Thumbnail) {
    TemporaryFolder folder;
    const auto path = folder / "a.swf";
    WriteFile(path, MakeFlash('F', {}));
    const auto& installation = GetInstallation();
    const auto program = installation.bin_dir / "swfrender_linux";
    const auto placeholder = installation.static_dir / "flash.png";
    std::filesystem::create_directories(installation.bin_dir);
    std::filesystem::create_directories(installation.static_dir);
    const auto get_pixel = [&] {
        const Bytes bytes = GenerateThumbnailBytes(path, {110, 80}, APPLICATION_FLASH, 5000, 120);
        const cv::Mat thumbnail = DecodePicture(bytes);
        EXPECT_EQ(thumbnail.size(), cv::Size(110, 80));
        return thumbnail.at<cv::Vec3b>(5, 5);
    };

    WritePicture(folder / "page.png", cv::Mat(400, 550, CV_8UC3, cv::Scalar(10, 20, 30)));
    WriteFile(program, "#!/bin/sh\n[ \"$1 $2 $4 $5\" = \"" + path.string() + " -o -p 1\" ] && cp " +
                           (folder / "page.png").string() + " \"$3\"\n");
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    EXPECT_EQ(get_pixel(), cv::Vec3b(10, 20, 30));

    const bool had_placeholder = std::filesystem::exists(placeholder);
    if (!had_placeholder) WritePicture(placeholder, cv::Mat(80, 110, CV_8UC3, cv::Scalar(40, 50, 60)));
    WriteFile(program, "#!/bin/sh\nexit 1\n");
    EXPECT_NE(get_pixel(), cv::Vec3b(10, 20, 30));
    std::filesystem::remove(program);
    EXPECT_NE(get_pixel(), cv::Vec3b(10, 20, 30));
    if (!had_placeholder) std::filesystem::remove(placeholder);
}

}  // namespace
}  // namespace tarvel
