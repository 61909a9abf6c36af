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
    // This is true when OpenCV returns premultiplied alpha, because the file stores it so or because libtiff converts
    // 8-bit samples.
    bool weighted = false;
    // Interleaved RGB, RGBA or plain grey. OpenCV misreads the other kinds, some as uninitialised memory.
    bool suits_opencv = false;
};

// No value for a file without a readable header.
std::optional<TIFFHeader> ReadTIFFHeader(const std::filesystem::path& path);

// Decodes with libtiff, which reads variants that OpenCV rejects. Throws MimeException.
PixelArray DecodeTIFF(const std::filesystem::path& path);

// Hands out the stored data of all pages, piece by piece, as it is in the file. Throws MimeException.
void ReadTIFFData(const std::filesystem::path& path, const std::function<void(std::span<const uint8_t>)>& take);

}  // namespace tarvel
