#include "client/gui/pages/viewer/MediaContainer.h"

#include <wx/utils.h>

#include "client/gui/pages/viewer/Animation.h"
#include "client/gui/pages/viewer/AnimationBar.h"
#include "client/gui/pages/viewer/MediaButtons.h"
#include "client/gui/pages/viewer/StaticImage.h"
#include "client/gui/pages/viewer/Zoom.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

MediaContainer::MediaContainer(wxWindow* canvas, GUIContext& context, std::function<void()> begin_drag)
    : MediaWindow(canvas, context),
      embed_button_(new EmbedButton(this, context, [this] { MakeMediaWindow(); })),
      static_image_(new StaticImage(this, context)),
      animation_(new Animation(this, context, std::move(begin_drag), [this] { animation_bar_->ShowStatus(); })),
      animation_bar_(new AnimationBar(this, context)) {}

void MediaContainer::SetMedia(MediaSingletonPtr media, wxRect full, MediaViewerAction show_action,
                              ScreenImage prefetched) {
    if (IsDoNotShowAction(show_action)) throw TarvelException("This media should not be shown in the media viewer!");
    media_ = std::move(media);
    show_action_ = show_action;
    Place(full, GetParent()->GetClientSize());
    if (show_action == MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED ||
        show_action == MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED_PAUSED) {
        SetEmbedButton();
    } else {
        MakeMediaWindow(std::move(prefetched));
    }
    // GTK shows a window above its siblings, where it would take the clicks on the buttons of the hover windows.
    if (Show()) Lower();
}

void MediaContainer::SetNoneMedia() {
    media_ = nullptr;
    SwitchTo(nullptr);
    Hide();
}

void MediaContainer::SetEmbedButton() {
    if (!media_) return;
    embed_button_->SetMedia(media_);
    SwitchTo(embed_button_);
}

void MediaContainer::SetMediaBackgroundColour(const wxColour& colour) {
    if (UseBackgroundColour() && GetBackgroundColour() == colour) return;
    SetBackgroundColour(colour);
    for (wxWindow* child : GetChildren()) child->SetBackgroundColour(colour);
    Refresh();
}

void MediaContainer::MakeMediaWindow(ScreenImage prefetched) {
    if (show_action_ == MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON || media_->GetMime() == APPLICATION_FLASH) {
        auto* panel = new OpenExternallyPanel(this, context_, media_);
        panel->SetBackgroundColour(GetBackgroundColour());
        SwitchTo(panel);
    } else if (ShouldHaveAnimationBar(*media_)) {
        animation_->SetMedia(media_, show_action_ == MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL_PAUSED ||
                                         show_action_ == MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED_PAUSED);
        animation_bar_->SetMediaAndWindow(*media_, *animation_);
        SwitchTo(animation_);
    } else {
        static_image_->SetMedia(media_, std::move(prefetched));
        SwitchTo(static_image_);
    }
}

void MediaContainer::SwitchTo(MediaWindow* window) {
    MediaWindow* const previous = std::exchange(media_window_, window);
    if (previous && previous != window) {
        previous->Hide();
        if (previous == animation_) {
            animation_->SetNoneMedia();
            animation_bar_->SetNoneMedia();
        } else if (previous == static_image_) {
            static_image_->SetNoneMedia();
        } else if (previous == embed_button_) {
            embed_button_->SetMedia(nullptr);
        } else {
            tasks_.Post([previous] { previous->Destroy(); });  // its own mouse event may have led here
        }
    }
    LayOutChildren();
    animation_bar_->Show(window == animation_);
    if (window) window->Show();
}

void MediaContainer::LayOutChildren() {
    if (!media_window_) return;
    const wxSize room = GetVisiblePart().GetSize();
    wxRect full(-GetVisiblePart().GetPosition(), GetFullSize());
    if (media_window_ == animation_) {
        full.height = std::max(full.height - ANIMATED_SCANBAR_HEIGHT, 0);
        animation_bar_->Place({full.x, full.y + full.height, full.width, ANIMATED_SCANBAR_HEIGHT}, room);
    }
    media_window_->Place(full, room);
}

void MediaContainer::Pause() {
    animation_->Pause();
}

void MediaContainer::GotoPreviousOrNextFrame(int direction) {
    if (media_window_ != animation_) return;
    const int64_t num_frames = animation_->GetNumFrames();
    animation_->GotoFrame((animation_->CurrentFrame() + direction + num_frames) % num_frames);
}

bool MediaContainer::MouseIsNearAnimationBar() const {
    return media_window_ == animation_ && !animation_bar_->GetVisiblePart().IsEmpty() &&
           animation_bar_->GetScreenRect().Inflate(100).Contains(wxGetMousePosition());
}

bool MediaContainer::ReadyToSlideshow() const {
    if (!media_) return false;
    if (media_window_ == animation_) return !animation_->IsPlaying() || animation_->HasPlayedOnceThrough();
    return media_window_ != static_image_ || static_image_->IsRendered();
}

}  // namespace tarvel::client
