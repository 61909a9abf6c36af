#pragma once

#include <filesystem>
#include <optional>

#include "foundation/files/images/PixelArray.h"

namespace tarvel {

struct TIFFHeader {
    Resolution resolution;
    double decoded_size = 0;  // bytes
    // Whether OpenCV gives colours that are multiplied by the alpha channel: because the file holds them so, or because
    // libtiff does it, as it does with samples of 8 bits.
    bool weighted = false;
    // Interleaved RGB, RGBA or plain grey. OpenCV misreads the other kinds, some as uninitialised memory.
    bool suits_opencv = false;
};

// No value for a file without a readable header.
std::optional<TIFFHeader> ReadTIFFHeader(const std::filesystem::path& path);

// By libtiff alone, which reads kinds that OpenCV rejects. Throws MimeException.
PixelArray DecodeTIFF(const std::filesystem::path& path);

}  // namespace tarvel
