#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>

#include "foundation/files/images/PixelArray.h"

namespace tarvel {

struct TIFFHeader {
    Resolution resolution;
    double decoded_size = 0;  // bytes
};

// No value for a file without a readable header.
std::optional<TIFFHeader> ReadTIFFHeader(const std::filesystem::path& path);

// Decodes the first page. Throws MimeException. `prefer_rgba_reader` leaves the conversion of the samples to libtiff
// where it can, which is less exact.
PixelArray DecodeTIFF(const std::filesystem::path& path, bool prefer_rgba_reader);

// Hands out the stored data of all pages, piece by piece, as it is in the file. Throws MimeException.
void ReadTIFFData(const std::filesystem::path& path, const std::function<void(std::span<const uint8_t>)>& take);

}  // namespace tarvel
