#include "client/gui/widgets/controls/BetterStaticText.h"

#include <unordered_map>

#include <wx/settings.h>

#include "client/core/options/ClientPaths.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Geometry.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_TOOLTIP_LENGTH = 2000;

// Adds up the widths of single characters: measuring whole lines takes seconds for a long text.
wxString WrapText(const wxWindow* window, const wxString& text, int width) {
    std::unordered_map<wchar_t, int> widths;
    std::wstring wrapped;
    size_t last_blank = std::wstring::npos;  // in the current line
    int line_width = 0, word_width = 0;
    for (wchar_t character : text.ToStdWstring()) {
        auto [entry, is_new] = widths.try_emplace(character);
        if (is_new) entry->second = window->GetTextExtent(wxString(character)).x;
        const bool overflows = line_width > 0 && line_width + entry->second > width;
        if (character == '\n' || (character == ' ' && overflows)) {
            wrapped += '\n';
            last_blank = std::wstring::npos;
            line_width = word_width = 0;
            continue;
        }
        if (overflows) {
            if (last_blank == std::wstring::npos) {
                wrapped += '\n';
                word_width = 0;
            } else {
                wrapped[std::exchange(last_blank, std::wstring::npos)] = '\n';
            }
            line_width = word_width;
        }
        if (character == ' ') last_blank = wrapped.size();
        word_width = character == ' ' ? 0 : word_width + entry->second;
        line_width += entry->second;
        wrapped += character;
    }
    return wrapped;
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
    if (bold_ && !text.empty() && SetLabelMarkup("<b>" + EscapeMarkup(text) + "</b>")) {
        m_labelOrig = EscapeMnemonics(text);  // SetLabelMarkup drops "&" from what GetLabel returns
    } else {
        SetLabel(EscapeMnemonics(text));
    }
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
