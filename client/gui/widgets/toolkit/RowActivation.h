#pragma once

#include <functional>

class wxListBox;

namespace tarvel::client {

// Calls back on a double click on a row, and on Enter, which then does not press the dialog's default button, too.
void OnRowActivated(wxListBox* list, std::function<void()> callback);

// The same for a callback that removes the selected row. Enter does nothing without a selection, so a key that is held
// down removes one row only.
void RemoveRowOnActivation(wxListBox* list, std::function<void()> remove);

}  // namespace tarvel::client
