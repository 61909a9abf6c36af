#pragma once

#include <string_view>

#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

// Gives the button another label now, and returns the options with which WindowTasks::Run disables the button and
// restores it when the work ends. The button keeps its width.
inline WindowTasks::RunOptions BusyButton(BetterButton* button, std::string_view busy_label) {
    const wxString label = button->GetLabelText();
    button->SetMinSize({button->GetBestSize().x, wxDefaultCoord});
    button->SetText(busy_label);
    return {.disable = {button}, .finally = [button, label] { button->SetLabelText(label); }};
}

}  // namespace tarvel::client
