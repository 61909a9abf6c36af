#include "client/gui/pages/viewer/Animation.h"

#include <algorithm>

#include <wx/dc.h>

#include "client/core/options/LegacyOptions.h"
#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/Clock.h"
#include "foundation/files/images/ImageHandling.h"

namespace tarvel::client {

namespace {

// In seconds.
constexpr double SETTLING_TIME = 0.1;
constexpr double USUAL_LEAD = 1;                // mostly enough for a decoder to reach its first frame
constexpr double SECONDS_BETWEEN_ATTEMPTS = 1;  // to reach a drive that is away

}  // namespace

Animation::Animation(wxWindow* parent, GUIContext& context, std::function<void()> begin_drag,
                     std::function<void()> show_status)
    : MediaWindow(parent, context), begin_drag_(std::move(begin_drag)), show_status_(std::move(show_status)) {}

void Animation::SetMedia(MediaSingletonPtr media, bool start_paused) {
    media_ = std::move(media);
    renderer_ = nullptr;
    next_renderer_ = nullptr;
    frame_ = nullptr;
    image_ = {};
    frame_drawn_ = image_is_current_ = played_once_through_ = false;
    paused_ = start_paused;
    lead_ = USUAL_LEAD;
    num_frames_ = std::max<int64_t>(media_ ? media_->GetNumFrames().value_or(1) : 1, 1);
    const double start = std::clamp(context_.legacy_options().Load()->animation_start_position, 0.0, 1.0);
    frame_index_ = static_cast<int64_t>(static_cast<double>(num_frames_ - 1) * start);
    if (!media_) return StopTicks();

    const double now = GetNowPrecise();
    next_frame_due_at_ = now;
    renderer_due_at_ = now - std::exchange(media_set_at_, now) < SETTLING_TIME ? now + SETTLING_TIME : now;
    StartTicks();
    Refresh();
}

void Animation::Play() {
    paused_ = false;
    if (media_) StartTicks();
}

void Animation::GotoFrame(int64_t index) {
    if (!renderer_ || !renderer_->IsInitialised()) return;
    index = std::clamp<int64_t>(index, 0, num_frames_ - 1);
    if (index != frame_index_) {
        frame_index_ = index;
        frame_drawn_ = false;
        next_frame_due_at_ = GetNowPrecise();
        renderer_->GetReadyForFrame(index);
    }
    paused_ = true;
    StartTicks();
}

Animation::Status Animation::GetAnimationBarStatus() const {
    if (!renderer_ || !renderer_->IsInitialised()) return {frame_index_, std::nullopt, paused_, std::nullopt};
    return {frame_index_, renderer_->GetTimestampMS(frame_index_), paused_, renderer_->GetBufferIndices()};
}

void Animation::OnPlaced(bool resized) {
    if (!resized || !renderer_) return;
    renderer_due_at_ = GetNowPrecise() + SETTLING_TIME;
    StartTicks();
}

void Animation::UpdateRenderer(double now) {
    const auto [width, height] = media_->GetResolution();
    const Resolution shown = ToPixels(GetFullSize());
    const Resolution size{std::min(width, shown.width), std::min(height, shown.height)};
    next_renderer_ = nullptr;
    if (renderer_ && (renderer_->GetSize() == size || renderer_->HasFailed())) return;

    const bool plays_on = renderer_ && frame_ && !paused_;
    const int64_t first_frame = plays_on ? GetFrameAfter(lead_) : frame_index_;
    auto& renderer = plays_on ? next_renderer_ : renderer_;
    renderer = std::make_unique<RasterContainerVideo>(media_->GetMediaResult()->GetFileInfoManager(), size);
    renderer->Start(context_.workers(), context_.files(), context_.options(), first_frame);
    next_renderer_sought_at_ = now;
    if (!plays_on) frame_drawn_ = false;
}

int64_t Animation::GetFrameAfter(double seconds) const {
    int64_t count = 0;
    for (; seconds > 0 && count < num_frames_; ++count) {
        seconds -= renderer_->GetDuration((frame_index_ + count) % num_frames_) / 1000;
    }
    return (frame_index_ + count) % num_frames_;
}

void Animation::TryNextRenderer(double now) {
    if (next_renderer_->HasFrame(frame_index_) || next_renderer_->HasFailed() || renderer_->HasFailed()) {
        renderer_ = std::move(next_renderer_);
        renderer_->GetReadyForFrame(frame_index_);
        return;
    }
    const auto buffer = next_renderer_->GetBufferIndices();
    if (buffer && (frame_index_ - buffer->end + num_frames_) % num_frames_ < num_frames_ / 2) {
        // The player has passed all its frames. The next try gets more time than this one took.
        lead_ = 1.25 * (now - next_renderer_sought_at_);
        next_renderer_->GetReadyForFrame(GetFrameAfter(lead_));
        next_renderer_sought_at_ = now;
    }
}

void Animation::TIMERAnimationUpdate() {
    if (!media_ || !IsShownOnScreen()) return;
    const double now = GetNowPrecise();
    if (next_renderer_ && paused_) renderer_due_at_ = now;  // it is ahead of the frame that stays
    if (painted_ && renderer_due_at_ && now >= *renderer_due_at_) {
        renderer_due_at_.reset();
        UpdateRenderer(now);
    }
    if (renderer_) AdvanceFrame(now);
    show_status_();
    if (!IsAtRest()) return;
    StopTicks();
    if (!renderer_->IsDriveAway()) return;
    tasks_.CallLater(SECONDS_BETWEEN_ATTEMPTS, "load video again", [this, media = media_] {
        if (!media_ || media_ != media || !renderer_ || !renderer_->IsDriveAway()) return;
        renderer_ = nullptr;
        renderer_due_at_ = GetNowPrecise();
        StartTicks();
    });
}

bool Animation::IsAtRest() const {
    if (!renderer_ || next_renderer_ || renderer_due_at_) return false;
    if (renderer_->HasFailed()) return true;
    if (!paused_ || !frame_drawn_) return false;
    const auto buffer = renderer_->GetBufferIndices();
    return buffer && buffer->last_rendered == buffer->end;
}

void Animation::AdvanceFrame(double now) {
    if (frame_drawn_ && !paused_ && now >= next_frame_due_at_) {
        frame_index_ = (frame_index_ + 1) % num_frames_;
        frame_drawn_ = false;
        if (frame_index_ == 0) played_once_through_ = true;
    }
    if (frame_drawn_) return;
    if (next_renderer_) TryNextRenderer(now);
    if (renderer_->HasFrame(frame_index_)) {
        TakeFrame(now);
    } else if (renderer_->HasFailed()) {
        played_once_through_ = true;  // a slideshow must not wait for it
    } else if (paused_) {
        if (TarvelBitmapPtr frame = renderer_->TakeInterimFrame()) ShowFrame(std::move(frame));
    }
}

void Animation::TakeFrame(double now) {
    ShowFrame(renderer_->GetFrame(frame_index_));
    frame_drawn_ = true;
    // A player that has fallen behind does not race to catch up.
    const double duration = renderer_->GetDuration(frame_index_) / 1000;
    next_frame_due_at_ += duration;
    if (next_frame_due_at_ < now) next_frame_due_at_ = now + duration;
}

void Animation::ShowFrame(TarvelBitmapPtr frame) {
    if (frame == frame_) return;
    frame_ = std::move(frame);
    image_is_current_ = false;
    Refresh();
}

void Animation::Draw(wxDC& dc) {
    painted_ = true;
    const Resolution target = ToPixels(GetFullSize());
    const PixelRect part = ToPixels(GetVisiblePart());
    if (frame_ && (!image_is_current_ || !image_.Covers(target, part))) {
        image_.Assign(ResizeVisiblePart(frame_->GetPixels(), target, part, Interpolation::LINEAR), target, part);
        image_is_current_ = true;
    }
    if (!image_ || image_.HasAlpha()) DrawBackground(dc);
    DrawImage(dc, image_, GetFullSize());
}

void Animation::EventMouse(wxMouseEvent& event) {
    if (!media_ || event.HasAnyModifiers() || !(event.LeftDown() || event.LeftDClick())) {
        return MediaWindow::EventMouse(event);
    }
    if (event.LeftDClick()) {
        Pause();
        OpenExternally(context_, media_->GetMediaResult());
    } else {
        PausePlay();
        begin_drag_();
    }
}

}  // namespace tarvel::client
