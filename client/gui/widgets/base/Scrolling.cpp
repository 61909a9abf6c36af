#include "client/gui/widgets/base/Scrolling.h"

#include <algorithm>

#include <wx/bookctrl.h>
#include <wx/scrolwin.h>

#include "client/gui/widgets/base/CurrentEvent.h"

namespace tarvel::client {

namespace {

// The innermost window below `panel` that the widget belongs to, if any.
wxWindow* FindWindowOf(GtkWidget* widget, wxWindow* panel) {
    wxWindow* found = nullptr;
    for (const wxWindowList* children = &panel->GetChildren(); children;) {
        const auto child = std::ranges::find_if(*children, [&](wxWindow* window) {
            return !window->IsTopLevel() &&
                   (window->GetHandle() == widget || gtk_widget_is_ancestor(widget, window->GetHandle()));
        });
        if (child == children->end()) break;
        found = *child;
        children = &found->GetChildren();
    }
    return found;
}

}  // namespace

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
    // wxEVT_CHILD_FOCUS is not sent for a wxChoice or a wxListCtrl.
    const auto scroll = [](GtkContainer*, GtkWidget* child, gpointer data) {
        if (!child || !GetCurrentEvent(GDK_KEY_PRESS)) return;
        auto* panel = static_cast<wxWindow*>(data);
        panel->CallAfter([panel] {
            GtkWidget* focus = gtk_window_get_focus(GTK_WINDOW(gtk_widget_get_toplevel(panel->GetHandle())));
            if (wxWindow* window = focus ? FindWindowOf(focus, panel) : nullptr) ScrollIntoView(window);
        });
    };
    g_signal_connect(panel->GetHandle(), "set-focus-child", G_CALLBACK(+scroll), panel);
}

}  // namespace tarvel::client
