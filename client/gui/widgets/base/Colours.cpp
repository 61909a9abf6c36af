#include "client/gui/widgets/base/Colours.h"

#include <algorithm>

#include <wx/settings.h>

namespace tarvel::client {

wxColour ToWx(const Colour& colour) {
    auto part = [](int value) { return static_cast<unsigned char>(std::clamp(value, 0, 255)); };
    return {part(colour.red), part(colour.green), part(colour.blue), part(colour.alpha)};
}

Colour FromWx(const wxColour& colour) {
    if (!colour.IsOk()) return {};
    return {colour.Red(), colour.Green(), colour.Blue(), colour.Alpha()};
}

wxColour GetReadableTextColour(const Colour& colour) {
    if (ColourIsBright(colour) || !wxSystemSettings::GetAppearance().IsDark()) return ToWx(colour);
    auto lighten = [](int value) { return 140 + value * 3 / 4; };
    return ToWx({lighten(colour.red), lighten(colour.green), lighten(colour.blue), colour.alpha});
}

void SetTextColour(wxWindow* window, const Colour& colour) {
    if (window->SetForegroundColour(GetReadableTextColour(colour))) window->Refresh();
}

void SetBackgroundAndTextColour(wxWindow* window, const Colour& background) {
    window->SetBackgroundColour(ToWx(background));
    window->SetForegroundColour(ColourIsBright(background) ? *wxBLACK : *wxWHITE);
    window->Refresh();
}

}  // namespace tarvel::client
