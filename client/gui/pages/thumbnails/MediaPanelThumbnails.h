#pragma once

#include <memory>
#include <optional>

#include "client/gui/pages/thumbnails/GridLayout.h"
#include "client/gui/pages/thumbnails/MediaPanel.h"

namespace tarvel::client {

class ThumbnailCanvas;
struct LoadedThumbnail;

// The thumbnail grid: a media panel that shows a tile for each entry, scrolls, and turns mouse and keys into selection
// and actions. ThumbnailCanvas draws it, and ThumbnailMenu is its menu. GUI thread only.
class MediaPanelThumbnails : public MediaPanel {
public:
    MediaPanelThumbnails(wxWindow* parent, GUIContext& context, Bytes page_key, ServiceKey file_service_key,
                         const std::vector<MediaResultPtr>& media_results);
    ~MediaPanelThumbnails() override;

    void ClearPageKey() override;
    void PageHidden() override;

    wxRect GetTileRect(size_t index) const;  // in client coordinates
    bool IsFading() const;

private:
    void RedrawMedia(const std::vector<size_t>& indices) override;
    void RedrawAll() override;
    void ShowNewMedia(const std::vector<MediaSingletonPtr>& appended) override;

    // ---- geometry
    const GridLayout& layout() const;
    GridLayout MakeLayout() const;
    void UpdateLayout();
    void RecalculateVirtualSize();
    int GetViewTop() const;
    MediaPtr GetThumbnailUnderMouse(const wxMouseEvent& event) const;
    void GoTo(const MediaPtr& entry, bool shift);

    // ---- topics
    void SetFocusedMedia(const Bytes& page_key, const MediaPtr& media);
    void WaterfallThumbnails(const Bytes& page_key, const std::vector<LoadedThumbnail>& thumbnails);
    void ThumbnailsResized();
    void ReleasePages();

    void StartAnimation();
    void TIMERAnimationUpdate();

    // ---- events
    void EventPaint(wxPaintEvent& event);
    void EventLeftDown(wxMouseEvent& event);
    void EventLeftUp(wxMouseEvent& event);
    void EventDrag(wxMouseEvent& event);
    void EventMouseFullScreen(wxMouseEvent& event);
    void EventShowMenu(wxMouseEvent& event);
    void EventKeyDown(wxKeyEvent& event);
    bool MoveFocusedThumbnail(int key, bool shift);

    const std::unique_ptr<ThumbnailCanvas> canvas_;
    std::optional<wxPoint> drag_start_;  // on the screen
    MediaPtr pressed_;                   // null once it is clear that the press is no plain click
    bool retired_ = false;
};

}  // namespace tarvel::client
