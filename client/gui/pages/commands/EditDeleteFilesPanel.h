#pragma once

#include <string>
#include <vector>

#include "client/gui/pages/commands/DeleteChoices.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class ClientOptions;
class TextCtrl;
template <class T>
class BetterRadioBox;

// The panel of the dialog "Delete files?". It asks the question of the first choice; with the advanced deletion dialog
// switched on, it offers all choices and a reason.
class EditDeleteFilesPanel : public ChoicePanel<DeleteJobs> {
public:
    // There is at least one choice.
    EditDeleteFilesPanel(wxWindow* parent, const ClientOptions& options, std::vector<DeleteChoice> choices,
                         const std::string& default_reason);

    DeleteJobs GetValue() override;

private:
    const DeleteChoice& GetChoice() const;
    bool IsCustomReason() const;
    void UpdateControls();

    const std::vector<DeleteChoice> choices_;
    std::vector<std::string> reasons_;
    // Null where they are not shown. The values are indices into choices_ and reasons_; the one after the last reason
    // stands for "custom".
    BetterRadioBox<size_t>* action_radio_ = nullptr;
    BetterRadioBox<size_t>* reason_radio_ = nullptr;
    TextCtrl* custom_reason_ = nullptr;
};

}  // namespace tarvel::client
