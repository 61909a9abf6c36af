#pragma once

#include <wx/toplevel.h>

namespace tarvel::client {

// What our dialogs and frames share.

void SetUpTopLevelWindow(wxTopLevelWindow* window);  // sets the icon, and counts as activity of the user
// Whoever knows a window begins to type before it is there. Call this right before its modal loop, or after Show: the
// keys that wait in the queue then go to the control for which it has posted the focus, not to its first button.
void TakeKeysTypedAhead(wxTopLevelWindow* window);
// Call it when the window closes. The window manager chooses who gets the focus then; this corrects a wrong choice.
void ReturnFocusToParent(wxTopLevelWindow* window);

}  // namespace tarvel::client
