#include "client/gui/widgets/base/WheelScrolling.h"

#include <wx/scrolwin.h>

namespace tarvel::client {

void ScrollPanelAround(wxWindow* control, const wxMouseEvent& event) {
    if (event.GetWheelAxis() != wxMOUSE_WHEEL_VERTICAL || event.GetWheelDelta() == 0) return;
    for (wxWindow* window = control->GetParent(); window && !window->IsTopLevel(); window = window->GetParent()) {
        auto* scrolled = dynamic_cast<wxScrollHelper*>(window);
        if (!scrolled || window->GetVirtualSize().y <= window->GetClientSize().y) continue;
        const int lines = event.GetWheelRotation() * event.GetLinesPerAction() / event.GetWheelDelta();
        return scrolled->Scroll(-1, std::max(0, scrolled->GetViewStart().y - lines));
    }
}

void PassWheelOnAtEnd(wxScrollHelper& list) {
    wxWindow* const rows = list.GetTargetWindow();
    rows->Bind(wxEVT_MOUSEWHEEL, [&list, rows](wxMouseEvent& event) {
        const int top = list.CalcUnscrolledPosition(wxPoint()).y;
        const bool is_at_end =
            event.GetWheelRotation() > 0 ? top <= 0 : top + rows->GetClientSize().y >= rows->GetVirtualSize().y;
        if (event.GetWheelAxis() != wxMOUSE_WHEEL_VERTICAL || !is_at_end) return event.Skip();
        ScrollPanelAround(rows, event);
    });
}

}  // namespace tarvel::client
