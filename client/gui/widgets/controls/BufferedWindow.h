#pragma once

#include <wx/bitmap.h>
#include <wx/window.h>

namespace tarvel::client {

// A window that is painted from an off-screen bitmap, which Draw fills again after a resize or SetDirty.
class BufferedWindow : public wxWindow {
public:
    enum class Keys { NONE, TAKEN };  // a window that takes keys can get the focus

    explicit BufferedWindow(wxWindow* parent, wxSize min_size = wxDefaultSize, Keys keys = Keys::NONE);

    void SetDirty();  // also refreshes
    bool AcceptsFocus() const override { return keys_ == Keys::TAKEN; }

protected:
    // The bitmap has been cleared to the parent's background colour, and has the window's font and text colour.
    virtual void Draw(wxDC& dc) = 0;

private:
    void EventPaint(wxPaintEvent& event);

    const Keys keys_;
    wxBitmap buffer_;
    wxSize buffer_size_;
    bool dirty_ = true;
};

class BufferedWindowIcon : public BufferedWindow {
public:
    BufferedWindowIcon(wxWindow* parent, const wxBitmap& bitmap);

protected:
    void Draw(wxDC& dc) override;

private:
    const wxBitmap bitmap_;
};

}  // namespace tarvel::client
