#include "client/media/rendering/ImageRenderer.h"

#include "client/media/places/KnownTroubles.h"
#include "client/media/rendering/TarvelBitmap.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

ImageRenderer::ImageRenderer(FileInfoManager file_info, ClientFilesManager& files, const ClientOptions& options)
    : file_info_(std::move(file_info)), files_(files), options_(options) {}

void ImageRenderer::Load() {
    Lock lock(load_lock_);
    if (ready_) return;
    static KnownTroubles drives;  // one that is away fails each picture, and those that are loaded ahead
    const std::string drive = files_.GetLocation(FileStoreFolders::GetFilePrefix(file_info_.hash)).string();
    bool is_known = false;
    const auto load = [&] {
        try {
            pixels_ = LoadPixelArray(files_.GetFilePath(file_info_.hash, file_info_.mime), file_info_.mime, options_);
            drives.IsNew(drive, "");
        } catch (const DirectoryMissingException&) {
            is_known = !drives.IsNew(drive, "away");
            throw;
        }
    };
    failed_ = !ReportErrors(load, [&] { is_known ? PrintException() : ShowException(); });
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
