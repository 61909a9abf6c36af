#pragma once

#include <filesystem>
#include <memory>

#include "foundation/files/images/PixelArray.h"

namespace tarvel {
class GIFReader;
class VideoRendererFFMPEG;
}  // namespace tarvel

namespace tarvel::client {

// The frames of an animated GIF at a target size, with their transparency. For one thread at a time.
//
// The GIF library decodes them. A file whose first frame it rejects goes to the video decoder, if that is allowed.
class GIFRenderer {
public:
    GIFRenderer(std::filesystem::path path, int64_t num_frames, Resolution target, bool allow_video_decoder);
    ~GIFRenderer();

    // The next frame; after the last one the first again. A damaged or missing frame repeats the one before it. Throws
    // when not a single frame can be decoded.
    PixelArray read_frame();
    void set_position(int64_t index);  // of the frame that read_frame returns next

private:
    void DecodeNext();

    const std::filesystem::path path_;
    const int64_t num_frames_;
    const Resolution target_;
    const bool allow_video_decoder_;

    int64_t next_index_ = 0;
    std::unique_ptr<GIFReader> reader_;  // null after a frame that it could not read
    PixelArray last_frame_;              // at the file's own size
    std::unique_ptr<VideoRendererFFMPEG> video_decoder_;
};

}  // namespace tarvel::client
