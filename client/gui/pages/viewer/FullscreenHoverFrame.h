#pragma once

#include <string>
#include <vector>

#include <wx/panel.h>

#include "client/gui/pages/viewer/HoverLayout.h"
#include "client/gui/widgets/toolkit/GlobalBMPs.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/media/lists/Media.h"

namespace tarvel::client {

class BetterBitmapButton;
class Canvas;
class GUIContext;

// The base of the panels that float over the edges of a media viewer. Each appears while the pointer is over its area:
// its canvas calls ShowOrHide regularly. It is a child of the canvas, learns of the file through topics, and acts
// through topics. GUI thread only.
class FullscreenHoverFrame : public wxPanel {
public:
    bool AcceptsFocus() const override { return false; }
    void ShowOrHide(wxPoint pointer);  // in the canvas's coordinates

protected:
    explicit FullscreenHoverFrame(Canvas& canvas, bool always_on_top = false);

    virtual void AddNeeds(HoverContents& /*contents*/) const {}
    virtual wxRect GetIdealRect(const HoverLayout& layout) const = 0;  // on the canvas
    HoverLayout GetHoverLayout() const;
    wxRect CutToContent(wxRect rect) const;  // at the bottom
    // Fills the controls from current_media_, which may be null. Called before the window is shown, and while it is
    // shown whenever the file changes or a content update names it. A hidden window costs no time when paging.
    virtual void UpdateControls() = 0;
    virtual bool HasContent() const { return true; }  // an empty window stays hidden
    void Invalidate();                                // has UpdateControls called

    void SendCommand(const std::string& name);
    void SendTopic(const Topic<Bytes>& topic);
    // Buttons that leave the keyboard focus with the canvas. The second lists the command's shortcuts in its tooltip.
    BetterBitmapButton* NewButton(const StaticBitmap& icon, std::string_view tooltip, std::function<void()> callback);
    BetterBitmapButton* NewCommandButton(const StaticBitmap& icon, std::string tooltip, const std::string& command);

    Canvas& canvas_;
    GUIContext& context_;
    const Bytes canvas_key_;
    MediaSingletonPtr current_media_;
    WindowTasks tasks_{this};

private:
    std::vector<FullscreenHoverFrame*> GetAll() const;  // of the canvas
    bool IsInPosition(wxPoint pointer);
    void SizeAndPosition();
    void Appear();
    void Disappear();

    const bool always_on_top_;
    bool stale_ = true;
};

}  // namespace tarvel::client
