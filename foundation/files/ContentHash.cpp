#include "foundation/files/ContentHash.h"

#include <algorithm>

#include "foundation/files/FileHandling.h"
#include "foundation/files/images/ExifOrientation.h"
#include "foundation/files/images/TIFF.h"
#include "foundation/files/reading/ByteReader.h"
#include "foundation/files/reading/InputFile.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/files/video/VideoHandling.h"

namespace tarvel {

namespace {

constexpr size_t BLOCK_SIZE = 1 << 20;
constexpr int64_t HEAD_SIZE = 8;

// A JPEG, PNG or WebP consists of parts, each of which begins with its type and size.
struct Part {
    int64_t size = INT64_MAX;  // by default, the rest of the file
    bool is_note = false;
};
using ReadPart = Part (*)(std::span<const uint8_t> head);

Part ReadJPEGPart(std::span<const uint8_t> head) {
    const uint32_t marker = ReadNumber(head, 0, 2, true);
    if (marker < 0xFFC0 || marker == 0xFFDA) return {};  // the picture itself
    return {2 + int64_t{ReadNumber(head, 2, 2, true)}, (marker >= 0xFFE0 && marker <= 0xFFEF) || marker == 0xFFFE};
}

template <size_t Count>
bool IsAmong(std::span<const uint8_t> type, const std::array<std::string_view, Count>& types) {
    return std::ranges::any_of(types, [&](std::string_view other) { return std::ranges::equal(type, other); });
}

Part ReadPNGPart(std::span<const uint8_t> head) {
    constexpr auto notes = std::to_array<std::string_view>({"tEXt", "zTXt", "iTXt", "eXIf", "tIME"});
    return {12 + int64_t{ReadNumber(head, 0, 4, true)}, IsAmong(head.subspan(4), notes)};
}

Part ReadWebPPart(std::span<const uint8_t> head) {
    constexpr auto notes = std::to_array<std::string_view>({"EXIF", "XMP ", "VP8X"});  // the last lists the others
    const int64_t size = ReadNumber(head, 4, 4, false);
    return {HEAD_SIZE + size + size % 2, IsAmong(head.first(4), notes)};
}

// A hash of bytes that come piece by piece.
class Chain {
public:
    void Add(std::span<const uint8_t> bytes) { hash_ = GetSHA256(Bytes(hash_.str() + GetSHA256(bytes).str())); }
    const Bytes& Get() const { return hash_; }

private:
    Bytes hash_;
};

void AddParts(Chain& chain, const InputFile& file, int64_t offset, ReadPart read_part) {
    std::vector<uint8_t> block;
    while (offset < file.GetSize()) {
        const auto head = file.ReadAt(offset, HEAD_SIZE);
        const Part part = std::ssize(head) == HEAD_SIZE ? read_part(head) : Part();
        const int64_t end = part.size < file.GetSize() - offset ? offset + part.size : file.GetSize();
        for (; !part.is_note && offset < end; offset += std::ssize(block)) {
            block = file.ReadAt(offset, std::min(BLOCK_SIZE, static_cast<size_t>(end - offset)));
            if (block.empty()) return;  // the file has just become shorter
            chain.Add(block);
        }
        offset = end;
    }
}

}  // namespace

Bytes GetContentHash(const std::filesystem::path& path) {
    const Mime mime = GetMime(path);
    if (Contains(VIDEO, mime) || Contains(AUDIO, mime)) return GetFFMPEGContentHash(path);
    Chain chain;
    if (mime == IMAGE_TIFF) {
        ReadTIFFData(path, [&](std::span<const uint8_t> data) { chain.Add(data); });
        return chain.Get();
    }
    const InputFile file(path);
    switch (mime) {
        case IMAGE_JPEG: {
            const auto orientation = static_cast<uint8_t>(FindExifOrientation(file));
            chain.Add({&orientation, 1});
            AddParts(chain, file, 2, ReadJPEGPart);
            break;
        }
        case IMAGE_PNG:
        case IMAGE_APNG:
            AddParts(chain, file, 8, ReadPNGPart);
            break;
        case IMAGE_WEBP:
            AddParts(chain, file, 12, ReadWebPPart);
            break;
        default:
            break;
    }
    return chain.Get();
}

}  // namespace tarvel
