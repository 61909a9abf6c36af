#pragma once

class wxTopLevelWindow;

// The second half of a double click is meant for what was there before: who double-clicks the button that closes a
// dialog presses what lies behind it. GUI thread only.

namespace tarvel::client {

void NoteEndOfDialog();  // while the event that ends it is being handled
// From now on, nothing in this window gets a press that is the second half of a double click on the button of a dialog.
void DropSecondClicks(wxTopLevelWindow* window);
// Whether what appeared at this uptime has been there for less than the time of a double click.
bool IsJustNow(double uptime);

}  // namespace tarvel::client
