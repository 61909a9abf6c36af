#pragma once

class wxMouseEvent;
class wxWindow;

// Who double-clicks the button that closes a dialog presses, the second time, what lies behind it. GUI thread only.

namespace tarvel::client {

void NoteEndOfDialog();  // while the event that ends it is being handled
// Whether this press on the window is the second half of a double click on the button of a dialog.
bool IsSecondClick(const wxWindow& window, const wxMouseEvent& press);

}  // namespace tarvel::client
