#include "client/gui/widgets/controls/ColourControls.h"

#include <fmt/format.h>

#include "client/gui/widgets/controls/BetterStaticText.h"
#include "client/gui/widgets/controls/ControlRow.h"
#include "client/gui/widgets/controls/Inputs.h"
#include "client/gui/widgets/toolkit/Colours.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "client/gui/widgets/windows/MenuKey.h"
#include "client/gui/widgets/windows/Menus.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

std::optional<Colour> ParseHexColour(std::string_view text) {
    const std::string digits = HexFilter(ToLower(text));
    if (digits.size() != 6) return std::nullopt;
    const int number = std::stoi(digits, nullptr, 16);
    return Colour{number >> 16, (number >> 8) & 255, number & 255};
}

BetterColourControl::BetterColourControl(wxWindow* parent, const Colour& colour)
    : wxColourPickerCtrl(parent, wxID_ANY) {
    SetValue(colour);
    OpenMenuByRightClickOrKey(GetPickerCtrl(), [this] { ShowMenu(); });
}

Colour BetterColourControl::GetValue() const {
    Colour colour = FromWx(GetColour());
    colour.alpha = 255;
    return colour;
}

void BetterColourControl::SetValue(const Colour& colour) {
    SetColour(ToWx(Colour{colour.red, colour.green, colour.blue}));
}

void BetterColourControl::ShowMenu() {
    const Colour colour = GetValue();
    const std::string hex = fmt::format("#{:02X}{:02X}{:02X}", colour.red, colour.green, colour.blue);
    wxMenu* menu = CreateMenu();
    AppendMenuItem(menu, fmt::format("copy {} to the clipboard", hex), "Copy the current colour to the clipboard.",
                   [hex] { ToClipboard(hex); });
    AppendMenuItem(menu, "import a hex colour from the clipboard",
                   "Look at the clipboard for a colour in the format #FF0000, and set the colour.",
                   [this] { ImportHexFromClipboard(); });
    ShowPopupMenu(this, menu);
}

void BetterColourControl::ImportHexFromClipboard() {
    std::optional<Colour> colour;
    try {
        colour = ParseHexColour(GetClipboardText());
    } catch (const TarvelException& error) {
        throw VetoException(error.what());
    }
    if (!colour) throw VetoException("That did not appear to be a hex string!");
    SetValue(*colour);
    wxColourPickerEvent event(this, GetId(), GetColour());
    ProcessWindowEvent(event);
}

AlphaColourControl::AlphaColourControl(wxWindow* parent, const Colour& colour)
    : wxPanel(parent),
      picker_(new BetterColourControl(this, colour)),
      alpha_(new SpinCtrl(this, 0, 255, colour.alpha)) {
    SetSizer(ControlRow({picker_, new BetterStaticText(this, "alpha: "), alpha_}));
}

Colour AlphaColourControl::GetValue() const {
    Colour colour = picker_->GetValue();
    colour.alpha = alpha_->GetValue();
    return colour;
}

void AlphaColourControl::SetValue(const Colour& colour) {
    picker_->SetValue(colour);
    alpha_->SetValue(colour.alpha);
}

}  // namespace tarvel::client
