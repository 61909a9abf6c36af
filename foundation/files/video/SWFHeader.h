#pragma once

#include <cstdint>
#include <filesystem>
#include <span>

namespace tarvel {

// The header of a Flash file. Lengths are in pixels.
struct SWFHeader {
    bool compressed = false;
    int version = 0;
    int64_t size = 0;  // as the file claims
    int xmin = 0, xmax = 0, ymin = 0, ymax = 0;
    int width = 0, height = 0;
    int fps = 0;
    int frames = 0;

    // Reads and unpacks only the first few bytes, whatever size the file claims. Throws MimeException.
    static SWFHeader parse(const std::filesystem::path& path);
    static SWFHeader parse(std::span<uint8_t> start_of_file);
};

}  // namespace tarvel
