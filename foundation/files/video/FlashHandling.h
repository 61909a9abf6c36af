#pragma once

#include <cstdint>
#include <filesystem>

#include "foundation/files/images/PixelArray.h"

namespace tarvel {

struct FlashProperties {
    Resolution resolution;
    int64_t duration = 0;  // milliseconds
    int64_t num_frames = 0;
};

// By the file's header. Throws MimeException for a header that cannot be read and for a frame rate of 0.
FlashProperties GetFlashProperties(const std::filesystem::path& path);

// Draws one page into a PNG file with the program swfrender of the installation's bin folder. Throws when that is
// missing or fails, and when it is not done within 60 seconds.
void RenderPageToFile(const std::filesystem::path& path, const std::filesystem::path& output, int page);

}  // namespace tarvel
