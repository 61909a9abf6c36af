#include "client/gui/widgets/toolkit/Colours.h"

#include <algorithm>

#include <fmt/format.h>
#include <gtk/gtk.h>
#include <wx/button.h>
#include <wx/settings.h>

#include "client/gui/widgets/toolkit/SharedStyles.h"
#include "client/gui/widgets/toolkit/WxText.h"

namespace tarvel::client {

namespace {

constexpr std::string_view TEXT_COLOUR_CLASS = "text-colour-";

// Unlike SetForegroundColour, this lets the button turn grey while it is disabled.
void SetButtonTextColour(wxWindow* button, const wxColour& colour) {
    GtkStyleContext* context = gtk_widget_get_style_context(button->GetHandle());
    GList* classes = gtk_style_context_list_classes(context);
    for (GList* item = classes; item; item = item->next) {
        const auto* name = static_cast<const char*>(item->data);
        if (std::string_view(name).starts_with(TEXT_COLOUR_CLASS)) gtk_style_context_remove_class(context, name);
    }
    g_list_free(classes);
    const std::string html = FromWx(colour.GetAsString(wxC2S_HTML_SYNTAX));  // "#RRGGBB"
    const std::string name = fmt::format("{}{}", TEXT_COLOUR_CLASS, html.substr(1));
    AddSharedStyle(button, name, fmt::format("button.{}:not(:disabled) {{ color: {}; }}", name, html));
}

}  // namespace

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
    const wxColour readable = GetReadableTextColour(colour);
    if (dynamic_cast<wxButton*>(window)) return SetButtonTextColour(window, readable);
    if (window->SetForegroundColour(readable)) window->Refresh();
}

void SetBackgroundAndTextColour(wxWindow* window, const Colour& background) {
    window->SetBackgroundColour(ToWx(background));
    window->SetForegroundColour(ColourIsBright(background) ? *wxBLACK : *wxWHITE);
    window->Refresh();
}

}  // namespace tarvel::client
