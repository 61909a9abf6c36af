#include "client/gui/pages/viewer/MediaWindow.h"

#include <cairo.h>
#include <cmath>

#include <wx/dcclient.h>
#include <wx/graphics.h>

#include "client/gui/widgets/toolkit/Colours.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/MainWindow.h"

namespace tarvel::client {

void BindMouseEvents(wxWindow* window, const std::function<void(wxMouseEvent&)>& handler) {
    for (const auto& type :
         {wxEVT_LEFT_DOWN, wxEVT_LEFT_UP, wxEVT_LEFT_DCLICK, wxEVT_MIDDLE_DOWN, wxEVT_MIDDLE_UP, wxEVT_MIDDLE_DCLICK,
          wxEVT_RIGHT_DOWN, wxEVT_RIGHT_UP, wxEVT_RIGHT_DCLICK, wxEVT_MOTION, wxEVT_MOUSEWHEEL}) {
        window->Bind(type, handler);
    }
}

MediaWindow::MediaWindow(wxWindow* parent, GUIContext& context) : context_(context) {
    Hide();
    SetBackgroundStyle(wxBG_STYLE_PAINT);
    Create(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxBORDER_NONE, "overlay");
    BindMouseEvents(this, [this](wxMouseEvent& event) { EventMouse(event); });
    Bind(wxEVT_PAINT, [this](wxPaintEvent&) {
        wxPaintDC dc(this);
        if (visible_.IsEmpty()) return;
        dc.SetDeviceOrigin(-visible_.x, -visible_.y);
        Draw(dc);
    });
}

void MediaWindow::Place(wxRect full, wxSize room) {
    const wxRect shown = full * wxRect(room);
    const bool resized = std::exchange(full_size_, full.GetSize()) != full.GetSize();
    const wxRect old_visible = visible_;
    visible_ = shown.IsEmpty() ? wxRect() : wxRect(shown.GetPosition() - full.GetPosition(), shown.GetSize());
    // A window that is out of sight stays shown, so that it keeps playing and a drag keeps its mouse events.
    SetSize(shown.IsEmpty() ? wxRect(-4, -4, 2, 2) : shown, wxSIZE_ALLOW_MINUS_ONE);
    if (resized || visible_ != old_visible) Refresh();
    OnPlaced(resized);
}

void MediaWindow::EventMouse(wxMouseEvent& event) {
    GetParent()->ProcessWindowEvent(event);
    event.Skip(false);  // or the toolkit would offer it to the parent again
}

void MediaWindow::DrawBackground(wxDC& dc) {
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(GetBackgroundColour());
    dc.DrawRectangle(visible_);
}

// A wxBitmap would cost two more copies of the pixels for each frame, so this uses cairo.
void MediaWindow::DrawImage(wxDC& dc, const ScreenImage& image, wxRect picture) const {
    if (!image || picture.IsEmpty()) return;
    auto* cairo = static_cast<cairo_t*>(dc.GetGraphicsContext()->GetNativeContext());
    const PixelRect part = image.GetPart();
    cairo_surface_t* surface = cairo_image_surface_create_for_data(
        const_cast<uint8_t*>(image.data()), image.HasAlpha() ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24, part.width,
        part.height, part.width * 4);
    cairo_save(cairo);
    cairo_translate(cairo, picture.x, picture.y);
    cairo_scale(cairo, static_cast<double>(picture.width) / image.GetTarget().width,
                static_cast<double>(picture.height) / image.GetTarget().height);
    cairo_set_source_surface(cairo, surface, part.x, part.y);
    cairo_paint(cairo);
    cairo_restore(cairo);
    cairo_surface_destroy(surface);
}

Resolution MediaWindow::ToPixels(wxSize size) const {
    const PixelRect rect = ToPixels(wxRect(size));
    return {rect.width, rect.height};
}

PixelRect MediaWindow::ToPixels(wxRect rect) const {
    const int scale = std::max(static_cast<int>(std::lround(GetContentScaleFactor())), 1);
    return {rect.x * scale, rect.y * scale, rect.width * scale, rect.height * scale};
}

void MediaWindow::StartTicks() {
    if (MainWindow* main_window = context_.main_window()) {
        main_window->RegisterAnimationUpdateWindow(this, [this] { TIMERAnimationUpdate(); });
    }
}

void MediaWindow::StopTicks() {
    if (MainWindow* main_window = context_.main_window()) main_window->UnregisterAnimationUpdateWindow(this);
}

}  // namespace tarvel::client
