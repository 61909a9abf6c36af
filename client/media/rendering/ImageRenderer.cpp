#include "client/media/rendering/ImageRenderer.h"

#include "client/media/rendering/TarvelBitmap.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

ImageRenderer::ImageRenderer(FileInfoManager file_info, ClientFilesManager& files, const ClientOptions& options)
    : file_info_(std::move(file_info)), files_(files), options_(options) {}

void ImageRenderer::Load() {
    Lock lock(load_lock_);
    if (ready_) return;
    const auto load = [&] {
        pixels_ = LoadPixelArray(files_.GetFilePath(file_info_.hash, file_info_.mime), file_info_.mime, options_);
    };
    failed_ = !ReportErrors([&] { is_drive_away_ = !files_.ReadToShow(file_info_.hash, load); }) || is_drive_away_;
    if (failed_) pixels_ = {{1, 1}, 4, AllocateEmptyPixels(4)};
    ready_ = true;
}

PixelArray ImageRenderer::GetPixels() const {
    if (!ready_) throw DataMissing("The image is not loaded yet!");
    return pixels_;
}

PixelArray ImageRenderer::GetPixels(Resolution target, PixelRect visible) const {
    PixelArray pixels = GetPixels();
    // One source pixel would be enlarged to the whole target, however little of it is visible.
    if (failed_)
        return ResizePixelArrayForMediaViewer(file_info_.mime, pixels, {visible.width, visible.height}, options_);
    return ResizePixelArrayForMediaViewer(file_info_.mime, pixels, target, visible, options_);
}

int64_t ImageRenderer::GetEstimatedMemoryFootprint() const {
    if (ready_) return static_cast<int64_t>(pixels_.size());
    return int64_t{3} * GetResolution().width * GetResolution().height;
}

}  // namespace tarvel::client
