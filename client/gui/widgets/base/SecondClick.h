#pragma once

class wxMouseEvent;
class wxWindow;

// The second half of a double click is meant for what was there before: who double-clicks the button that closes a
// dialog presses what lies behind it. GUI thread only.

namespace tarvel::client {

void NoteEndOfDialog();  // while the event that ends it is being handled
// Whether this press on the window is the second half of a double click on the button of a dialog.
bool IsSecondClick(const wxWindow& window, const wxMouseEvent& press);
// Whether what appeared at this uptime has been there for less than the time of a double click.
bool IsJustNow(double uptime);

}  // namespace tarvel::client
