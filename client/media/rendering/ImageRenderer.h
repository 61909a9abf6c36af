#pragma once

#include <atomic>
#include <memory>

#include "client/media/rendering/ViewerResize.h"
#include "client/media/results/FileInfoManager.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

class ClientFilesManager;

// One still image of the library, decoded whole. RenderedImageCache makes it and has a worker load it. Thread-safe.
class ImageRenderer {
public:
    // The file store and the options must outlive this object.
    ImageRenderer(FileInfoManager file_info, ClientFilesManager& files, const ClientOptions& options);

    // Finds and decodes the file, and returns when it is ready. An error is shown; the renderer is then ready with one
    // transparent pixel.
    void Load();

    bool IsReady() const { return ready_; }
    bool HasFailed() const { return ready_ && failed_; }
    bool IsDriveAway() const { return ready_ && is_drive_away_; }  // why it has failed: another one may succeed later

    // Only once it is ready. The second gives the part `visible` of the image zoomed to `target`.
    PixelArray GetPixels() const;
    PixelArray GetPixels(Resolution target, PixelRect visible) const;

    int64_t GetEstimatedMemoryFootprint() const;
    const Hash& GetHash() const { return file_info_.hash; }
    std::optional<int64_t> GetNumFrames() const { return file_info_.num_frames; }
    Resolution GetResolution() const { return {file_info_.width.value_or(0), file_info_.height.value_or(0)}; }

private:
    const FileInfoManager file_info_;
    ClientFilesManager& files_;
    const ClientOptions& options_;

    Mutex load_lock_;  // held while the file is decoded; only workers take it
    std::atomic<bool> ready_{false};
    // Written before ready_ is set, constant afterwards.
    PixelArray pixels_;
    bool failed_ = false;
    bool is_drive_away_ = false;
};

using ImageRendererPtr = std::shared_ptr<ImageRenderer>;

}  // namespace tarvel::client
