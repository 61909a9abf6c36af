#pragma once

class wxWindow;

namespace tarvel::client {

// Draws the frame that group boxes, tables and previews share, above the outermost pixels of the window and of its
// children. The window needs no border of its own (wxBORDER_NONE) and no margin. Does nothing if it has the frame.
void AddSoftFrame(wxWindow* window, int corner_radius = 0);

}  // namespace tarvel::client
