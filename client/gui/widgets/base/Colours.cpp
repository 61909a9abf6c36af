#include "client/gui/widgets/base/Colours.h"

#include <algorithm>

#include <fmt/format.h>
#include <gtk/gtk.h>
#include <wx/button.h>
#include <wx/settings.h>

#include "client/gui/widgets/base/WxText.h"

namespace tarvel::client {

namespace {

// Unlike SetForegroundColour, this lets the button turn grey while it is disabled.
void SetButtonTextColour(GtkWidget* button, const wxColour& colour) {
    constexpr const char* PROVIDER = "text-colour";
    auto* provider = static_cast<GtkCssProvider*>(g_object_get_data(G_OBJECT(button), PROVIDER));
    if (!provider) {
        provider = gtk_css_provider_new();
        g_object_set_data_full(G_OBJECT(button), PROVIDER, provider, g_object_unref);
        gtk_style_context_add_provider(gtk_widget_get_style_context(button), GTK_STYLE_PROVIDER(provider),
                                       GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    }
    const std::string css =
        fmt::format("button:not(:disabled) {{ color: {}; }}", FromWx(colour.GetAsString(wxC2S_CSS_SYNTAX)));
    gtk_css_provider_load_from_data(provider, css.c_str(), -1, nullptr);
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
    if (dynamic_cast<wxButton*>(window)) return SetButtonTextColour(window->GetHandle(), readable);
    if (window->SetForegroundColour(readable)) window->Refresh();
}

void SetBackgroundAndTextColour(wxWindow* window, const Colour& background) {
    window->SetBackgroundColour(ToWx(background));
    window->SetForegroundColour(ColourIsBright(background) ? *wxBLACK : *wxWHITE);
    window->Refresh();
}

}  // namespace tarvel::client
