#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include <wx/clrpicker.h>
#include <wx/panel.h>

#include "client/core/display/Colour.h"

namespace tarvel::client {

class SpinCtrl;

// Reads "#FF0000". Characters other than hexadecimal digits are ignored; exactly six digits must remain.
std::optional<Colour> ParseHexColour(std::string_view text);

// A colour picker whose context menu copies and pastes the colour as hexadecimal text.
class BetterColourControl : public wxColourPickerCtrl {
public:
    explicit BetterColourControl(wxWindow* parent, const Colour& colour = {});

    Colour GetValue() const;  // opaque
    void SetValue(const Colour& colour);

    void ShowMenu();

private:
    void ImportHexFromClipboard();
};

class AlphaColourControl : public wxPanel {
public:
    explicit AlphaColourControl(wxWindow* parent, const Colour& colour = {});

    Colour GetValue() const;
    void SetValue(const Colour& colour);

private:
    BetterColourControl* picker_;
    SpinCtrl* alpha_;
};

}  // namespace tarvel::client
