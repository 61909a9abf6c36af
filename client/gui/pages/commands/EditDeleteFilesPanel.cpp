#include "client/gui/pages/commands/EditDeleteFilesPanel.h"

#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

namespace {

BetterRadioBox<size_t>* MakeRadioBox(wxWindow* parent, const std::vector<std::string>& labels) {
    Choices<size_t> choices;
    for (const std::string& label : labels) choices.emplace_back(label, choices.size());
    return new BetterRadioBox<size_t>(parent, choices, wxVERTICAL);
}

}  // namespace

EditDeleteFilesPanel::EditDeleteFilesPanel(wxWindow* parent, const ClientOptions& options,
                                           std::vector<DeleteChoice> choices, const std::string& default_reason)
    : ChoicePanel(parent), choices_(std::move(choices)), reasons_{default_reason} {
    const bool advanced = options.GetBoolean("use_advanced_file_deletion_dialog");

    wxWindow* question = nullptr;
    if (advanced && choices_.size() > 1) {
        std::vector<std::string> texts;
        for (const DeleteChoice& choice : choices_) texts.push_back(choice.text);
        question = action_radio_ = MakeRadioBox(this, texts);
        action_radio_->OnChange([this] { UpdateControls(); });
    } else {
        question = WrappedText(this, choices_.front().text);
    }

    StaticBox* reason_box = nullptr;
    if (advanced) {
        std::ranges::copy(options.GetStringList("advanced_file_deletion_reasons"), std::back_inserter(reasons_));
        std::vector<std::string> labels = reasons_;
        labels.emplace_back("custom");
        reason_box = new StaticBox(this, "reason");
        reason_radio_ = MakeRadioBox(reason_box, labels);
        reason_radio_->OnChange([this] {
            UpdateControls();
            if (IsCustomReason()) custom_reason_->SetFocus();
        });
        custom_reason_ = new TextCtrl(reason_box);
        custom_reason_->OnEnter([this] { OKParent(); });
        reason_box->Add({reason_radio_, WrapInGrid(reason_box, {{"custom reason: ", custom_reason_}})});
        UpdateControls();
    }
    SetSizer(Column({{question, wxSizerFlags().Expand().Border(wxALL, 8)}, reason_box}));
    // The dialog gets its buttons later. Enter sends files to the trash, but deletes none for good: the two questions
    // look alike, and a file may stay on show after the first.
    const int default_button = choices_.front().CanBeTakenBack() ? wxID_OK : wxID_CANCEL;
    CallAfter([this, default_button] { FindWindowById(default_button, wxGetTopLevelParent(this))->SetFocus(); });
}

const DeleteChoice& EditDeleteFilesPanel::GetChoice() const {
    return choices_[action_radio_ ? action_radio_->GetValue() : 0];
}

bool EditDeleteFilesPanel::IsCustomReason() const {
    return reason_radio_ && reason_radio_->GetValue() == reasons_.size();
}

void EditDeleteFilesPanel::UpdateControls() {
    reason_radio_->Enable(GetChoice().TakesReason());
    custom_reason_->Enable(GetChoice().TakesReason() && IsCustomReason());
}

DeleteJobs EditDeleteFilesPanel::GetValue() {
    if (IsCustomReason()) return MakeDeleteJobs(GetChoice(), custom_reason_->GetText());
    return MakeDeleteJobs(GetChoice(), reasons_[reason_radio_ ? reason_radio_->GetValue() : 0]);
}

}  // namespace tarvel::client
