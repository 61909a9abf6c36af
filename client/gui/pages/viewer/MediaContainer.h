#pragma once

#include <functional>

#include "client/core/ClientConstants.h"
#include "client/gui/pages/viewer/MediaWindow.h"
#include "client/media/lists/Media.h"

namespace tarvel::client {

class Animation;
class AnimationBar;
class EmbedButton;
class StaticImage;

// The child of a canvas that holds whichever window suits the file's show action: a still picture, a player above its
// scanbar, the embed button or the open-externally panel. All but the last are reused from file to file.
class MediaContainer : public MediaWindow {
public:
    // A left press on the player calls `begin_drag`.
    MediaContainer(wxWindow* canvas, GUIContext& context, std::function<void()> begin_drag);

    // `full` is the container's rectangle on the canvas. Throws for the do-not-show actions.
    void SetMedia(MediaSingletonPtr media, wxRect full, MediaViewerAction show_action, ScreenImage prefetched = {});
    void SetNoneMedia();
    void SetEmbedButton();  // goes back behind it
    void SetMediaBackgroundColour(const wxColour& colour);

    void Pause();
    void GotoPreviousOrNextFrame(int direction);
    bool MouseIsNearAnimationBar() const;
    bool ReadyToSlideshow() const;

private:
    void Draw(wxDC&) override {}  // its children cover it
    void OnPlaced(bool) override { LayOutChildren(); }

    void MakeMediaWindow(ScreenImage prefetched = {});
    void SwitchTo(MediaWindow* window);
    void LayOutChildren();

    MediaSingletonPtr media_;
    MediaViewerAction show_action_ = MEDIA_VIEWER_ACTION_DO_NOT_SHOW;
    MediaWindow* media_window_ = nullptr;  // one of the following, or an OpenExternallyPanel
    EmbedButton* const embed_button_;
    StaticImage* const static_image_;
    Animation* const animation_;
    AnimationBar* const animation_bar_;
};

}  // namespace tarvel::client
