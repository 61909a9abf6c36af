#pragma once

#include <string>

namespace tarvel::test {

// Presses the real Enter key in the next dialog (see Dialogs.h), where this button must have the focus.
void PressEnterInNextDialog(std::string focused_button_label, std::string expected_text = "");

// Holds the real key down until it has repeated several times.
void HoldKey(int key);

}  // namespace tarvel::test
