#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/downloader/parsing/StringConverter.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class TextCtrl;

// Edits the steps of a StringConverter. Each row shows the example after that step; the example must convert.
class EditStringConverterPanel : public EditPanel<StringConverter> {
public:
    EditStringConverterPanel(wxWindow* parent, const StringConverter& converter,
                             const std::optional<std::string>& example_string_override = std::nullopt);

    StringConverter GetValue() override;

private:
    ListRow GetStepRow(size_t index) const;
    void ShowSteps();
    std::optional<StringTransformation> EditStep(const StringTransformation& step);
    void Add();
    void Edit();
    void Delete();
    std::optional<size_t> GetMoveTarget(int direction) const;  // nullopt if the selection cannot move that way
    void Move(int direction);

    std::vector<StringTransformation> steps_;
    StringConverter converter_;   // made from the steps and the example by ShowSteps
    SaneListCtrl<size_t>* list_;  // of indices into steps_
    TextCtrl* example_;
};

}  // namespace tarvel::client
