#pragma once

#include "client/gui/pages/viewer/MediaWindow.h"
#include "client/media/lists/Media.h"
#include "client/media/rendering/ImageRenderer.h"

namespace tarvel::client {

// Shows a still picture. Only the visible part is resized, and it is kept until the zoom or the position changes.
class StaticImage : public MediaWindow {
public:
    StaticImage(wxWindow* parent, GUIContext& context) : MediaWindow(parent, context) {}

    // `prefetched` may be empty. If it has the size that the window is given next, the picture appears at once.
    void SetMedia(const MediaSingletonPtr& media, ScreenImage prefetched);
    void SetNoneMedia();
    bool IsRendered() const { return rendered_; }  // the picture was painted, or it could not be loaded

private:
    void Draw(wxDC& dc) override;
    void TIMERAnimationUpdate() override;
    wxRect ChoosePartToRender() const;
    void Load();

    MediaResultPtr file_;
    ImageRendererPtr renderer_;
    ScreenImage image_;
    // What was shown of the file before this one, so that flipping between two zoomed pictures resizes neither again.
    std::optional<std::pair<Hash, ScreenImage>> previous_;
    ScreenImage shown_before_;  // of this file
    bool rendered_ = false;
};

}  // namespace tarvel::client
