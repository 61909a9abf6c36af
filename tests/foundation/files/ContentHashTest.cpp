#include <tiffio.h>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "foundation/files/ContentHash.h"
#include "tests/foundation/files/Samples.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

using namespace test;

std::string Insert(std::string file, size_t offset, std::string_view part) {
    return file.insert(offset, part);
}

void AppendTIFFPage(const std::filesystem::path& path, std::string row) {
    TIFF* file = TIFFOpen(path.c_str(), "a");
    for (auto [tag, value] : {std::pair{TIFFTAG_IMAGEWIDTH, 3}, {TIFFTAG_IMAGELENGTH, 1}, {TIFFTAG_BITSPERSAMPLE, 8}})
        TIFFSetField(file, tag, value);
    TIFFWriteScanline(file, row.data(), 0, 0);
    TIFFClose(file);
}

TEST(ContentHash, StaysWhenAnotherProgramWritesNotesIntoAPicture) {
    TemporaryFolder folder;
    const auto encode = [&](const char* name, int width) {
        WritePicture(folder / name, MakePicture(width, 48));
        return ReadFile(folder / name);
    };
    const auto hash = [&](const std::string& file) {
        WriteFile(folder / "file", file);
        return GetContentHash(folder / "file");
    };
    const std::string jpeg = encode("a.jpg", 64), png = encode("a.png", 64), webp = encode("a.webp", 64);
    const std::string png_note = std::string("\0\0\0\4", 4) + "tEXtnote1234";
    const std::string xmp = "XMP " + Number(3, 4) + std::string("abc\0", 4);
    const std::string webp_head = "VP8X" + Number(10, 4) + Number(0x04, 4) + Number(63, 3) + Number(47, 3);
    const struct {
        const char* name;
        std::string file, rated, other;
    } cases[] = {
        {"JPEG", jpeg, Insert(jpeg, 2, std::string("\xFF\xE1\0\6note", 8)), encode("b.jpg", 65)},
        {"PNG", png, Insert(png, png.size() - 12, png_note), encode("b.png", 65)},
        {"WebP", webp, Insert(webp, 12, webp_head) + xmp, encode("b.webp", 65)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_FALSE(hash(c.file).empty());
        EXPECT_EQ(hash(c.file), hash(c.rated));
        EXPECT_NE(hash(c.file), hash(c.other));
    }
}

TEST(ContentHash, CoversAllPagesOfATIFF) {
    TemporaryFolder folder;
    AppendTIFFPage(folder / "a.tiff", "one");
    const Bytes hash = GetContentHash(folder / "a.tiff");
    TIFF* file = TIFFOpen((folder / "a.tiff").c_str(), "r+");
    TIFFSetField(file, TIFFTAG_IMAGEDESCRIPTION, "a note");
    TIFFRewriteDirectory(file);
    TIFFClose(file);
    EXPECT_EQ(hash, GetContentHash(folder / "a.tiff"));
    AppendTIFFPage(folder / "a.tiff", "two");
    EXPECT_NE(hash, GetContentHash(folder / "a.tiff"));
}

TEST(ContentHash, StaysWhenAFilmOrSongGetsAnotherComment) {
    TemporaryFolder folder;
    for (const char* ending : {"mp4", "mkv", "mp3"}) {
        const auto path = [&](const char* name) { return folder / fmt::format("{}.{}", name, ending); };
        const std::string tone = "-f lavfi -i sine=d=1 ";
        RunFFMPEG(ending == std::string("mp3") ? tone : "-f lavfi -i testsrc=s=64x48:d=1 " + tone, path("a"));
        RunFFMPEG("-i " + path("a").string() + " -c copy -metadata comment=good", path("b"));
        RunFFMPEG("-i " + path("a").string() + " -c copy -t 0.5", path("c"));
        EXPECT_NE(ReadFile(path("a")), ReadFile(path("b")));
        EXPECT_EQ(GetContentHash(path("a")), GetContentHash(path("b"))) << ending;
        EXPECT_NE(GetContentHash(path("a")), GetContentHash(path("c"))) << ending;
    }
}

}  // namespace
}  // namespace tarvel
