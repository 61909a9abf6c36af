#include "client/gui/widgets/base/CurrentEvent.h"

#include <gdk/gdkx.h>

namespace tarvel::client {

GdkEventPtr GetCurrentEvent(GdkEventType type) {
    GdkEventPtr event(gtk_get_current_event(), gdk_event_free);
    if (event && event->type != type) event.reset();
    return event;
}

guint32 GetLastInputTime() {
    return gdk_x11_display_get_user_time(gdk_display_get_default());
}

}  // namespace tarvel::client
