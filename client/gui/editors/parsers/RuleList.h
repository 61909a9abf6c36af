#pragma once

#include "client/gui/widgets/lists/EditableListBoxes.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"

namespace tarvel::client {

// The ordered steps of a formula. One is selected at a time, and "X" removes it without asking.
template <class T>
class RuleList : public EditableListBox<T> {
    using Base = EditableListBox<T>;

public:
    // "add" runs `edit` on `new_rule`.
    RuleList(wxWindow* parent, const std::vector<T>& rules, typename Base::ToText to_text, T new_rule,
             const typename Base::EditFunction& edit)
        : Base(parent, 6, std::move(to_text), [edit, new_rule] { return edit(new_rule); }, edit, true) {
        this->MakeQueueButtons(true, true);
        this->AddDatas(rules);
    }

    // Removing the last rule shows this message instead.
    void KeepOne(std::string message) { keep_one_message_ = std::move(message); }

private:
    bool ConfirmDelete() override {
        if (keep_one_message_.empty() || this->GetCount() > 1) return true;
        ShowMessageBox(this, keep_one_message_);
        return false;
    }

    std::string keep_one_message_;
};

}  // namespace tarvel::client
