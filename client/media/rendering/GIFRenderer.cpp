#include "client/media/rendering/GIFRenderer.h"

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/GIFReader.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/files/images/PictureReader.h"
#include "foundation/files/video/VideoRendererFFMPEG.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

GIFRenderer::GIFRenderer(std::filesystem::path path, int64_t num_frames, Resolution target, bool allow_video_decoder)
    : path_(std::move(path)),
      num_frames_(std::max<int64_t>(num_frames, 1)),
      target_(target),
      allow_video_decoder_(allow_video_decoder) {}

GIFRenderer::~GIFRenderer() = default;

PixelArray GIFRenderer::read_frame() {
    if (!video_decoder_) DecodeNext();
    return video_decoder_ ? video_decoder_->read_frame() : ResizePixelArray(last_frame_, target_);
}

void GIFRenderer::set_position(int64_t index) {
    if (index < next_index_) next_index_ = 0;
    // Each frame is drawn over those before it, so none can be skipped.
    while (!video_decoder_ && next_index_ != index % num_frames_) {
        CheckIfThreadShuttingDown();
        DecodeNext();
    }
    if (video_decoder_) video_decoder_->set_position(index);
}

void GIFRenderer::DecodeNext() {
    std::optional<PixelArray> frame;
    try {
        if (next_index_ == 0) reader_ = std::make_unique<GIFReader>(path_);
        if (reader_) frame = reader_->ReadFrame();
    } catch (const MimeException&) {
    }
    next_index_ = (next_index_ + 1) % num_frames_;
    if (frame) {
        last_frame_ = *frame;
        return;
    }
    reader_.reset();
    if (last_frame_) return;
    if (!allow_video_decoder_) throw MimeException(MALFORMED_IMAGE);
    video_decoder_ = std::make_unique<VideoRendererFFMPEG>(path_, IMAGE_GIF, std::nullopt, num_frames_, target_,
                                                           VideoRendererFFMPEG::PixelFormat::RGBA);
}

}  // namespace tarvel::client
