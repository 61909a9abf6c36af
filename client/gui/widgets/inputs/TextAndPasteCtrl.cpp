#include "client/gui/widgets/inputs/TextAndPasteCtrl.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/ExampleText.h"
#include "client/gui/widgets/toolkit/SpokenNames.h"
#include "client/gui/widgets/windows/UnenteredText.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

TextAndPasteCtrl::TextAndPasteCtrl(wxWindow* parent, std::string_view name, AddCallback add, bool allow_empty_input)
    : wxPanel(parent), add_(std::move(add)), allow_empty_input_(allow_empty_input) {
    text_ = new TextCtrl(this);
    text_->OnEnter([this] { EnterText(); });
    MarkAsEntryBox(text_);
    SetSpokenName(text_, name);
    auto* paste_button = new BetterBitmapButton(
        this, GlobalBMPs::paste, [this] { Paste(); },
        "Paste multiple inputs from the clipboard. Assumes the texts are newline-separated.");
    SetSizer(Row({Grow(text_), paste_button}));
}

std::string TextAndPasteCtrl::GetValue() const {
    return text_->GetText();
}

void TextAndPasteCtrl::SetValue(std::string_view text) {
    text_->SetText(text);
}

void TextAndPasteCtrl::SetExample(const std::string& example) {
    client::SetExample(text_, example);
}

void TextAndPasteCtrl::SetFocus() {
    text_->SetFocus();
}

void TextAndPasteCtrl::EnterText() {
    std::vector<std::string> texts = DeserialiseNewlinedTexts(text_->GetText());
    if (texts.empty() && !allow_empty_input_) return;
    if (texts.empty()) texts.emplace_back();
    const auto alive = GetWindowToken(this);
    add_(texts);
    if (!alive.expired()) text_->SetText("");
}

void TextAndPasteCtrl::Paste() {
    std::string pasted;
    try {
        pasted = GetClipboardText();
    } catch (const DataMissing& error) {
        return ShowMessageBox(this, error.what());
    }
    try {
        const std::vector<std::string> texts = DeserialiseNewlinedTexts(pasted);
        if (!texts.empty()) add_(texts);
    } catch (const ShutdownException&) {
        throw;
    } catch (const std::exception&) {
        PrintException();
        ShowMessageBox(this, "I could not understand what was in the clipboard");
    }
}

}  // namespace tarvel::client
