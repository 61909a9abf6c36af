#include "client/gui/pages/notebook/DestroyLater.h"

#include <glib.h>

#include <wx/weakref.h>
#include <wx/window.h>

namespace tarvel::client {

namespace {

constexpr guint RETRY_MS = 250;

gboolean TryToDestroy(gpointer data) {
    auto* window = static_cast<wxWeakRef<wxWindow>*>(data);
    if (*window && g_main_depth() > 1) {
        g_timeout_add(RETRY_MS, TryToDestroy, window);
    } else {
        if (*window) (*window)->Destroy();
        delete window;
    }
    return G_SOURCE_REMOVE;
}

}  // namespace

void DestroyLater(wxWindow* window) {
    window->Hide();
    g_idle_add(TryToDestroy, new wxWeakRef<wxWindow>(window));
}

}  // namespace tarvel::client
