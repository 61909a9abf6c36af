#include "client/gui/pages/viewer/AnimationBar.h"

#include <algorithm>

#include <fmt/format.h>
#include <wx/dc.h>
#include <wx/settings.h>

#include "client/gui/pages/viewer/Zoom.h"
#include "client/gui/widgets/toolkit/Colours.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

int64_t GetFrameFromScanbarX(int x, int width, int64_t num_frames) {
    const double range = width - ANIMATED_SCANBAR_CARET_WIDTH;
    const double proportion = range > 0 ? std::clamp((x - ANIMATED_SCANBAR_CARET_WIDTH / 2.0) / range, 0.0, 1.0) : 0;
    return static_cast<int64_t>(proportion * static_cast<double>(num_frames - 1) + 0.5);
}

AnimationBar::AnimationBar(wxWindow* parent, GUIContext& context) : MediaWindow(parent, context) {
    SetCursor(wxCURSOR_ARROW);  // with a cursor of its own, the canvas cannot hide it here
}

void AnimationBar::SetMediaAndWindow(const Media& media, Animation& player) {
    player_ = &player;
    duration_ms_ = std::max<int64_t>(media.GetDuration().value_or(1), 1);
    num_frames_ = player.GetNumFrames();
    status_ = player.GetAnimationBarStatus();
    played_before_drag_.reset();
    Refresh();
}

void AnimationBar::SetNoneMedia() {
    player_ = nullptr;
    Refresh();
}

void AnimationBar::ShowStatus() {
    if (!player_) return;
    const Animation::Status status = player_->GetAnimationBarStatus();
    if (std::exchange(status_, status) != status) Refresh();
}

std::string AnimationBar::GetText() const {
    const std::string frames = ConvertValueRangeToPrettyString(status_.frame_index + 1, num_frames_);
    if (!status_.timestamp_ms) return frames;
    return fmt::format("{} - {}", frames, ConvertValueRangeToScanbarTimestampsMS(*status_.timestamp_ms, duration_ms_));
}

int AnimationBar::GetXFromFrameIndex(int64_t index, int width_offset) const {
    return num_frames_ < 2 ? 0 : static_cast<int>((GetFullSize().x - width_offset) * index / (num_frames_ - 1));
}

void AnimationBar::DrawRange(wxDC& dc, int64_t first, int64_t last) const {
    const auto fill = [&](int left, int right) {
        if (right > left) dc.DrawRectangle(left, 0, right - left, ANIMATED_SCANBAR_HEIGHT);
    };
    if (last >= first) return fill(GetXFromFrameIndex(first), GetXFromFrameIndex(last));
    fill(GetXFromFrameIndex(first), GetFullSize().x);
    fill(0, GetXFromFrameIndex(last));
}

void AnimationBar::Draw(wxDC& dc) {
    if (!player_) return DrawBackground(dc);
    Colour background = FromWx(wxSystemSettings::GetColour(wxSYS_COLOUR_BTNFACE));
    if (status_.paused) background = GetLighterDarkerColour(background);
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(ToWx(background));
    dc.DrawRectangle(GetVisiblePart());

    if (status_.buffer) {
        auto [start, rendered_to, end] = *status_.buffer;
        const auto offset = [&, first = start](int64_t index) { return (index - first + num_frames_) % num_frames_; };
        if (offset(rendered_to) > offset(end)) rendered_to = start;
        dc.SetBrush(ToWx(GetDifferentLighterDarkerColour(background)));
        DrawRange(dc, start, rendered_to);
        dc.SetBrush(ToWx(GetDifferentLighterDarkerColour(background, 1)));
        DrawRange(dc, rendered_to, end);
    }

    // The shadow colour alone is that of a paused bar in many themes.
    dc.SetPen(wxSystemSettings::GetColour(wxSYS_COLOUR_BTNTEXT));
    dc.SetBrush(wxSystemSettings::GetColour(wxSYS_COLOUR_BTNSHADOW));
    dc.DrawRectangle(GetXFromFrameIndex(status_.frame_index, ANIMATED_SCANBAR_CARET_WIDTH), 0,
                     ANIMATED_SCANBAR_CARET_WIDTH, ANIMATED_SCANBAR_HEIGHT);

    const wxString text = ToWx(GetText());
    dc.SetFont(wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT));
    dc.SetTextForeground(wxSystemSettings::GetColour(wxSYS_COLOUR_BTNTEXT));
    const wxSize extent = dc.GetTextExtent(text);
    dc.DrawText(text, GetFullSize().x - extent.x - 3, std::clamp(ANIMATED_SCANBAR_HEIGHT - extent.y - 1, 0, 3));
}

void AnimationBar::EventMouse(wxMouseEvent& event) {
    if (!player_ || event.GetEventType() == wxEVT_MOUSEWHEEL) return MediaWindow::EventMouse(event);
    const bool pressed = event.ButtonDown() || event.ButtonDClick();
    if (pressed && !played_before_drag_) played_before_drag_ = player_->IsPlaying();
    if (!played_before_drag_) return;

    if (pressed || event.Dragging()) {
        player_->GotoFrame(GetFrameFromScanbarX(event.GetX() + GetVisiblePart().x, GetFullSize().x, num_frames_));
    } else if (*std::exchange(played_before_drag_, std::nullopt)) {
        player_->Play();
    }
    ShowStatus();
}

}  // namespace tarvel::client
