#pragma once

#include <string>
#include <string_view>

#include "client/gui/widgets/base/Layout.h"

namespace tarvel::client {

// For the top of a panel's column: "help for this panel -->" and a button that shows the message.
LayoutItem HelpRow(wxWindow* parent, std::string message, std::string_view tooltip = {},
                   std::string_view label_text = "help for this panel -->");

}  // namespace tarvel::client
