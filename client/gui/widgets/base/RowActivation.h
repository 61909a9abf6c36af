#pragma once

#include <functional>

class wxListBox;

namespace tarvel::client {

// Calls back on a double click on a row, and on Enter, which then does not press the dialog's default button, too.
void OnRowActivated(wxListBox* list, std::function<void()> callback);

}  // namespace tarvel::client
