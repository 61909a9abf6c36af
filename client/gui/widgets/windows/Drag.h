#pragma once

#include <functional>
#include <memory>

class wxDataObject;
class wxWindow;

namespace tarvel::client {

enum class DragActions { COPY, COPY_OR_MOVE };

// Drags the data from the window to wherever the user lets go of the button. Call it while the press or the motion that
// begins the drag is handled. The callback runs once the data was taken, unless the top-level window has closed by
// then.
//
// Returns at once. The toolkit's wxDropSource returns when the target has answered, which a program that hangs never
// does, and until then no window takes a key or a click. GUI thread only.
void StartDrag(wxWindow* window, std::unique_ptr<wxDataObject> data, DragActions actions,
               std::function<void()> on_taken = {});

}  // namespace tarvel::client
