#include "client/gui/pages/viewer/MediaButtons.h"

#include <algorithm>

#include <fmt/format.h>
#include <gtk/gtk.h>
#include <wx/dc.h>
#include <wx/settings.h>

#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/pages/viewer/Zoom.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/rendering/ThumbnailCache.h"
#include "foundation/files/images/ImageHandling.h"

namespace tarvel::client {

MediaButton::MediaButton(wxWindow* parent, GUIContext& context) : MediaWindow(parent, context) {
    SetCursor(wxCURSOR_HAND);
}

void MediaButton::SetMedia(MediaSingletonPtr media) {
    media_ = std::move(media);
    thumbnail_ = nullptr;
    tasks_.CancelAll();
    Refresh();
    if (!media_ || !media_->GetLocationsManager()->IsLocal() || !Contains(MIMES_WITH_THUMBNAILS, media_->GetMime())) {
        return;
    }
    thumbnail_ = context_.thumbnail_cache().GetCachedThumbnail(*media_->GetMediaResult());
    if (thumbnail_) return;
    tasks_.Run(
        "load thumbnail",
        [&cache = context_.thumbnail_cache(), file = media_->GetMediaResult()] { return cache.GetThumbnail(file); },
        [this](TarvelBitmapPtr thumbnail) {
            thumbnail_ = std::move(thumbnail);
            Refresh();
        });
}

wxSize MediaButton::GetThumbnailSize() const {
    return thumbnail_ ? wxSize(thumbnail_->GetSize().width, thumbnail_->GetSize().height) : wxSize(0, 0);
}

void MediaButton::DrawThumbnail(wxDC& dc, double scale) {
    const wxSize size(wxRound(GetThumbnailSize().x * scale), wxRound(GetThumbnailSize().y * scale));
    const wxRect picture(wxPoint((GetFullSize().x - size.x) / 2, 0), size);
    wxRect visible = picture * GetVisiblePart();
    if (visible.IsEmpty()) return;
    visible.Offset(-picture.x, 0);

    // Beyond a few times its size a thumbnail has no detail to gain, and cairo does the rest of the enlarging.
    ScreenImage image;
    if (scale > 16) {
        const Resolution own = thumbnail_->GetSize();
        image.Assign(thumbnail_->GetPixels(), own, {0, 0, own.width, own.height});
    } else {
        const Resolution target = ToPixels(size);
        const PixelRect part = ToPixels(visible);
        image.Assign(ResizeVisiblePart(thumbnail_->GetPixels(), target, part, Interpolation::LINEAR), target, part);
    }
    DrawImage(dc, image, picture);
}

void MediaButton::EventMouse(wxMouseEvent& event) {
    if (event.LeftDown() && media_) return Activate();
    if (!event.LeftDClick()) MediaWindow::EventMouse(event);
}

void EmbedButton::Draw(wxDC& dc) {
    DrawBackground(dc);
    const wxSize size = GetFullSize();
    if (media_ && ShouldHaveAnimationBar(*media_)) {
        dc.SetBrush(wxSystemSettings::GetColour(wxSYS_COLOUR_BTNFACE));
        dc.DrawRectangle(0, size.y - ANIMATED_SCANBAR_HEIGHT, size.x, ANIMATED_SCANBAR_HEIGHT);
    }
    if (GetThumbnailSize().x > 0) DrawThumbnail(dc, static_cast<double>(size.x) / GetThumbnailSize().x);

    const wxPoint centre(size.x / 2, size.y / 2);
    if (const int radius = std::min({50, centre.x, centre.y}) - 5; radius > 0) {
        dc.SetBrush(wxSystemSettings::GetColour(wxSYS_COLOUR_FRAMEBK));
        dc.DrawCircle(centre, radius);
        const double side = radius * 0.8;
        const int half_side = static_cast<int>(side / 2);
        const int third = static_cast<int>(side * 0.866 / 3);
        const wxPoint triangle[] = {{-third, -half_side}, {2 * third, 0}, {-third, half_side}};
        // Many themes have nearly the same colour for windows and frames, so the triangle has an outline.
        dc.SetPen(wxSystemSettings::GetColour(wxSYS_COLOUR_BTNTEXT));
        dc.SetBrush(wxSystemSettings::GetColour(wxSYS_COLOUR_WINDOW));
        dc.DrawPolygon(3, triangle, centre.x, centre.y);
    }
    dc.SetPen(wxSystemSettings::GetColour(wxSYS_COLOUR_BTNSHADOW));
    dc.SetBrush(*wxTRANSPARENT_BRUSH);
    dc.DrawRectangle(wxRect(size));
}

OpenExternallyPanel::OpenExternallyPanel(wxWindow* parent, GUIContext& context, MediaSingletonPtr media)
    : MediaButton(parent, context) {
    const std::string what = fmt::format("open {}", mime_string_lookup[media->GetMime()]);
    const std::string whole = fmt::format("{} externally", what);
    const int room = OPEN_EXTERNALLY_BUTTON_SIZE.x - 20;
    std::string label = whole;
    if (GetTextExtent(ToWx(whole)).x > room) {
        const wxClientDC dc(this);
        label =
            fmt::format("{}\nexternally",
                        FromWx(wxControl::Ellipsize(ToWx(what), dc, wxELLIPSIZE_MIDDLE, room, wxELLIPSIZE_FLAGS_NONE)));
    }
    button_ = WithToolTip(new BetterButton(this, label, [this] { Activate(); }), whole);
    button_->SetCanFocus(false);
    GtkWidget* text = gtk_bin_get_child(GTK_BIN(button_->GetHandle()));
    if (GTK_IS_LABEL(text)) gtk_label_set_justify(GTK_LABEL(text), GTK_JUSTIFY_CENTER);
    SetMedia(std::move(media));
}

void OpenExternallyPanel::Activate() {
    OpenExternally(context_, media_->GetMediaResult());
}

void OpenExternallyPanel::OnPlaced(bool) {
    const wxPoint position(0, GetFullSize().y - OPEN_EXTERNALLY_BUTTON_SIZE.y);
    button_->SetSize(wxRect(position - GetVisiblePart().GetPosition(), OPEN_EXTERNALLY_BUTTON_SIZE),
                     wxSIZE_ALLOW_MINUS_ONE);
}

void OpenExternallyPanel::Draw(wxDC& dc) {
    DrawBackground(dc);
    const wxSize thumbnail = GetThumbnailSize();
    if (thumbnail.x <= 0 || thumbnail.y <= 0) return;
    const double room_y = GetFullSize().y - OPEN_EXTERNALLY_BUTTON_SIZE.y;
    DrawThumbnail(dc, std::min({1.0, static_cast<double>(GetFullSize().x) / thumbnail.x, room_y / thumbnail.y}));
}

}  // namespace tarvel::client
