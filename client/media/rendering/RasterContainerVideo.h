#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "client/media/rendering/FrameBuffer.h"
#include "client/media/results/FileInfoManager.h"

namespace tarvel {
class Workers;
}

namespace tarvel::client {

class ClientFilesManager;

// A file's frames at the size at which they are shown: never larger than the file's own.
class RasterContainer {
public:
    const Hash& GetHash() const { return file_info_.hash; }
    std::pair<Hash, Resolution> GetKey() const { return {GetHash(), target_}; }
    Resolution GetResolution() const { return {file_info_.width.value_or(0), file_info_.height.value_or(0)}; }
    Resolution GetSize() const { return target_; }  // of the frames
    bool IsScaled() const { return target_ != GetResolution(); }

protected:
    RasterContainer(FileInfoManager file_info, std::optional<Resolution> target);

    const FileInfoManager file_info_;
    Resolution target_;
};

// The frames of an animation or a video. A worker renders them into a window around the frame that the player shows:
//
//     RasterContainerVideo video(media.GetFileInfoManager(), size);
//     video.Start(workers, files, options, first_frame);
//     if (video.HasFrame(index)) Draw(video.GetFrame(index));  // on each tick
//
// For one thread, usually the GUI thread; no call waits for the disk or the decoder. Destroying it stops the worker.
class RasterContainerVideo : public RasterContainer {
public:
    explicit RasterContainerVideo(FileInfoManager file_info, std::optional<Resolution> target = {});
    ~RasterContainerVideo() { Stop(); }
    RasterContainerVideo(const RasterContainerVideo&) = delete;
    RasterContainerVideo& operator=(const RasterContainerVideo&) = delete;

    // Call it once, before the operations below. The file store must outlive the workers.
    void Start(Workers& workers, ClientFilesManager& files, const ClientOptions& options, int64_t first_frame = 0);
    void Stop();

    bool IsInitialised() const;  // the file was found and the frames' durations are known
    // The file is missing or cannot be decoded. The error is shown, and no more frames will come.
    bool HasFailed() const;
    bool IsDriveAway() const;  // why it has failed: another one may succeed later

    void GetReadyForFrame(int64_t index);
    bool HasFrame(int64_t index) const;
    TarvelBitmapPtr GetFrame(int64_t index);  // throws DataMissing unless HasFrame; gets ready for the next one
    // A picture to show until the wanted frame is there, while the user drags along the scanbar and jumps on before any
    // frame is decoded: the newest that was wanted, or the key frame before it. Null if there is none since the last
    // call.
    TarvelBitmapPtr TakeInterimFrame();
    std::optional<FrameBuffer::Indices> GetBufferIndices() const;

    // In milliseconds.
    double GetDuration(int64_t index) const;
    double GetTimestampMS(int64_t index) const;
    double GetTotalDuration() const { return GetTimestampMS(num_frames_); }

    int64_t GetNumFrames() const { return num_frames_; }
    bool CanHaveVariableFramerate() const { return Contains(IMAGES, file_info_.mime); }

private:
    struct Shared;

    const int64_t num_frames_;
    const double duration_;
    std::shared_ptr<Shared> shared_;  // with the worker
};

}  // namespace tarvel::client
