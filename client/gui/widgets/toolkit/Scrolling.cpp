#include "client/gui/widgets/toolkit/Scrolling.h"

#include <algorithm>

#include <wx/bookctrl.h>
#include <wx/scrolwin.h>

#include "client/gui/widgets/toolkit/CurrentEvent.h"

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

// How many steps along one axis bring a part into a view. A part that is longer than the view shows its start.
int GetStepsIntoView(int start, int length, int view, int step) {
    const int beyond_view = start + length - view;
    if (step <= 0 || (start >= 0 && beyond_view <= 0)) return 0;
    return (start < 0 ? start - step : std::min(beyond_view + step, start)) / step;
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
    wxPoint start = part.GetPosition();  // not that on the screen, which would be the one before the latest layout
    for (; !window->IsTopLevel() && window->GetParent(); window = window->GetParent()) {
        start += window->GetPosition();
        wxWindow* parent = window->GetParent();
        // The position of a notebook's page is the one that it has in the notebook's parent.
        if (dynamic_cast<wxBookCtrlBase*>(parent)) start -= parent->GetPosition();
        auto* scrolled = dynamic_cast<wxScrollHelper*>(parent);
        if (!scrolled) continue;
        wxPoint step;
        scrolled->GetScrollPixelsPerUnit(&step.x, &step.y);
        const wxSize view = parent->GetClientSize();
        const wxPoint old_view = scrolled->GetViewStart();
        // The labels at the left edge stay in view if they can, and of a wide control the start is enough.
        const int left = start.x + old_view.x * step.x;
        scrolled->Scroll(GetStepsIntoView(left, std::min(part.width, view.x / 2), view.x, step.x),
                         std::max(0, old_view.y + GetStepsIntoView(start.y, part.height, view.y, step.y)));
        const wxPoint moved = scrolled->GetViewStart() - old_view;
        start -= wxPoint(moved.x * step.x, moved.y * step.y);
    }
}

int GetScrollBarWidth(const wxWindow* scrolled) {
    int width = 0, spacing = 0;
    GtkWidget* const widget = scrolled->GetHandle();
    gtk_widget_get_preferred_width(gtk_scrolled_window_get_vscrollbar(GTK_SCROLLED_WINDOW(widget)), &width, nullptr);
    gtk_widget_style_get(widget, "scrollbar-spacing", &spacing, nullptr);
    return width + spacing;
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
