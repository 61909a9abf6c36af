#include "client/gui/widgets/dialogs/DialogInputTags.h"

#include "client/core/tag_rules/TagParentsManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/tags/ListBoxTagsStrings.h"
#include "client/gui/widgets/windows/UnenteredText.h"

namespace tarvel::client {

DialogInputTags::DialogInputTags(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                 const std::set<std::string>& tags, std::string_view message)
    : Dialog(parent, "input tags"), context_(context), service_key_(std::move(service_key)), initial_tags_(tags) {
    wxWindow* message_text = message.empty() ? nullptr : WrappedText(this, message, 400);
    list_ = new ListBoxTagsStringsAddRemove(this, context, service_key_);
    list_->SetTags(tags);
    auto* input = new AutoCompleteDropdownTagsWrite(
        this, context, [this](const std::set<std::string>& entered) { EnterTags(entered); }, LOCAL_FILE_SERVICE_KEY,
        service_key_, {.expand_parents = true, .show_paste_button = true, .on_null_entry = [this] { DoOK(); }});

    SetContent(
        Column({message_text, Grow(list_), input,
                ButtonRow({NewDialogButton(this, wxID_OK, "OK"), NewDialogButton(this, wxID_CANCEL, "Cancel")})}),
        {300, -1});
    SetFocusLater(input);
}

bool DialogInputTags::CanCancel() {
    return (!HasUnenteredText(*this) && GetTags() == initial_tags_) || ConfirmLoss(this, CANCEL_QUESTION);
}

std::set<std::string> DialogInputTags::GetTags() const {
    return list_->GetTags();
}

void DialogInputTags::EnterTags(const std::set<std::string>& tags) {
    std::set<std::string> parents;
    for (const std::string& tag : tags) {
        for (const TagText& parent : context_.tag_parents().GetParents(service_key_, tag)) parents.insert(parent.str());
    }
    list_->EnterTags(tags);
    list_->AddTags(parents);
}

}  // namespace tarvel::client
