#pragma once

#include <functional>

#include <wx/window.h>

#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/media/rendering/ScreenImage.h"

namespace tarvel::client {

class GUIContext;

void BindMouseEvents(wxWindow* window, const std::function<void(wxMouseEvent&)>& handler);

// The base of the windows in which a canvas shows a file. A zoomed picture may be far larger than a window can be, so
// each has a "full" rectangle, and the real window covers only the part of it that is visible. Subclasses draw in the
// coordinates of the full rectangle. Mouse events go to the parent unless a subclass takes them. GUI thread only.
class MediaWindow : public wxWindow {
public:
    // `full` is in the parent's coordinates, and `room` is the parent's size.
    void Place(wxRect full, wxSize room);
    wxSize GetFullSize() const { return full_size_; }
    wxRect GetVisiblePart() const { return visible_; }  // of the full rectangle; may be empty

    bool AcceptsFocus() const override { return false; }
    // It paints its whole area, so GTK need not know the colour.
    bool SetBackgroundColour(const wxColour& colour) override {
        return wxWindowBase::SetBackgroundColour(colour);  // NOLINT(bugprone-parent-virtual-call)
    }

protected:
    MediaWindow(wxWindow* parent, GUIContext& context);  // starts hidden

    virtual void Draw(wxDC& dc) = 0;
    virtual void OnPlaced(bool /*resized*/) {}
    virtual void EventMouse(wxMouseEvent& event);

    void DrawBackground(wxDC& dc);
    // Draws the image as a part of a picture that fills `picture`.
    void DrawImage(wxDC& dc, const ScreenImage& image, wxRect picture) const;
    // In the screen's own pixels, of which a high-resolution screen has several for each of the window's.
    Resolution ToPixels(wxSize size) const;
    PixelRect ToPixels(wxRect rect) const;

    // The main window's animation timer calls TIMERAnimationUpdate between these two.
    void StartTicks();
    void StopTicks();
    virtual void TIMERAnimationUpdate() {}

    GUIContext& context_;
    WindowTasks tasks_{this};

private:
    wxSize full_size_{0, 0};
    wxRect visible_;
};

}  // namespace tarvel::client
