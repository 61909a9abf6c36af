#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "foundation/files/images/PixelArray.h"

namespace tarvel {

// The frames of a GIF in order, each drawn over the ones before it as the file says. For one thread at a time.
class GIFReader {
public:
    // Throws MimeException when the file cannot be opened or claims too many pixels.
    explicit GIFReader(const std::filesystem::path& path);
    ~GIFReader();

    Resolution GetResolution() const;

    // The whole picture after the next frame; no value after the last frame. Throws MimeException for a damaged frame.
    std::optional<PixelArray> ReadFrame();

    // Passes the next frame without decoding it and returns the milliseconds that it asks for (0 for none); no value
    // after the last frame. Frames read later lack what a skipped one would have drawn.
    std::optional<int> SkipFrame();

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace tarvel
