#include "client/gui/widgets/base/CurrentEvent.h"

namespace tarvel::client {

GdkEventPtr GetCurrentEvent(GdkEventType type) {
    GdkEventPtr event(gtk_get_current_event(), gdk_event_free);
    if (event && event->type != type) event.reset();
    return event;
}

}  // namespace tarvel::client
