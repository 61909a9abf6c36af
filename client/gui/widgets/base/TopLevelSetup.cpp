#include "client/gui/widgets/base/TopLevelSetup.h"

#include <memory>

#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <wx/app.h>
#include <wx/frame.h>

#include "client/gui/widgets/base/GUIContext.h"
#include "client/gui/widgets/base/GlobalBMPs.h"
#include "client/gui/widgets/base/KeepFocus.h"
#include "client/gui/widgets/base/MainWindow.h"
#include "client/gui/widgets/base/SecondClick.h"
#include "client/gui/widgets/base/WindowHelpers.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

// A focused button that is disabled, such as one that has started some work, loses the focus to no other control. The
// toolkit then sends no key events, but Escape must still close the window.
gboolean PassEscapeWithoutFocus(GtkWidget* widget, const GdkEvent* key, wxTopLevelWindow* window) {
    if (key->type != GDK_KEY_PRESS || key->key.keyval != GDK_KEY_Escape || gtk_window_get_focus(GTK_WINDOW(widget)))
        return false;
    wxKeyEvent event(wxEVT_CHAR_HOOK);
    event.m_keyCode = WXK_ESCAPE;
    event.SetEventObject(window);
    window->HandleWindowEvent(event);
    return true;
}

// The calls that set the focus of a new window are posted, and GTK would handle the waiting keys before them.
gboolean RunPostedCalls(gpointer) {
    wxTheApp->ProcessPendingEvents();
    return G_SOURCE_REMOVE;
}

// Until the window manager has activated a new frame, its parent gets the keys. This passes them on.
class KeysForNewFrame {
public:
    KeysForNewFrame(GtkWidget* parent, GtkWidget* frame) {
        g_set_weak_pointer(&parent_, parent);
        g_set_weak_pointer(&frame_, frame);
        g_signal_connect(parent_, "event", G_CALLBACK(PassKey), this);
        g_signal_connect_swapped(frame_, "notify::is-active", G_CALLBACK(Stop), this);
    }
    ~KeysForNewFrame() { Stop(this); }

private:
    static constexpr double TIME_LIMIT = 1;  // seconds, for a window manager that does not activate the frame

    static gboolean PassKey(GtkWidget*, GdkEvent* event, KeysForNewFrame* self) {
        if (event->type != GDK_KEY_PRESS && event->type != GDK_KEY_RELEASE) return false;
        if (GetUptime() - self->opened_at_ < TIME_LIMIT) return gtk_widget_event(self->frame_, event);
        Stop(self);
        return false;
    }

    static void Stop(KeysForNewFrame* self) {
        for (GtkWidget** window : {&self->parent_, &self->frame_}) {
            if (*window) g_signal_handlers_disconnect_by_data(*window, self);
            g_clear_weak_pointer(window);
        }
    }

    GtkWidget *parent_ = nullptr, *frame_ = nullptr;  // weak pointers
    const double opened_at_ = GetUptime();
};

constexpr guint TIME_TO_PASS_FOCUS = 200;  // milliseconds, for the window manager

// Whether all keys are lost: the focus is with no window, or with a hidden one of the window manager.
bool IsFocusLost(GdkDisplay* gdk_display) {
    Display* const display = gdk_x11_display_get_xdisplay(gdk_display);
    Window focus = None;
    int revert_to = 0;
    XGetInputFocus(display, &focus, &revert_to);
    if (focus == None || focus == PointerRoot) return true;
    XWindowAttributes attributes{};
    gdk_x11_display_error_trap_push(gdk_display);
    const bool exists = XGetWindowAttributes(display, focus, &attributes);
    gdk_x11_display_error_trap_pop_ignored(gdk_display);
    return !exists || attributes.override_redirect;
}

// When a question closes together with the window that asked it, a window manager may give the focus to the latter,
// which is gone by then.
gboolean ActivateIfFocusIsLost(gpointer window) {
    if (gtk_widget_get_mapped(GTK_WIDGET(window)) && IsFocusLost(gtk_widget_get_display(GTK_WIDGET(window))))
        gtk_window_present(GTK_WINDOW(window));
    return G_SOURCE_REMOVE;
}

}  // namespace

void SetUpTopLevelWindow(wxTopLevelWindow* window) {
    g_signal_connect(window->GetHandle(), "event", G_CALLBACK(PassEscapeWithoutFocus), window);
    KeepFocus(window);
    DropSecondClicks(window);
    window->SetIcon(GetFrameIcon());
    if (GUIContext::Exists()) GUIContext::Current().ResetIdleTimer();
}

void TakeKeysTypedAhead(wxTopLevelWindow* window) {
    g_idle_add_full(G_PRIORITY_HIGH, RunPostedCalls, nullptr, nullptr);
    // While a dialog is modal, GTK itself gives it all keys.
    if (window->GetParent() && dynamic_cast<wxFrame*>(window)) {
        KeepWithWindow(
            window, std::make_shared<KeysForNewFrame>(GetTLP(window->GetParent())->GetHandle(), window->GetHandle()));
    }
}

void ReturnFocusToParent(wxTopLevelWindow* window) {
    wxWindow* parent = window->GetParent();
    if (!parent) return;
    g_timeout_add_full(G_PRIORITY_DEFAULT, TIME_TO_PASS_FOCUS, ActivateIfFocusIsLost,
                       g_object_ref(GetTLP(parent)->GetHandle()), g_object_unref);
    MainWindow* main_window = GUIContext::Exists() ? GUIContext::Current().main_window() : nullptr;
    if (main_window && GetTLP(parent) == main_window->GetFrame()) return;
    parent->CallAfter([parent] {
        // The control that had the focus in that window gets it again; SetFocus might choose another. A dialog that was
        // opened meanwhile keeps the focus.
        if (!wxWindow::FindFocus() && parent->IsShownOnScreen()) GetTLP(parent)->Raise();
    });
}

}  // namespace tarvel::client
