#pragma once

#include <functional>

#include "client/gui/pages/viewer/MediaWindow.h"
#include "client/media/lists/Media.h"
#include "client/media/rendering/TarvelBitmap.h"

namespace tarvel::client {

// The two windows that stand in for a file until the user clicks them.

// Shows the file's thumbnail, if its type has one, and runs an action on a left click.
class MediaButton : public MediaWindow {
public:
    void SetMedia(MediaSingletonPtr media);  // may be null

protected:
    MediaButton(wxWindow* parent, GUIContext& context);

    virtual void Activate() = 0;
    // Centred at the top of the window, with its proportions kept.
    void DrawThumbnail(wxDC& dc, double scale);
    wxSize GetThumbnailSize() const;  // (0, 0) until it is loaded

    MediaSingletonPtr media_;

private:
    void EventMouse(wxMouseEvent& event) override;

    TarvelBitmapPtr thumbnail_;
};

// A play button over the enlarged thumbnail.
class EmbedButton : public MediaButton {
public:
    EmbedButton(wxWindow* parent, GUIContext& context, std::function<void()> on_click)
        : MediaButton(parent, context), on_click_(std::move(on_click)) {}

private:
    void Activate() override { on_click_(); }
    void Draw(wxDC& dc) override;

    const std::function<void()> on_click_;
};

// The thumbnail above a button. Both open the file in the program for its type.
class OpenExternallyPanel : public MediaButton {
public:
    OpenExternallyPanel(wxWindow* parent, GUIContext& context, MediaSingletonPtr media);

private:
    void Activate() override;
    void Draw(wxDC& dc) override;
    void OnPlaced(bool resized) override;

    wxWindow* button_;
};

}  // namespace tarvel::client
