#pragma once

namespace tarvel::client {

class FrameGUI;

// Opens the about box, once a worker has asked ffmpeg for its version. GUI thread only.
void ShowAboutWindow(FrameGUI& frame);

}  // namespace tarvel::client
