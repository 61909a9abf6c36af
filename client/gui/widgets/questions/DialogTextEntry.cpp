#include "client/gui/widgets/questions/DialogTextEntry.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/QuestionPanels.h"

namespace tarvel::client {

DialogTextEntry::DialogTextEntry(wxWindow* parent, std::string_view message, const TextEntryOptions& options)
    : Dialog(parent, options.title, FramePosition::CENTER), allow_blank_(options.allow_blank) {
    LayoutItem question = QuestionText(this, message);
    question.flags.Border(wxALL, 4);
    auto* column = Column({question});
    for (const std::string& suggestion : options.suggestions) {
        AddToSizer(column, new BetterButton(this, suggestion, [this, suggestion] {
                       chosen_suggestion_ = suggestion;
                       DoOK();
                   }));
    }

    text_ = new TextCtrl(this, options.default_text, options.password ? wxTE_PASSWORD : 0);
    if (options.max_chars) text_->SetMaxLength(static_cast<unsigned long>(*options.max_chars));
    text_->OnChange([this] { EnableOK(); });
    text_->OnEnter([this] {
        if (ok_->IsEnabled()) DoOK();
    });
    ok_ = NewDialogButton(this, wxID_OK, "ok");
    EnableOK();

    AddToSizer(column, text_);
    AddToSizer(column, Gap(6));
    AddToSizer(column, ButtonRow({ok_, NewDialogButton(this, wxID_CANCEL, "cancel")}));
    SetContent(column, {340, -1});
    SetFocusLater(text_);
}

std::string DialogTextEntry::GetValue() const {
    return chosen_suggestion_.value_or(text_->GetText());
}

bool DialogTextEntry::CanOK() {
    return allow_blank_ || !GetValue().empty();
}

void DialogTextEntry::EnableOK() {
    ok_->Enable(allow_blank_ || !text_->IsEmpty());
}

}  // namespace tarvel::client
