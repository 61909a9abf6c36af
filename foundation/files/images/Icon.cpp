#include "foundation/base/Exceptions.h"
#include "foundation/files/images/PictureReader.h"
#include "foundation/files/reading/ByteReader.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel {

namespace {

constexpr int MAX_ICON_SIDE = 8192;           // real ones end at 1024
constexpr size_t MAX_ENTRY_SIZE = 512 << 20;  // bytes

struct IconEntry {
    int64_t offset = 0;
    size_t size = 0;
    bool png = false;
    Resolution resolution;
    uint32_t depth = 0;  // bits a pixel
};

uint32_t Read(std::span<const uint8_t> bytes, size_t offset, int size) {
    return ReadNumber(bytes, offset, size, false);
}

bool IsPNG(std::span<const uint8_t> bytes) {
    return ReadNumber(bytes, 0, 4, true) == 0x89504E47;
}

// The directory's sizes are often wrong, and end at 256; the pictures themselves tell.
IconEntry ReadEntry(const InputFile& file, std::span<const uint8_t> entry) {
    IconEntry result;
    result.size = Read(entry, 8, 4);
    result.offset = Read(entry, 12, 4);
    const auto head = file.ReadAt(result.offset, 26);
    result.png = IsPNG(head);
    if (result.png) {
        result.resolution = {static_cast<int>(ReadNumber(head, 16, 4, true) & INT32_MAX),
                             static_cast<int>(ReadNumber(head, 20, 4, true) & INT32_MAX)};
        result.depth = 32;
    } else if (Read(head, 0, 4) >= 40) {
        // The height counts the mask, too.
        result.resolution = {static_cast<int>(Read(head, 4, 4) & INT32_MAX),
                             static_cast<int>(Read(head, 8, 4) & INT32_MAX) / 2};
        result.depth = Read(head, 14, 2);
    }
    const auto [width, height] = result.resolution;
    if (width > MAX_ICON_SIDE || height > MAX_ICON_SIDE) result.resolution = {};
    return result;
}

PixelArray DecodePNG(std::span<const uint8_t> bytes) {
    PNGReader reader(bytes);
    return ReadPicture(reader);
}

// An uncompressed bitmap without its file header, bottom row first, followed by a mask of 1 for transparent pixels.
PixelArray DecodeBitmap(const IconEntry& entry, std::span<const uint8_t> bytes) {
    const auto [width, height] = entry.resolution;
    const uint32_t depth = entry.depth;
    const bool known = depth == 1 || depth == 4 || depth == 8 || depth == 24 || depth == 32;
    if (!known || Read(bytes, 16, 4) != 0) throw MimeException(MALFORMED_IMAGE);

    const uint32_t header_size = Read(bytes, 0, 4);
    uint32_t num_colors = 0;
    if (depth <= 8) {
        num_colors = Read(bytes, 32, 4);
        if (num_colors == 0 || num_colors > 1u << depth) num_colors = 1u << depth;
    }
    const size_t stride = (size_t{depth} * width + 31) / 32 * 4;
    const size_t mask_stride = (size_t(width) + 31) / 32 * 4;
    const size_t colors = header_size;
    const size_t pixels = colors + size_t{num_colors} * 4;
    const size_t mask = pixels + stride * height;
    if (mask > bytes.size() && !TruncatedImagesLoad()) throw MimeException(MALFORMED_IMAGE);

    const auto pixel_offset = [&](int x, int y) { return pixels + stride * (height - 1 - y) + size_t{depth} * x / 8; };
    bool has_alpha = false;
    if (depth == 32) {
        for (int y = 0; y < height && !has_alpha; ++y) {
            for (int x = 0; x < width && !has_alpha; ++x) has_alpha = Read(bytes, pixel_offset(x, y) + 3, 1) != 0;
        }
    }

    std::vector<uint8_t> result(size_t(width) * height * 4);
    uint8_t* out = result.data();
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x, out += 4) {
            size_t color = pixel_offset(x, y);
            if (depth <= 8) {
                const uint32_t shift = 8 - depth - (depth * static_cast<uint32_t>(x)) % 8;
                color = colors + size_t{4} * (Read(bytes, color, 1) >> shift & ((1u << depth) - 1));
            }
            for (int c = 0; c < 3; ++c) out[c] = static_cast<uint8_t>(Read(bytes, color + 2 - c, 1));
            const bool masked = Read(bytes, mask + mask_stride * (height - 1 - y) + x / 8, 1) >> (7 - x % 8) & 1;
            out[3] = has_alpha ? static_cast<uint8_t>(Read(bytes, color + 3, 1)) : masked ? 0 : 255;
        }
    }
    return MakePixelArrayFromRGBA(result.data(), entry.resolution);
}

}  // namespace

PixelArray DecodeIcon(const std::filesystem::path& path, PictureMemory& memory) {
    const InputFile file(path);
    const uint32_t count = Read(file.ReadAt(4, 2), 0, 2);
    const auto directory = file.ReadAt(6, size_t{count} * 16);
    IconEntry largest;
    const auto rank = [](const IconEntry& entry) {
        return std::pair(int64_t{entry.resolution.width} * entry.resolution.height, entry.depth);
    };
    for (size_t offset = 0; offset + 16 <= directory.size(); offset += 16) {
        const IconEntry entry = ReadEntry(file, std::span(directory).subspan(offset, 16));
        if (rank(entry) > rank(largest)) largest = entry;
    }
    if (rank(largest).first == 0) throw MimeException(MALFORMED_IMAGE);
    memory.Reserve(largest.resolution);
    const auto bytes = file.ReadAt(largest.offset, std::min(largest.size, MAX_ENTRY_SIZE));
    return largest.png ? DecodePNG(bytes) : DecodeBitmap(largest, bytes);
}

}  // namespace tarvel
