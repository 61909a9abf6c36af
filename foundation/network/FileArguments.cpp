#include "foundation/network/FileArguments.h"

#include "foundation/base/Constants.h"
#include "foundation/base/Exceptions.h"
#include "foundation/files/FileInspector.h"
#include "foundation/files/ImageHandling.h"

namespace tarvel {

namespace {

[[noreturn]] void ThrowCouldNotParse(const Hash& hash, const std::string& reason) {
    throw BadRequestException("File " + hash.ToHex() + " could not parse: " + reason);
}

}  // namespace

ParsedRequestArguments ParseFileArguments(const std::filesystem::path& path, bool decompression_bombs_ok) {
    try {
        ConvertToPngIfBmp(path);
    } catch (const MimeException& error) {
        ThrowCouldNotParse(GetHashFromPath(path), error.what());
    }
    auto [width, height] = SERVER_THUMBNAIL_DIMENSIONS;
    FileInspector file(path, {.thumbnail_bounding_box = Resolution{width, height}});

    ParsedRequestArguments arguments;
    arguments.Set("path", path.string());
    const Hash& hash = file.GetHashes().sha256;
    arguments.Set("hash", hash);
    try {
        Mime mime = file.GetMime();
        bool may_be_bomb = mime == IMAGE_JPEG || mime == IMAGE_PNG;
        if (may_be_bomb && !decompression_bombs_ok && file.IsDecompressionBomb()) {
            throw InsufficientCredentialsException("File seemed to be a Decompression Bomb!");
        }
        const FileInfo& info = file.GetFileInfo();
        arguments.Set("size", info.size);
        arguments.Set("mime", info.mime);
        arguments.Set("has_audio", info.has_audio);
        auto set_if_known = [&](const char* name, std::optional<int64_t> value) {
            if (value) arguments.Set(name, *value);
        };
        set_if_known("width", info.width);
        set_if_known("height", info.height);
        set_if_known("duration", info.duration);
        set_if_known("num_frames", info.num_frames);
        set_if_known("num_words", info.num_words);
    } catch (const std::exception&) {
        ThrowCouldNotParse(hash, DescribeError().text);
    }
    try {
        const Bytes& thumbnail = file.GetThumbnailBytes();
        if (!thumbnail.empty()) arguments.Set("thumbnail", thumbnail);
    } catch (const std::exception&) {
        throw BadRequestException("Could not generate thumbnail from that file:\n" + DescribeError().trace);
    }
    return arguments;
}

}  // namespace tarvel
