#pragma once

#include <filesystem>
#include <optional>

#include "foundation/files/PixelArray.h"

namespace tarvel {

struct TIFFHeader {
    Resolution resolution;
    double decoded_size = 0;  // bytes
};

// No value for a file without a readable header.
std::optional<TIFFHeader> ReadTIFFHeader(const std::filesystem::path& path);

// By libtiff alone, which reads kinds that OpenCV rejects. Throws MimeException.
PixelArray DecodeTIFF(const std::filesystem::path& path);

}  // namespace tarvel
