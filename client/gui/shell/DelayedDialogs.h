#pragma once

#include <functional>
#include <string>

#include "client/controller/GUIThread.h"
#include "client/core/jobs/DaemonHold.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

class FrameGUI;

// A daemon whose stored objects the user edits in a dialog.
struct EditedDaemon {
    DaemonHold::Work work;
    const std::atomic<bool>& running;  // its flag in Globals.h
    const char* waiting_text;          // for the popup while it finishes its run
    const Topic<>& notice;             // published at the end, however the command ends
};

// Runs the command on a worker once the daemon has stopped, and keeps the daemon stopped until the command returns. One
// such command runs at a time. The command reads the objects, may show a dialog through
// `gui_thread().CallBlocking(window, …)`, and writes the result synchronously. It ends quietly when the main window
// closes. Call this on the GUI thread.
void RunDelayedDialog(FrameGUI& frame, const EditedDaemon& daemon,
                      std::function<void(const WindowToken& window)> command);

}  // namespace tarvel::client
