#pragma once

#include <wx/timer.h>

#include "client/gui/widgets/windows/WindowTasks.h"

class wxFrame;

namespace tarvel::client {

// The tool window that holds the dropdown of an autocomplete in float mode. It shows below the text box while the
// autocomplete has the focus, and hides while the main window is being moved. The autocomplete owns it.
class FloatingDropdown {
public:
    FloatingDropdown(wxWindow* autocomplete, wxWindow* text_ctrl);

    wxWindow* GetWindow() const;
    void DropdownHideShow();
    void ContentsChanged();  // fits the window to them

private:
    bool ShouldShow() const;
    void ShowDropdown();
    void ParentMovedOrResized();

    wxWindow* const autocomplete_;
    wxWindow* const text_ctrl_;
    wxFrame* const frame_;
    WindowTasks tasks_;

    int last_attempted_width_ = 0;
    wxPoint last_attempted_position_ = wxDefaultPosition;
    double last_move_event_started_ = 0;
    double last_move_event_occurred_ = 0;
    wxTimer move_hide_timer_;
};

}  // namespace tarvel::client
