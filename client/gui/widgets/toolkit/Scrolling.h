#pragma once

class wxMouseEvent;
class wxRect;
class wxScrollHelper;
class wxWindow;

namespace tarvel::client {

// Lets a turn of the mouse wheel over the control scroll the panel around it, if that has anything to scroll.
void ScrollPanelAround(wxWindow* control, wxMouseEvent& event);

// Once the list cannot scroll further, the mouse wheel scrolls the panel around it.
void PassWheelOnAtEnd(wxScrollHelper& list);

// Scrolls the panels around a window until they show it, or a part of it that is given in client coordinates.
void ScrollIntoView(const wxWindow* window);
void ScrollIntoView(const wxWindow* window, const wxRect& part);

// The width that a vertical scroll bar takes from what the window shows. The toolkit's own metric is -1 in some themes.
int GetScrollBarWidth(const wxWindow* scrolled);

// Lets the panel scroll to a control that gets the focus by a key, but not by a click, which would miss what moves away
// beneath it.
void ScrollToFocusFromKeys(wxWindow* panel);

}  // namespace tarvel::client
