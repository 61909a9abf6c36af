#include "client/media/rendering/RasterContainerVideo.h"

#include <cstdlib>

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/media/rendering/GIFRenderer.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/files/video/VideoRendererFFMPEG.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

constexpr int64_t USUAL_KEY_FRAME_DISTANCE = 250;  // at most, in frames

}  // namespace

RasterContainer::RasterContainer(FileInfoManager file_info, std::optional<Resolution> target)
    : file_info_(std::move(file_info)), target_(target.value_or(GetResolution())) {
    const Resolution own = GetResolution();
    if (target_.width <= 0 || target_.height <= 0) target_ = {100, 100};
    if (own.width > 0 && own.height > 0 && (target_.width > own.width || target_.height > own.height)) target_ = own;
}

struct RasterContainerVideo::Shared {
    explicit Shared(FrameBuffer frames) : buffer(std::move(frames)) {}

    // The worker's loop. It decodes without the lock, so that a slow seek never holds the GUI thread.
    template <class Renderer>
    void Render(Renderer& renderer, int64_t num_frames) {
        int64_t position = 0;
        bool jumped = false;
        bool hurries = false;  // the player jumps on before the frames are there
        while (const auto index = WaitForWork(position)) {
            if (*index != position) {
                jumped = true;
                // Key frames come quickest, but those of near positions are all the same one.
                const bool wants_key_frame = hurries && std::abs(*index - position) > USUAL_KEY_FRAME_DISTANCE;
                renderer.set_position(*index);
                position = *index;
                if constexpr (requires { renderer.ReadKeyFrame(); }) {
                    if (wants_key_frame) {
                        SetInterimFrame(renderer.ReadKeyFrame());
                        continue;  // the player may have jumped on
                    }
                }
            }
            const PixelArray pixels = renderer.read_frame();
            position = (*index + 1) % num_frames;
            hurries = !Store(*index, pixels) && jumped;
            if (hurries) SetInterimFrame(pixels);
            jumped = false;
        }
    }

    // Returns whether the player still wants it.
    bool Store(int64_t index, const PixelArray& pixels) {
        TarvelBitmapPtr frame = GenerateTarvelBitmapFromPixelArray(pixels, false);
        Lock held(lock);
        if (stopped) return false;
        interim_frame = nullptr;
        buffer.Store(index, std::move(frame));
        return buffer.Find(index) != nullptr;
    }

    void SetInterimFrame(const PixelArray& pixels) {
        if (!pixels) return;
        TarvelBitmapPtr frame = GenerateTarvelBitmapFromPixelArray(pixels, false);
        Lock held(lock);
        if (!stopped) interim_frame = std::move(frame);
    }

    std::optional<int64_t> WaitForWork(int64_t position) {
        Lock held(lock);
        while (!stopped && !TG::view_shutdown) {
            if (const auto index = buffer.ChooseNext(position)) return index;
            changed.WaitFor(lock, 1);
        }
        return std::nullopt;
    }

    // Returns whether the error is to be shown. A container that was replaced leaves that to its successor.
    bool Fail() {
        Lock held(lock);
        failed = true;
        return !stopped;
    }

    void Initialise(const std::vector<int>& durations) {
        Lock held(lock);
        for (int duration : durations) frame_ends.push_back(duration + (frame_ends.empty() ? 0 : frame_ends.back()));
        initialised = true;
    }

    Mutex lock;
    Condition changed;
    FrameBuffer buffer GUARDED_BY(lock);
    TarvelBitmapPtr interim_frame GUARDED_BY(lock);
    std::vector<int64_t> frame_ends GUARDED_BY(lock);  // milliseconds; only animated pictures have them
    bool stopped GUARDED_BY(lock) = false;
    std::atomic<bool> initialised{false};
    std::atomic<bool> failed{false};
    std::atomic<bool> is_drive_away{false};
};

RasterContainerVideo::RasterContainerVideo(FileInfoManager file_info, std::optional<Resolution> target)
    : RasterContainer(std::move(file_info), target),
      num_frames_(std::max<int64_t>(file_info_.num_frames.value_or(0), 1)),
      duration_(static_cast<double>(std::max<int64_t>(file_info_.duration.value_or(0), 1))) {}

void RasterContainerVideo::Start(Workers& workers, ClientFilesManager& files, const ClientOptions& options,
                                 int64_t first_frame) {
    const auto report_invalid = [this](std::string_view what) {
        ShowText(
            fmt::format("The file with hash {}, had an invalid {}.\n\nYou may wish to try regenerating its metadata "
                        "through the advanced mode right-click menu.",
                        GetHash().ToHex(), what));
    };
    if (file_info_.duration.value_or(0) <= 0) report_invalid("duration");
    if (file_info_.num_frames.value_or(0) <= 0) report_invalid("number of frames");

    const int64_t memory = options.GetInteger("video_buffer_size_mb") << 20;
    shared_ = std::make_shared<Shared>(FrameBuffer(num_frames_, duration_, target_, memory));
    GetReadyForFrame(std::clamp<int64_t>(first_frame, 0, num_frames_ - 1));

    const auto render = [shared = shared_, &files, info = file_info_, target = target_, num_frames = num_frames_,
                         allow_video_decoder = !options.GetBoolean("disable_cv_for_gifs")] {
        const auto play = [&] {
            std::filesystem::path path;
            if (!files.ReadToShow(info.hash, [&] { path = files.GetFilePath(info.hash, info.mime); })) {
                shared->is_drive_away = true;
                shared->Fail();
                return;
            }
            if (info.mime == IMAGE_GIF) {
                std::vector<int> durations;
                LogErrors([&] { durations = GetGIFFrameDurations(path); });  // else the average serves
                shared->Initialise(durations);
                GIFRenderer renderer(path, num_frames, target, allow_video_decoder);
                shared->Render(renderer, num_frames);
            } else {
                using Format = VideoRendererFFMPEG::PixelFormat;
                std::vector<int> durations;
                if (info.mime == IMAGE_APNG) LogErrors([&] { durations = GetAPNGFrameDurations(path); });
                shared->Initialise(durations);
                VideoRendererFFMPEG renderer(path, info.mime, info.duration, num_frames, target,
                                             info.mime == IMAGE_APNG ? Format::RGBA : Format::RGB24);
                shared->Render(renderer, num_frames);
            }
        };
        ReportErrors(play, [&] {
            if (shared->Fail()) ShowException();
        });
    };
    try {
        workers.CallToThreadLongRunning("render video", render);
    } catch (const ShutdownException&) {
    }
}

void RasterContainerVideo::Stop() {
    if (!shared_) return;
    Lock lock(shared_->lock);
    shared_->stopped = true;
    shared_->buffer.Clear();
    shared_->interim_frame = nullptr;
    shared_->changed.NotifyAll();
}

bool RasterContainerVideo::IsInitialised() const {
    return shared_->initialised;
}

bool RasterContainerVideo::HasFailed() const {
    return shared_->failed;
}

bool RasterContainerVideo::IsDriveAway() const {
    return shared_->is_drive_away;
}

void RasterContainerVideo::GetReadyForFrame(int64_t index) {
    Lock lock(shared_->lock);
    shared_->buffer.MoveTo(index);
    shared_->changed.NotifyAll();
}

bool RasterContainerVideo::HasFrame(int64_t index) const {
    Lock lock(shared_->lock);
    return shared_->buffer.Find(index) != nullptr;
}

TarvelBitmapPtr RasterContainerVideo::GetFrame(int64_t index) {
    TarvelBitmapPtr frame;
    {
        Lock lock(shared_->lock);
        frame = shared_->buffer.Find(index);
    }
    if (!frame) throw DataMissing(fmt::format("Frame {} is not rendered!", index));
    GetReadyForFrame((index + 1) % num_frames_);
    return frame;
}

TarvelBitmapPtr RasterContainerVideo::TakeInterimFrame() {
    Lock lock(shared_->lock);
    return std::exchange(shared_->interim_frame, nullptr);
}

std::optional<FrameBuffer::Indices> RasterContainerVideo::GetBufferIndices() const {
    Lock lock(shared_->lock);
    return shared_->buffer.GetIndices();
}

double RasterContainerVideo::GetDuration(int64_t index) const {
    return GetTimestampMS(index + 1) - GetTimestampMS(index);
}

// Frames without a duration of their own, as in a GIF with fewer frames than recorded, take the average.
double RasterContainerVideo::GetTimestampMS(int64_t index) const {
    Lock lock(shared_->lock);
    const int64_t known = std::clamp<int64_t>(index, 0, std::ssize(shared_->frame_ends));
    return static_cast<double>(known > 0 ? shared_->frame_ends[known - 1] : 0) +
           static_cast<double>(index - known) * duration_ / static_cast<double>(num_frames_);
}

}  // namespace tarvel::client
