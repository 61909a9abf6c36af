#pragma once

class wxWindow;

namespace tarvel::client {

// Hides a child window now, and destroys it once no dialog, menu or drag is open: one of those may have been started by
// the window, whose handler is then still on the stack. GUI thread only.
void DestroyLater(wxWindow* window);

}  // namespace tarvel::client
