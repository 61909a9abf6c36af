#pragma once

#include <wx/toplevel.h>

namespace tarvel::client {

// What our dialogs and frames share.

void SetUpTopLevelWindow(wxTopLevelWindow* window);  // sets the icon, and counts as activity of the user

}  // namespace tarvel::client
