#include "client/gui/widgets/controls/BufferedWindow.h"

#include <wx/dcclient.h>
#include <wx/dcmemory.h>

namespace tarvel::client {

BufferedWindow::BufferedWindow(wxWindow* parent, wxSize min_size, Keys keys) : keys_(keys) {
    SetBackgroundStyle(wxBG_STYLE_PAINT);
    min_size.SetDefaults({20, 20});
    Create(parent, wxID_ANY, wxDefaultPosition, min_size, wxFULL_REPAINT_ON_RESIZE);
    Bind(wxEVT_PAINT, &BufferedWindow::EventPaint, this);
}

void BufferedWindow::SetDirty() {
    dirty_ = true;
    Refresh();
}

void BufferedWindow::EventPaint(wxPaintEvent&) {
    wxPaintDC dc(this);
    const wxSize size = GetClientSize();
    if (size.x <= 0 || size.y <= 0) return;
    if (std::exchange(buffer_size_, size) != size) {
        buffer_.CreateWithDIPSize(size, GetDPIScaleFactor(), 24);
        dirty_ = true;
    }
    if (std::exchange(dirty_, false)) {
        wxMemoryDC buffer_dc(buffer_);
        buffer_dc.SetBackground(GetParent()->GetBackgroundColour());
        buffer_dc.Clear();
        buffer_dc.SetFont(GetFont());
        buffer_dc.SetTextForeground(GetForegroundColour());
        Draw(buffer_dc);
    }
    dc.DrawBitmap(buffer_, 0, 0);
}

BufferedWindowIcon::BufferedWindowIcon(wxWindow* parent, const wxBitmap& bitmap)
    : BufferedWindow(parent, bitmap.GetSize()), bitmap_(bitmap) {}

void BufferedWindowIcon::Draw(wxDC& dc) {
    dc.DrawBitmap(bitmap_, 0, 0, true);
}

}  // namespace tarvel::client
