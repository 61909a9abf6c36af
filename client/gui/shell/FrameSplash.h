#pragma once

#include <array>
#include <optional>
#include <string>

#include <wx/bitmap.h>
#include <wx/frame.h>
#include <wx/panel.h>

#include "client/gui/widgets/windows/WindowTasks.h"

class wxButton;

namespace tarvel::client {

// The three lines of the splash window. Topics are delivered on the GUI thread, so only that thread uses it.
class FrameSplashStatus {
public:
    void SetTitleText(const std::string& text, bool clear_undertexts = true, bool print_to_log = true);
    void SetText(const std::string& text, bool print_to_log = true);
    void SetSubtext(const std::string& text) { texts_[2] = text; }

    const std::array<std::string, 3>& GetTexts() const { return texts_; }  // title, status and sub-status

private:
    std::array<std::string, 3> texts_;
};

// Paints the picture and the status lines, and lets the user drag the splash window.
class FrameSplashPanel : public wxPanel {
public:
    FrameSplashPanel(wxWindow* parent, const FrameSplashStatus& status);

private:
    void Redraw(wxDC& dc);
    void Drag(const wxMouseEvent& event);

    const FrameSplashStatus& status_;
    wxBitmap picture_;
    std::optional<wxPoint> drag_offset_;  // from the mouse to the frame's position
};

// The window that is shown while the client starts and while it shuts down. It follows the splash topics.
class FrameSplash : public wxFrame {
public:
    FrameSplash();

    void MakeCancelShutdownButton();
    const FrameSplashStatus& GetStatus() const { return status_; }

private:
    void CancelShutdownMaintenance();

    FrameSplashStatus status_;
    wxButton* cancel_shutdown_button_ = nullptr;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
