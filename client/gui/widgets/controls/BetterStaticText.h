#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <string_view>

#include <wx/stattext.h>

namespace tarvel::client {

// A label that shows any text as it is, and is not redrawn for the text that it already has. With a wxST_ELLIPSIZE_…
// style it asks for little width (so let it fill a column, or Grow it in a row) and has its text as its tooltip.
class BetterStaticText : public wxStaticText {
public:
    explicit BetterStaticText(wxWindow* parent, std::string_view text = {}, long style = 0, bool tooltip_label = false);

    void SetText(std::string_view text);
    const std::string& GetText() const { return text_; }  // as it was set, without wrapping

    // Other names of SetText.
    void SetLabelText(const wxString& text) override;
    void SetLabelText(const std::convertible_to<std::string_view> auto& text) { SetText(text); }

    // Wraps this and later texts; words that are longer than a line are broken.
    void SetWrapWidth(std::optional<int> pixels);
    void SetBold(bool bold = true);

private:
    void ShowText();

    std::string text_;
    std::optional<int> wrap_width_;
    bool tooltip_label_;
    bool bold_ = false;
};

// For explanations and messages.
BetterStaticText* WrappedText(wxWindow* parent, std::string_view text, int wrap_width = 560);

// A label that opens a URL in the web browser.
class BetterHyperLink : public BetterStaticText {
public:
    BetterHyperLink(wxWindow* parent, std::string_view label, std::string url);
};

}  // namespace tarvel::client
