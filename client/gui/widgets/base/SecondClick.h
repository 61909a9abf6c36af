#pragma once

class wxTopLevelWindow;

// The second half of a double click is meant for what was there before: who double-clicks the button that closes a
// window presses what lies behind it. GUI thread only.

namespace tarvel::client {

void NoteClosingClick();  // if the event that closes a dialog or a frame is a click
// From now on, nothing in this window gets the second press of a double click that has closed another window.
void DropSecondClicks(wxTopLevelWindow* window);
// Whether what appeared at this uptime has been there for less than the time of a double click.
bool IsJustNow(double uptime);

}  // namespace tarvel::client
