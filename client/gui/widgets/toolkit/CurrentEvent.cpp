#include "client/gui/widgets/toolkit/CurrentEvent.h"

#include <wx/window.h>

namespace tarvel::client {

GdkEventPtr GetCurrentEvent(GdkEventType type) {
    GdkEventPtr event(gtk_get_current_event(), gdk_event_free);
    if (event && event->type != type) event.reset();
    return event;
}

bool IsTextFocused(const wxWindow& window) {
    GtkWidget* top = gtk_widget_get_toplevel(window.GetHandle());
    GtkWidget* focus = GTK_IS_WINDOW(top) ? gtk_window_get_focus(GTK_WINDOW(top)) : nullptr;
    // GTK knows all such boxes by two types.
    return (GTK_IS_EDITABLE(focus) && gtk_editable_get_editable(GTK_EDITABLE(focus))) ||
           (GTK_IS_TEXT_VIEW(focus) && gtk_text_view_get_editable(GTK_TEXT_VIEW(focus)));
}

}  // namespace tarvel::client
