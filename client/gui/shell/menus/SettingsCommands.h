#pragma once

namespace tarvel::client {

class FrameGUI;

// Each runs its modal dialog. GUI thread only.
void ManageOptions(FrameGUI& frame);
void ManageShortcuts(FrameGUI& frame);

}  // namespace tarvel::client
