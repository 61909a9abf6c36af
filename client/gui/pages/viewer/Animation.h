#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "client/gui/pages/viewer/MediaWindow.h"
#include "client/media/lists/Media.h"
#include "client/media/rendering/RasterContainerVideo.h"

namespace tarvel::client {

// Plays an animation or a video. Frames are decoded at the size at which they are shown, but no larger than the file's.
class Animation : public MediaWindow {
public:
    struct Status {
        int64_t frame_index = 0;
        std::optional<double> timestamp_ms;
        bool paused = false;
        std::optional<FrameBuffer::Indices> buffer;

        bool operator==(const Status&) const = default;
    };

    // While the status may change, `show_status` is called on each tick of the animation timer.
    Animation(wxWindow* parent, GUIContext& context, std::function<void()> begin_drag,
              std::function<void()> show_status);

    void SetMedia(MediaSingletonPtr media, bool start_paused);
    void SetNoneMedia() { SetMedia(nullptr, true); }

    void Play();
    void Pause() { paused_ = true; }
    void PausePlay() { paused_ ? Play() : Pause(); }
    bool IsPlaying() const { return !paused_; }
    // Whether nothing changes until the user does something.
    bool IsAtRest() const;
    bool HasPlayedOnceThrough() const { return played_once_through_; }  // also when the file cannot be played

    int64_t CurrentFrame() const { return frame_index_; }
    int64_t GetNumFrames() const { return num_frames_; }
    bool IsCurrentFrameDrawn() const { return frame_drawn_ && image_is_current_; }
    void GotoFrame(int64_t index);  // pauses; does nothing before the file has been opened
    Status GetAnimationBarStatus() const;

private:
    void Draw(wxDC& dc) override;
    void OnPlaced(bool resized) override;
    void EventMouse(wxMouseEvent& event) override;
    void TIMERAnimationUpdate() override;

    void UpdateRenderer(double now);
    int64_t GetFrameAfter(double seconds) const;  // of playing
    void TryNextRenderer(double now);
    void AdvanceFrame(double now);
    void TakeFrame(double now);
    void ShowFrame(TarvelBitmapPtr frame);

    const std::function<void()> begin_drag_;
    const std::function<void()> show_status_;
    MediaSingletonPtr media_;
    int64_t num_frames_ = 1;
    int64_t frame_index_ = 0;
    bool frame_drawn_ = false;
    bool paused_ = true;
    bool played_once_through_ = false;
    double next_frame_due_at_ = 0;

    std::unique_ptr<RasterContainerVideo> renderer_;
    // Renders at the new size after a zoom, while the player goes on with the frames of renderer_. It starts
    // ahead of the player and replaces renderer_ once it has the frame that is due.
    std::unique_ptr<RasterContainerVideo> next_renderer_;
    double next_renderer_sought_at_ = 0;
    double lead_ = 0;  // of next_renderer_ over the player, in seconds
    // When a renderer for the current size is to be made. The delay keeps a held arrow key or the resizing of the
    // window from starting a decoder for every step.
    std::optional<double> renderer_due_at_;
    double media_set_at_ = 0;
    bool painted_ = false;  // before that, a new viewer does not have its size yet

    TarvelBitmapPtr frame_;
    ScreenImage image_;  // the visible part of frame_, made when it is painted
    bool image_is_current_ = false;
};

}  // namespace tarvel::client
