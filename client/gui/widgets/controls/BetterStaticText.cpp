#include "client/gui/widgets/controls/BetterStaticText.h"

#include <algorithm>

#include <wx/settings.h>

#include "client/core/options/ClientPaths.h"
#include "client/gui/widgets/base/GUIContext.h"
#include "client/gui/widgets/base/Geometry.h"
#include "client/gui/widgets/base/WindowHelpers.h"
#include "client/gui/widgets/base/WxText.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_LINE_LENGTH = 500;  // no line of a wrapped text holds more characters
constexpr size_t MAX_TOOLTIP_LENGTH = 2000;

// The number of characters at the start of the line that fit into the width; at least one.
size_t CountFitting(const wxWindow* window, const wxString& line, int width) {
    size_t low = 1, high = std::min(line.length(), MAX_LINE_LENGTH);
    if (window->GetTextExtent(line.Left(high)).x <= width) return high;
    while (low < high) {
        const size_t middle = (low + high + 1) / 2;
        if (window->GetTextExtent(line.Left(middle)).x <= width) {
            low = middle;
        } else {
            high = middle - 1;
        }
    }
    return low;
}

wxString WrapText(const wxWindow* window, const wxString& text, int width) {
    wxString wrapped;
    for (wxString rest : wxSplit(text, '\n', '\0')) {
        while (!rest.empty()) {
            const size_t fitting = CountFitting(window, rest, width);
            if (fitting == rest.length()) break;
            const size_t blank = rest.rfind(' ', fitting);
            const bool at_blank = blank != wxString::npos && blank > 0;
            wrapped << rest.Left(at_blank ? blank : fitting) << '\n';
            rest.erase(0, at_blank ? blank + 1 : fitting);
        }
        wrapped << rest << '\n';
    }
    return wrapped.RemoveLast(wrapped.empty() ? 0 : 1);
}

wxString EscapeMarkup(wxString text) {
    text.Replace("&", "&amp;");
    text.Replace("<", "&lt;");
    text.Replace(">", "&gt;");
    return text;
}

}  // namespace

BetterStaticText::BetterStaticText(wxWindow* parent, std::string_view text, long style, bool tooltip_label)
    : wxStaticText(parent, wxID_ANY, {}, wxDefaultPosition, wxDefaultSize, style | wxST_NO_AUTORESIZE),
      tooltip_label_(tooltip_label || IsEllipsized()) {
    SetMinSize({IsEllipsized() ? ConvertTextToPixelWidth(this, 4) : -1, -1});
    SetText(text);
}

void BetterStaticText::SetText(std::string_view text) {
    if (text == text_) return;
    text_ = text;
    ShowText();
    if (tooltip_label_) SetToolTipText(this, CutToCodePoints(text_, MAX_TOOLTIP_LENGTH));
}

void BetterStaticText::SetLabelText(const wxString& text) {
    SetText(FromWx(text));
}

void BetterStaticText::SetWrapWidth(std::optional<int> pixels) {
    if (std::exchange(wrap_width_, pixels) != pixels) ShowText();
}

void BetterStaticText::SetBold(bool bold) {
    if (std::exchange(bold_, bold) != bold) ShowText();
}

void BetterStaticText::ShowText() {
    const bool in_layout = GetContainingSizer() != nullptr;
    const wxSize old_need = in_layout ? GetEffectiveMinSize() : wxSize();
    const wxString text = wrap_width_ ? WrapText(this, ToWx(text_), *wrap_width_) : ToWx(text_);
    if (!bold_ || text.empty() || !SetLabelMarkup("<b>" + EscapeMarkup(text) + "</b>")) SetLabel(EscapeMnemonics(text));
    InvalidateBestSize();
    if (!in_layout) return SetSize(GetEffectiveMinSize());

    // A label that fills a column and still fits into it needs no new layout.
    const wxSize need = GetEffectiveMinSize();
    const bool has_spare_width = GetSize().x > old_need.x && GetSize().x >= need.x;
    if (need.y != old_need.y || (need.x != old_need.x && !has_spare_width)) PostSizeChangedEvent(this);
}

BetterStaticText* WrappedText(wxWindow* parent, std::string_view text, int wrap_width) {
    auto* label = new BetterStaticText(parent);
    label->SetWrapWidth(wrap_width);
    label->SetText(text);
    return label;
}

BetterHyperLink::BetterHyperLink(wxWindow* parent, std::string_view label, std::string url)
    : BetterStaticText(parent, label) {
    SetFont(GetFont().Underlined());
    SetForegroundColour(wxSystemSettings::GetColour(wxSYS_COLOUR_HOTLIGHT));
    SetCursor(wxCursor(wxCURSOR_HAND));
    SetToolTipText(this, url);
    Bind(wxEVT_LEFT_DOWN,
         [url = std::move(url)](wxMouseEvent&) { LaunchURLInWebBrowser(url, GUIContext::Current().options()); });
}

}  // namespace tarvel::client
