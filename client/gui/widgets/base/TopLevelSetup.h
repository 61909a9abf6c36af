#pragma once

#include <wx/toplevel.h>

namespace tarvel::client {

// What Dialogs.cpp and Frames.cpp share.

void SetUpTopLevelWindow(wxTopLevelWindow* window);  // sets the icon, and counts as activity of the user
void ReturnFocusToParent(wxTopLevelWindow* window);  // after the current event; not into the main window

}  // namespace tarvel::client
