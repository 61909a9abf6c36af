#include "client/gui/pages/viewer/FullscreenHoverFrameTopRight.h"

#include <algorithm>

#include "client/core/services/ServicesManager.h"
#include "client/gui/pages/viewer/CanvasWithDetails.h"
#include "client/gui/pages/viewer/MediaWindow.h"
#include "client/gui/widgets/controls/BufferedWindow.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/RatingCanvasControls.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// Close together and at the right edge, like the same things on the canvas's background.
wxSizerFlags RightAligned() {
    return wxSizerFlags().Right().Border(wxTOP | wxBOTTOM, 2);
}

}  // namespace

FullscreenHoverFrameTopRight::FullscreenHoverFrameTopRight(Canvas& canvas) : FullscreenHoverFrame(canvas) {
    wxBoxSizer* column = Column();
    wxBoxSizer* likes = Row();
    for (const KnownService& service : context_.services().GetKnownServices({LOCAL_RATING_LIKE})) {
        likes->Add(new RatingLikeCanvas(this, context_, service.key, canvas_key_));
    }
    column->Add(likes, likes->IsEmpty() ? wxSizerFlags() : RightAligned());
    for (const KnownService& service : context_.services().GetKnownServices({LOCAL_RATING_NUMERICAL})) {
        column->Add(new RatingNumericalCanvas(this, context_, service.key, canvas_key_), RightAligned());
    }
    for (wxWindow* rating : GetChildren()) {
        BindMouseEvents(rating,
                        [this](wxMouseEvent& event) { event.Skip(!event.IsButton() || canvas_.IsFileMeant()); });
    }

    inbox_icon_ = WithToolTip(new BufferedWindowIcon(this, GlobalBMPs::inbox), "in the inbox");
    trash_icon_ = WithToolTip(new BufferedWindowIcon(this, GlobalBMPs::trash), "in the trash");
    const wxSizerFlags icon = wxSizerFlags().Border(wxALL, 1);
    column->Add(Row({{inbox_icon_, icon}, {trash_icon_, icon}}), wxSizerFlags().Right());
    ratings_width_ = column->CalcMin().x;

    locations_ = new BetterStaticText(this, {}, wxALIGN_RIGHT);
    column->Add(locations_, RightAligned());
    links_ = Column();
    column->Add(links_, wxSizerFlags().Right().Border(wxRIGHT, 2));
    SetSizer(column);
    canvas.Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
        event.Skip();
        Invalidate();
    });
}

bool FullscreenHoverFrameTopRight::HasContent() const {
    return std::any_of(GetChildren().begin(), GetChildren().end(), [](wxWindow* child) { return child->IsShown(); });
}

void FullscreenHoverFrameTopRight::UpdateControls() {
    const auto locations =
        current_media_ ? current_media_->GetLocationsManager() : std::make_shared<const LocationsManager>();
    trash_icon_->Show(locations->IsTrashed());
    inbox_icon_->Show(locations->inbox);
    // Its width must not depend on the file, or other controls would come under the pointer.
    const int width = GetHoverLayout().ratings.width - 2 * GetCharWidth();
    locations_->SetWrapWidth(width);
    locations_->SetText(JoinTexts(locations->GetRemoteLocationStrings(context_.services()), "\n"));
    locations_->Show(!locations_->GetText().empty());

    auto urls = current_media_ ? GetMediaViewerURLs(context_, *current_media_) : decltype(urls_)();
    if (urls == urls_ && width == wrap_width_) return;
    urls_ = std::move(urls);
    wrap_width_ = width;
    links_->Clear(true);
    for (const auto& [label, url] : urls_) {
        auto* link = new BetterHyperLink(this, label, url);
        link->SetWrapWidth(width);
        links_->Add(link, RightAligned());
    }
}

}  // namespace tarvel::client
