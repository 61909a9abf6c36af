#pragma once

#include <functional>
#include <memory>

namespace tarvel::client {

class ClientGUI;

// Makes every stored object of the client readable.
void RegisterClientObjects();

// The client's main function, but for its windows: reads the command line, settles the database folder, opens the log,
// and runs the client to its end. Returns the exit code of the process: 0 only when the client started and ended as it
// should. The windows are made first, on the GUI thread; make_gui returns null when there is no display.
int RunClient(int argc, char** argv, const std::function<std::unique_ptr<ClientGUI>()>& make_gui);

}  // namespace tarvel::client
