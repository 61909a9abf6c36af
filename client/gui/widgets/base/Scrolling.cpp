#include "client/gui/widgets/base/Scrolling.h"

#include <algorithm>

#include <gtk/gtk.h>
#include <wx/bookctrl.h>
#include <wx/scrolwin.h>

namespace tarvel::client {

void ScrollPanelAround(wxWindow* control, wxMouseEvent& event) {
    if (event.GetWheelAxis() != wxMOUSE_WHEEL_VERTICAL || event.GetWheelDelta() == 0) return;
    for (wxWindow* window = control->GetParent(); window && !window->IsTopLevel(); window = window->GetParent()) {
        auto* scrolled = dynamic_cast<wxScrollHelper*>(window);
        if (!scrolled || window->GetVirtualSize().y <= window->GetClientSize().y) continue;
        return scrolled->HandleOnMouseWheel(event);  // adds up the small turns of a touchpad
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

void ScrollIntoView(const wxWindow* window) {
    ScrollIntoView(window, wxRect(window->GetSize()));
}

void ScrollIntoView(const wxWindow* window, const wxRect& part) {
    int top = part.y;  // not from the position on the screen, which would be that before the latest layout
    for (; !window->IsTopLevel() && window->GetParent(); window = window->GetParent()) {
        top += window->GetPosition().y;
        wxWindow* parent = window->GetParent();
        // The position of a notebook's page is the one that it has in the notebook's parent.
        if (dynamic_cast<wxBookCtrlBase*>(parent)) top -= parent->GetPosition().y;
        auto* scrolled = dynamic_cast<wxScrollHelper*>(parent);
        int step = 0;
        if (scrolled) scrolled->GetScrollPixelsPerUnit(nullptr, &step);
        const int below_view = top + part.height - parent->GetClientSize().y;
        if (step <= 0 || (top >= 0 && below_view <= 0)) continue;
        const int distance = top < 0 ? top - step : std::min(below_view + step, top);
        const int old_start = scrolled->GetViewStart().y;
        scrolled->Scroll(-1, std::max(0, old_start + distance / step));
        top -= (scrolled->GetViewStart().y - old_start) * step;
    }
}

void ScrollToFocusFromKeys(wxWindow* panel) {
    panel->Bind(wxEVT_CHILD_FOCUS, [](wxChildFocusEvent& event) {
        event.Skip();
        GdkEvent* cause = gtk_get_current_event();
        if (!cause) return;
        if (gdk_event_get_event_type(cause) == GDK_KEY_PRESS) ScrollIntoView(event.GetWindow());
        gdk_event_free(cause);
    });
}

}  // namespace tarvel::client
