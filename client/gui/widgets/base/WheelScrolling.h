#pragma once

class wxMouseEvent;
class wxScrollHelper;
class wxWindow;

namespace tarvel::client {

// Lets a turn of the mouse wheel over the control scroll the panel around it, if that has anything to scroll.
void ScrollPanelAround(wxWindow* control, const wxMouseEvent& event);

// Once the list cannot scroll further, the mouse wheel scrolls the panel around it.
void PassWheelOnAtEnd(wxScrollHelper& list);

}  // namespace tarvel::client
