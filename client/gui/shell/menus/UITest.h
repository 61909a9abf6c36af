#pragma once

namespace tarvel::client {

class FrameGUI;

// Starts a scripted tour that opens pages, types into a search and closes them again. It never closes a page that it
// did not open. GUI thread only.
void RunUITest(FrameGUI& frame);

}  // namespace tarvel::client
