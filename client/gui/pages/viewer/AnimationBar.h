#pragma once

#include <optional>
#include <string>

#include "client/gui/pages/viewer/Animation.h"
#include "client/gui/pages/viewer/MediaWindow.h"

namespace tarvel::client {

// The frame that a click at x means on a scanbar of this width.
int64_t GetFrameFromScanbarX(int x, int width, int64_t num_frames);

// The scanbar below a player: shows its position and its buffer, and seeks on a click or drag.
class AnimationBar : public MediaWindow {
public:
    AnimationBar(wxWindow* parent, GUIContext& context);

    // The player must live until SetNoneMedia, or as long as the bar.
    void SetMediaAndWindow(const Media& media, Animation& player);
    void SetNoneMedia();
    void ShowStatus();  // of the player

    std::string GetText() const;  // "12/300 - 0.44/12.00"

private:
    void Draw(wxDC& dc) override;
    void EventMouse(wxMouseEvent& event) override;

    int GetXFromFrameIndex(int64_t index, int width_offset = 0) const;
    void DrawRange(wxDC& dc, int64_t first, int64_t last) const;

    Animation* player_ = nullptr;
    int64_t duration_ms_ = 1;
    int64_t num_frames_ = 1;
    Animation::Status status_;
    std::optional<bool> played_before_drag_;  // has a value during a drag
};

}  // namespace tarvel::client
