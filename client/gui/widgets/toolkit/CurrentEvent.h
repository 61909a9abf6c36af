#pragma once

#include <memory>

#include <gtk/gtk.h>

class wxWindow;

// What GTK knows of the user's input, and the toolkit's own events do not tell. GUI thread only.

namespace tarvel::client {

using GdkEventPtr = std::unique_ptr<GdkEvent, decltype(&gdk_event_free)>;

// Null unless an event of this type is being handled.
GdkEventPtr GetCurrentEvent(GdkEventType type);

// Whether the focus of the top-level window around this one is in a box that takes text or a number.
bool IsTextFocused(const wxWindow& window);

}  // namespace tarvel::client
