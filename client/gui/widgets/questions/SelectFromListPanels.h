#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "client/gui/widgets/windows/Panels.h"

class wxListBox;

namespace tarvel::client {

// The panels behind SelectFromList and SelectFromListButtons. Their value is an index into the labels as given.

class EditSelectFromListPanel : public ChoicePanel<size_t> {
public:
    EditSelectFromListPanel(wxWindow* parent, const std::vector<std::string>& labels,
                            std::optional<size_t> index_to_select, bool sort);

    size_t GetValue() override;

private:
    void EventChar(wxKeyEvent& event);

    std::vector<size_t> row_indices_;
    wxListBox* list_;
    std::string typed_;  // the start of the wanted row
    double typed_at_ = 0;
};

class EditSelectFromListButtonsPanel : public ChoicePanel<size_t> {
public:
    EditSelectFromListButtonsPanel(wxWindow* parent,
                                   const std::vector<std::pair<std::string, std::string>>& labels_and_tooltips);

    size_t GetValue() override;

private:
    std::optional<size_t> pressed_;
};

}  // namespace tarvel::client
