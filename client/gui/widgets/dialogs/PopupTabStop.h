#pragma once

class wxTopLevelWindow;

namespace tarvel::client {

// Makes the popups the last stop in the Tab order of the main window. They are a window of their own, and never take
// the focus in another way. The main window gets it back when Tab leaves the popups, on Escape, and when the control
// that has it goes. GUI thread only.
void AddPopupsToTabOrder(wxTopLevelWindow* main_window, wxTopLevelWindow* popups);

}  // namespace tarvel::client
