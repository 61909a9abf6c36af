#include "foundation/files/images/ExifOrientation.h"

#include "foundation/files/reading/ByteReader.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel {

std::optional<int> ReadExifOrientation(std::span<const uint8_t> segment) {
    constexpr std::string_view signature{"Exif\0\0", 6};
    if (segment.size() < 14 || !std::ranges::equal(segment.first(6), signature)) return {};
    const auto tiff = segment.subspan(6);
    const bool big_endian = tiff[0] == 'M';
    if (tiff[0] != tiff[1] || (tiff[0] != 'M' && tiff[0] != 'I')) return {};

    const auto read = [&](size_t offset, int size) { return ReadNumber(tiff, offset, size, big_endian); };
    const uint32_t directory = read(4, 4);
    const uint32_t num_entries = read(directory, 2);
    for (size_t entry = size_t{directory} + 2, i = 0; i < num_entries && entry + 12 <= tiff.size(); ++i, entry += 12) {
        if (read(entry, 2) != 274) continue;
        const uint32_t orientation = read(entry + 8, 2);
        return orientation >= 1 && orientation <= 8 ? static_cast<int>(orientation) : 1;
    }
    return 1;
}

int FindExifOrientation(const InputFile& jpeg) {
    constexpr int MAX_SEGMENTS = 64;  // cameras write theirs first
    int64_t offset = 2;
    for (int i = 0; i < MAX_SEGMENTS; ++i) {
        const auto head = jpeg.ReadAt(offset, 4);
        const uint32_t marker = ReadNumber(head, 0, 2, true);
        const uint32_t size = ReadNumber(head, 2, 2, true);  // with itself
        const bool is_note = (marker >= 0xFFE0 && marker <= 0xFFEF) || marker == 0xFFFE;
        if (!is_note || size < 2) break;
        if (marker == 0xFFE1) {
            if (auto orientation = ReadExifOrientation(jpeg.ReadAt(offset + 4, size - 2))) return *orientation;
        }
        offset += 2 + int64_t{size};
    }
    return 1;
}

}  // namespace tarvel
