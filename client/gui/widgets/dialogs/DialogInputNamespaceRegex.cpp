#include "client/gui/widgets/dialogs/DialogInputNamespaceRegex.h"

#include <fmt/format.h>

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/RegexButton.h"
#include "foundation/base/text/Regex.h"

namespace tarvel::client {

DialogInputNamespaceRegex::DialogInputNamespaceRegex(wxWindow* parent, std::string_view tag_namespace,
                                                     std::string_view regex)
    : Dialog(parent, "configure quick namespace") {
    auto* intro = new BetterStaticText(this,
                                       "Put the namespace (e.g. page) on the left.\n"
                                       "Put the regex (e.g. [1-9]+\\d*(?=.{4}$)) on the right.\n"
                                       "All files will be tagged with \"namespace:regex\".");
    namespace_ = new TextCtrl(this, tag_namespace);
    auto* colon = new BetterStaticText(this, ":");
    regex_ = new TextCtrl(this, regex);
    SetMinSizeInCharacters(regex_, 32);
    for (TextCtrl* text : {namespace_, regex_}) text->OnEnter([this] { DoOK(); });

    SetContent(Column({
        intro,
        Row({Grow(namespace_, 1), colon, Grow(regex_, 2)}),
        ButtonRow({new RegexButton(this)}),
        ButtonRow({new BetterHyperLink(this, "a good regex introduction", "https://www.regular-expressions.info/")}),
        ButtonRow({new BetterHyperLink(this, "regex practise", "https://regex101.com/")}),
        Gap(),
        ButtonRow({NewDialogButton(this, wxID_OK, "OK"), NewDialogButton(this, wxID_CANCEL, "Cancel")}),
    }));
    SetFocusLater(namespace_);
}

std::pair<std::string, std::string> DialogInputNamespaceRegex::GetInfo() const {
    return {namespace_->GetText(), regex_->GetText()};
}

bool DialogInputNamespaceRegex::CanOK() {
    if (namespace_->IsEmpty()) {
        ShowMessageBox(this, "Please enter something for the namespace.");
        return false;
    }
    try {
        const Regex compiled(regex_->GetText());
    } catch (const RegexException& error) {
        ShowMessageBox(this, fmt::format("That regex would not compile!\n\n{}", error.what()));
        return false;
    }
    return true;
}

}  // namespace tarvel::client
