#include "client/gui/widgets/windows/TopLevelSetup.h"

#include <gtk/gtk.h>

#include "client/gui/widgets/presses/KeepFocus.h"
#include "client/gui/widgets/toolkit/GlobalBMPs.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/GUIContext.h"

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

}  // namespace

void SetUpTopLevelWindow(wxTopLevelWindow* window, bool opens_by_itself) {
    FillUntilPainted(window);
    g_signal_connect(window->GetHandle(), "event", G_CALLBACK(PassEscapeWithoutFocus), window);
    KeepFocus(window);
    window->SetIcon(GetFrameIcon());
    if (!opens_by_itself && GUIContext::Exists()) GUIContext::Current().ResetIdleTimer();
}

}  // namespace tarvel::client
