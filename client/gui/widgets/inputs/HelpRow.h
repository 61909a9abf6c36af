#pragma once

#include <string>
#include <string_view>

#include "client/gui/widgets/toolkit/Layout.h"

namespace tarvel::client {

class BetterBitmapButton;

// A label, and the help button that it points to. A click on the label presses the button. The button never has the
// focus when its window opens.
LayoutItem HelpButtonRow(BetterBitmapButton* button, std::string_view label_text = "help for this panel -->");

// For the top of a panel's column: "help for this panel -->" and a button that shows the message.
LayoutItem HelpRow(wxWindow* parent, std::string message, std::string_view tooltip = {},
                   std::string_view label_text = "help for this panel -->");

}  // namespace tarvel::client
