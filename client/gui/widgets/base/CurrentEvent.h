#pragma once

#include <memory>

#include <gtk/gtk.h>

// What GTK knows of the user's input, and the toolkit's own events do not tell. GUI thread only.

namespace tarvel::client {

using GdkEventPtr = std::unique_ptr<GdkEvent, decltype(&gdk_event_free)>;

// Null unless an event of this type is being handled.
GdkEventPtr GetCurrentEvent(GdkEventType type);

}  // namespace tarvel::client
