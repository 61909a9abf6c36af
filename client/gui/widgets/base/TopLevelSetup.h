#pragma once

#include <wx/toplevel.h>

namespace tarvel::client {

// What our dialogs and frames share.

void SetUpTopLevelWindow(wxTopLevelWindow* window);  // sets the icon, and counts as activity of the user
// Call it when the window closes. The window manager chooses who gets the focus then; this corrects a wrong choice.
void ReturnFocusToParent(wxTopLevelWindow* window);

}  // namespace tarvel::client
