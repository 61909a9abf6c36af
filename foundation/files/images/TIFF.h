#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "foundation/files/images/PixelArray.h"

namespace tarvel {

class PictureReader;

struct TIFFHeader {
    Resolution resolution;
    double decoded_size = 0;  // bytes
    bool has_more_pages = false;
};

// No value for a file without a readable header.
std::optional<TIFFHeader> ReadTIFFHeader(const std::filesystem::path& path);

// Returns a reader that decodes the first page row by row, which takes little memory unless it is stored in one piece.
// Null for a picture with tiles, planes or an alpha channel, and for rare kinds. Throws MimeException.
std::unique_ptr<PictureReader> OpenTIFFStrips(const std::filesystem::path& path);

// Decodes the first page whole. Call ReadTIFFHeader before. Throws MimeException. `prefer_rgba_reader` leaves the
// conversion of the samples to libtiff where it can, which is less exact.
PixelArray DecodeTIFF(const std::filesystem::path& path, bool prefer_rgba_reader);

// Hands out the stored data of all pages, piece by piece, as it is in the file. Throws MimeException.
void ReadTIFFData(const std::filesystem::path& path, const std::function<void(std::span<const uint8_t>)>& take);

}  // namespace tarvel
