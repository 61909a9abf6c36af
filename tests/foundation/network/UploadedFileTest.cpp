#include <gmock/gmock.h>

#include "foundation/base/Exceptions.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/network/http/UploadedFile.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel {
namespace {

std::shared_ptr<TemporaryFile> MakeBody(const std::string& content) {
    auto body = std::make_shared<TemporaryFile>(GetTempPath());
    WriteFile(body->path(), Bytes(content));
    return body;
}

TEST(UploadedFile, ABitmapIsStoredAsThePngThatItBecomes) {
    // 2 x 1 pixels of 24 bits.
    const std::string bitmap(
        "BM\x3e\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\2\0\0\0\1\0\0\0\1\0\x18\0\0\0\0\0\x08\0\0\0\0\0\0\0\0\0"
        "\0\0\0\0\0\0\0\0\0\0\xff\0\0\0\xff\0\0\0",
        62);
    UploadedFile upload = ParseFileArguments(MakeBody(bitmap));
    EXPECT_EQ(upload.info.mime, IMAGE_PNG);
    EXPECT_EQ(upload.info.width, 2);
    EXPECT_EQ(upload.info.height, 1);
    EXPECT_EQ(upload.hash, GetHashFromPath(upload.file->path()));
    EXPECT_NE(upload.hash, GetSHA256(Bytes(bitmap)));
    EXPECT_TRUE(upload.thumbnail);
}

TEST(UploadedFile, TellsWhyAFileIsRefused) {
    const std::string garbage = "no file that anybody knows";
    try {
        ParseFileArguments(MakeBody(garbage));
        FAIL();
    } catch (const BadRequestException& error) {
        EXPECT_THAT(error.what(),
                    testing::StartsWith("File " + GetSHA256(Bytes(garbage)).ToHex() + " could not parse: "));
    }
}

}  // namespace
}  // namespace tarvel
