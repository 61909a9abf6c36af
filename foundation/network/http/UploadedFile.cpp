#include "foundation/network/http/UploadedFile.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/files/FileInspector.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel {

namespace {

[[noreturn]] void ThrowCouldNotParse(const Hash& hash, const std::string& reason) {
    throw BadRequestException(fmt::format("File {} could not parse: {}", hash.ToHex(), reason));
}

}  // namespace

UploadedFile ParseFileArguments(std::shared_ptr<TemporaryFile> file, bool decompression_bombs_ok) {
    const std::filesystem::path& path = file->path();
    try {
        ConvertToPngIfBmp(path);
    } catch (const MimeException& error) {
        ThrowCouldNotParse(GetHashFromPath(path), error.what());
    }
    auto [width, height] = SERVER_THUMBNAIL_DIMENSIONS;
    FileInspector inspector(path, {.thumbnail_bounding_box = Resolution{width, height}});

    UploadedFile upload;
    upload.hash = inspector.GetHashes().sha256;
    try {
        Mime mime = inspector.GetMime();
        bool may_be_bomb = mime == IMAGE_JPEG || mime == IMAGE_PNG;
        if (may_be_bomb && !decompression_bombs_ok && inspector.IsDecompressionBomb()) {
            throw InsufficientCredentialsException("File seemed to be a Decompression Bomb!");
        }
        upload.info = inspector.GetFileInfo();
    } catch (const std::exception&) {
        ThrowCouldNotParse(upload.hash, DescribeError().text);
    }
    try {
        const Bytes& thumbnail = inspector.GetThumbnailBytes();
        if (!thumbnail.empty()) upload.thumbnail = thumbnail;
    } catch (const std::exception&) {
        throw BadRequestException("Could not generate thumbnail from that file:\n" + DescribeError().trace);
    }
    upload.file = std::move(file);
    return upload;
}

}  // namespace tarvel
