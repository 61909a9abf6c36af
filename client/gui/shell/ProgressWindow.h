#pragma once

#include "client/controller/ClientGUI.h"

namespace tarvel::client {

// Runs the work on a thread of its own, while a small window shows its latest text. It needs neither the controller
// nor the main loop. Returns when the work has ended, and passes its error on. GUI thread only.
void RunInProgressWindow(const std::string& title, const std::function<void(const ClientGUI::ShowProgress&)>& work);

}  // namespace tarvel::client
