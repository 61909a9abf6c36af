#include "foundation/files/ExifOrientation.h"

#include "foundation/files/ByteReader.h"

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

}  // namespace tarvel
