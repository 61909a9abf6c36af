#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include <wx/panel.h>

namespace tarvel::client {

class TextCtrl;

// A text box whose text is handed over on Enter, and a button that hands over each line of the clipboard. GUI thread
// only.
class TextAndPasteCtrl : public wxPanel {
public:
    using AddCallback = std::function<void(const std::vector<std::string>& texts)>;

    // A screen reader speaks the name.
    TextAndPasteCtrl(wxWindow* parent, std::string_view name, AddCallback add, bool allow_empty_input = false);

    std::string GetValue() const;
    void SetValue(std::string_view text);
    void SetExample(const std::string& example);  // see ExampleText.h
    void EnterText();                             // like Enter
    void SetFocus() override;

private:
    void Paste();

    const AddCallback add_;
    const bool allow_empty_input_;
    TextCtrl* text_;
};

}  // namespace tarvel::client
