#include "client/gui/pages/viewer/StaticImage.h"

#include <wx/dc.h>

#include "client/core/display/ReadableColour.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/toolkit/Colours.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/rendering/RenderedImageCache.h"

namespace tarvel::client {

namespace {

constexpr int PAN_MARGIN = 192;
constexpr double SECONDS_BETWEEN_ATTEMPTS = 1;  // to reach a drive that is away

}  // namespace

void StaticImage::SetMedia(const MediaSingletonPtr& media, ScreenImage prefetched) {
    shown_before_ = previous_ && previous_->first == media->GetHash() ? previous_->second : ScreenImage();
    if (renderer_) previous_.emplace(renderer_->GetHash(), image_);
    file_ = media->GetMediaResult();
    image_ = std::move(prefetched);
    rendered_ = false;
    Load();
    Refresh();
}

void StaticImage::Load() {
    renderer_ = context_.image_cache().GetImageRenderer(*file_);
    StartTicks();
}

void StaticImage::SetNoneMedia() {
    renderer_ = nullptr;
    image_ = shown_before_ = {};
    previous_.reset();
    rendered_ = false;
    StopTicks();
}

void StaticImage::TIMERAnimationUpdate() {
    if (renderer_ && !renderer_->IsReady()) return;
    StopTicks();
    if (!image_.Covers(ToPixels(GetFullSize()), ToPixels(GetVisiblePart()))) Refresh();
    if (!renderer_ || !renderer_->IsDriveAway()) return;
    tasks_.CallLater(SECONDS_BETWEEN_ATTEMPTS, "load picture again", [this, failed = renderer_] {
        if (renderer_ == failed) Load();
    });
}

// While the user pans, a margin is rendered too, so that most movements need no resizing.
wxRect StaticImage::ChoosePartToRender() const {
    const bool pans = image_ && image_.GetTarget() == ToPixels(GetFullSize());
    return GetVisiblePart().Inflate(pans ? PAN_MARGIN : 0) * wxRect(GetFullSize());
}

void StaticImage::Draw(wxDC& dc) {
    const Resolution target = ToPixels(GetFullSize());
    if (shown_before_.Covers(target, ToPixels(GetVisiblePart()))) image_ = shown_before_;
    shown_before_ = {};
    const bool ready = renderer_ && renderer_->IsReady();
    if (ready && !renderer_->HasFailed() && !image_.Covers(target, ToPixels(GetVisiblePart()))) {
        const PixelRect part = ToPixels(ChoosePartToRender());
        image_.Assign(renderer_->GetPixels(target, part), target, part);
    }
    // Until the file is decoded, a prefetched image of another size is stretched.
    if (!image_ || image_.HasAlpha() || image_.GetTarget() != target) DrawBackground(dc);
    DrawImage(dc, image_, GetFullSize());
    if (ready && renderer_->HasFailed()) {  // the viewer may cover the popup with the error
        const Colour text = context_.options().GetColour(COLOUR_MEDIA_TEXT);
        dc.SetTextForeground(ToWx(GetReadableColour(text, FromWx(GetBackgroundColour()))));
        dc.DrawLabel("This file cannot be read.", GetVisiblePart(), wxALIGN_CENTER);
    }
    rendered_ = ready || image_;
}

}  // namespace tarvel::client
