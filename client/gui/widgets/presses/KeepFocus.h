#pragma once

#include <functional>
#include <vector>

class wxTopLevelWindow;
class wxWindow;

namespace tarvel::client {

// GTK sends keys only to the focused control of a window. When that control is disabled, hidden or removed, no other
// one gets the focus, and all shortcuts are dead until the user clicks somewhere.
//
// After this call, a control that lost the focus in this way gets it back as soon as it can have it again, unless
// something else has taken it meanwhile. Until then, the first of the substitutes that can have the focus holds it:
// there should always be one in a window that lives on shortcuts.
//
// Tab also reaches the controls of a panel that was disabled at first: the toolkit leaves it out for good. GUI thread
// only.
void KeepFocus(
    wxTopLevelWindow* window,
    std::function<std::vector<wxWindow*>()> get_substitutes = [] { return std::vector<wxWindow*>(); });

}  // namespace tarvel::client
