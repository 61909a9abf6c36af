#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "foundation/base/StableSort.h"

namespace tarvel::client {

template <class T>
struct CheckChoice {
    std::string label;
    T value;
    bool checked = false;
};

// A check list, sorted by label. Its value is the values of the ticked entries, in list order.
template <class T>
class EditChooseMultiple : public ChoicePanel<std::vector<T>> {
public:
    EditChooseMultiple(wxWindow* parent, std::vector<CheckChoice<T>> choices)
        : ChoicePanel<std::vector<T>>(parent), list_(new BetterCheckListBox<T>(this)) {
        StableSort(choices, [](const auto& a, const auto& b) { return a.label < b.label; });
        for (auto& choice : choices) list_->Append(choice.label, std::move(choice.value), choice.checked);
        list_->SetMinSize({320, 420});
        FillWithSingleControl(this, list_);
    }

    std::vector<T> GetValue() override { return list_->GetChecked(); }

private:
    BetterCheckListBox<T>* const list_;
};

// Runs that panel in a dialog. Returns nullopt on cancel.
template <class T>
std::optional<std::vector<T>> ChooseMultiple(wxWindow* parent, const WindowTitle& title,
                                             std::vector<CheckChoice<T>> choices) {
    return EditInDialog<EditChooseMultiple<T>>(parent, title, std::move(choices));
}

}  // namespace tarvel::client
