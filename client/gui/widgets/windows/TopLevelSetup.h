#pragma once

#include <wx/toplevel.h>

namespace tarvel::client {

// What our dialogs and frames share.

// Sets the icon. That a window opens counts as activity of the user, unless it does so by itself.
void SetUpTopLevelWindow(wxTopLevelWindow* window, bool opens_by_itself = false);

}  // namespace tarvel::client
