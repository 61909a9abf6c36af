#pragma once

#include <wx/toplevel.h>

namespace tarvel::client {

// What our dialogs and frames share.

void SetUpTopLevelWindow(wxTopLevelWindow* window);  // sets the icon, and counts as activity of the user

// Windows that are made while one of these lives open by themselves, and say nothing about the user.
class UnaskedWindows {
public:
    UnaskedWindows();
    ~UnaskedWindows();
    UnaskedWindows(const UnaskedWindows&) = delete;
    UnaskedWindows& operator=(const UnaskedWindows&) = delete;
};

// The toolkit hears from the display that a window has appeared, and then takes it for shown even if it has been hidden
// since. Whoever asks IsShown() first would never show it again. After this call, IsShown() stays right. For windows
// that come and go by themselves.
void KeepShownStateRight(wxTopLevelWindow* window);

}  // namespace tarvel::client
