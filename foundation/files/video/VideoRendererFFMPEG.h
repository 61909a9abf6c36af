#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>

#include "foundation/base/model/Mimes.h"
#include "foundation/files/images/PixelArray.h"

namespace tarvel {

class ChildProcess;

// The frames of a video or animated picture, decoded by a running ffmpeg. For one thread at a time.
class VideoRendererFFMPEG {
public:
    enum class PixelFormat { RGB24, RGBA };

    // Duration in milliseconds. Nothing runs until the first frame is asked for.
    VideoRendererFFMPEG(std::filesystem::path path, Mime mime, std::optional<int64_t> duration,
                        std::optional<int64_t> num_frames, Resolution target,
                        PixelFormat pixel_format = PixelFormat::RGB24);
    ~VideoRendererFFMPEG();

    // The next frame; after the last one the first again. A video that ends too early repeats its last frame. Throws
    // when not a single frame can be decoded.
    PixelArray read_frame();

    // The frame that read_frame gives next.
    void set_position(int64_t frame);

    // After a jump, the last key frame before the position, which takes a fraction of the time that read_frame needs.
    // Leaves the position as it is. Returns a null array when there is no such frame or the renderer is running
    // already.
    PixelArray ReadKeyFrame();

    void skip_frames(int64_t count);

    // Goes on from the given frame with a new ffmpeg.
    void initialize(int64_t start_frame);

    // Ends ffmpeg. read_frame then gives the last frame again.
    void Stop();

private:
    // ffmpeg cannot seek in animated pictures: the frames before the wanted one are decoded and thrown away.
    bool CanSeek() const { return mime_ != IMAGE_APNG && mime_ != IMAGE_GIF; }
    void Start();
    void StartProcess(std::vector<std::string> input_options, const std::vector<std::string>& output_options);
    bool ReadOneFrame();  // into last_frame_; false at the end

    const std::filesystem::path path_;
    const Mime mime_;
    const int64_t num_frames_;
    const Resolution target_;
    const PixelFormat pixel_format_;
    const double fps_;
    const bool has_known_rate_;
    std::unique_ptr<ChildProcess> process_;
    bool start_pending_ = false;
    int64_t position_ = 0;
    PixelArray last_frame_;
};

}  // namespace tarvel
