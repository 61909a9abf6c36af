#pragma once

#include <memory>

#include <gtk/gtk.h>

// What the toolkit is handling, for what its own events do not tell. GUI thread only.

namespace tarvel::client {

using GdkEventPtr = std::unique_ptr<GdkEvent, decltype(&gdk_event_free)>;

// Null unless an event of this type is being handled.
inline GdkEventPtr GetCurrentEvent(GdkEventType type) {
    GdkEventPtr event(gtk_get_current_event(), gdk_event_free);
    if (event && event->type != type) event.reset();
    return event;
}

}  // namespace tarvel::client
