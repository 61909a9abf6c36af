#include "client/gui/widgets/inputs/HelpRow.h"

#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

LayoutItem HelpRow(wxWindow* parent, std::string message, std::string_view tooltip, std::string_view label_text) {
    auto* label = WithColour(new BetterStaticText(parent, label_text), {0, 0, 255});
    auto* button = new BetterBitmapButton(
        parent, GlobalBMPs::help, [parent, message = std::move(message)] { ShowMessageBox(parent, message); }, tooltip);
    return ButtonRow({label, button});
}

}  // namespace tarvel::client
