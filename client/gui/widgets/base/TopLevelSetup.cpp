#include "client/gui/widgets/base/TopLevelSetup.h"

#include <wx/frame.h>

#include "client/gui/widgets/base/GUIContext.h"
#include "client/gui/widgets/base/GlobalBMPs.h"
#include "client/gui/widgets/base/MainWindow.h"
#include "client/gui/widgets/base/WindowHelpers.h"

namespace tarvel::client {

void SetUpTopLevelWindow(wxTopLevelWindow* window) {
    window->SetIcon(GetFrameIcon());
    if (GUIContext::Exists()) GUIContext::Current().ResetIdleTimer();
}

void ReturnFocusToParent(wxTopLevelWindow* window) {
    wxWindow* parent = window->GetParent();
    MainWindow* main_window = GUIContext::Exists() ? GUIContext::Current().main_window() : nullptr;
    if (!parent || (main_window && GetTLP(parent) == main_window->GetFrame())) return;
    parent->CallAfter([parent] {
        // The control that had the focus in that window gets it again; SetFocus might choose another. A dialog that was
        // opened meanwhile keeps the focus.
        if (!wxWindow::FindFocus() && parent->IsShownOnScreen()) GetTLP(parent)->Raise();
    });
}

}  // namespace tarvel::client
