#pragma once

#include <vector>

#include <wx/mousestate.h>

#include "foundation/base/Bytes.h"

// What the mouse does on the tab strips: clicks, dragging a tab, and dropping tabs and files. GUI thread only.

namespace tarvel::client {

class PagesNotebook;

void BindTabMouse(PagesNotebook& notebook);  // each notebook calls this once

// These act on the notebook under the position, which is `top` or one inside it.
void EventMenuFromScreenPosition(PagesNotebook& top, wxPoint screen_position);
void EventNewPageFromScreenPosition(PagesNotebook& top, wxPoint screen_position);

// `mouse` holds the screen position and the modifier keys of the drop. Unknown page keys are ignored.
void PageDragAndDropDropped(PagesNotebook& top, const Bytes& page_key, const wxMouseState& mouse);
void MediaDragAndDropDropped(PagesNotebook& top, const Bytes& source_page_key, const std::vector<Hash>& hashes,
                             const wxMouseState& mouse);

}  // namespace tarvel::client
