#include "client/gui/editors/strings/EditStringConverterPanel.h"

#include <numeric>

#include "client/gui/editors/strings/EditTransformationPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

EditStringConverterPanel::EditStringConverterPanel(wxWindow* parent, const StringConverter& converter,
                                                   const std::optional<std::string>& example_string_override)
    : EditPanel(parent), steps_(converter.GetTransformations()) {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = new SaneListCtrl<size_t>(panel, list_layout::string_converter_transformations,
                                     [this](size_t index) { return GetStepRow(index); });
    list_->OnDelete([this] { Delete(); });
    panel->SetListCtrl(list_);
    panel->AddButton("add", [this] { Add(); });
    panel->AddEditButton([this] { Edit(); });
    panel->AddDeleteButton();
    panel->AddSeparator();
    panel->AddButton("move up", [this] { Move(-1); }, [this] { return GetMoveTarget(-1).has_value(); });
    panel->AddButton("move down", [this] { Move(1); }, [this] { return GetMoveTarget(1).has_value(); });

    example_ = new TextCtrl(this, example_string_override.value_or(converter.GetExampleString()));
    example_->OnChange([this] { ShowSteps(); });

    SetSizer(Column({Grow(panel), WrapInGrid(this, {{"example string: ", example_}})}));
    ShowSteps();
}

ListRow EditStringConverterPanel::GetStepRow(size_t index) const {
    std::string result;
    try {
        result = MakeParsedTextPretty(converter_.Convert(converter_.GetExampleString(), index + 1));
    } catch (const ParseException& error) {
        result = error.what();
    }
    return {ToHumanInt(static_cast<int64_t>(index) + 1), StringConverter::TransformationToString(steps_[index]),
            std::move(result)};
}

void EditStringConverterPanel::ShowSteps() {
    converter_ = StringConverter(steps_, example_->GetText());
    std::vector<size_t> indices(steps_.size());
    std::iota(indices.begin(), indices.end(), 0);
    list_->SetData(indices);
}

std::optional<StringTransformation> EditStringConverterPanel::EditStep(const StringTransformation& step) {
    return EditInDialog<EditTransformationPanel>(this, {"edit transformation", "deeply_nested_dialog"}, step);
}

void EditStringConverterPanel::Add() {
    if (auto step = EditStep({STRING_TRANSFORMATION_APPEND_TEXT, " extra text"})) {
        steps_.push_back(std::move(*step));
        ShowSteps();
    }
}

void EditStringConverterPanel::Edit() {
    for (size_t index : list_->GetSelected()) {
        auto step = EditStep(steps_[index]);
        if (!step) return;
        steps_[index] = std::move(*step);
        ShowSteps();
    }
}

void EditStringConverterPanel::Delete() {
    const std::vector<size_t> selected = list_->GetSelected();
    if (selected.empty() || !Confirm(this, "Delete all selected?")) return;
    for (auto index = selected.rbegin(); index != selected.rend(); ++index)
        steps_.erase(steps_.begin() + static_cast<std::ptrdiff_t>(*index));
    list_->SelectNone();
    ShowSteps();
}

std::optional<size_t> EditStringConverterPanel::GetMoveTarget(int direction) const {
    if (!list_->HasOneSelected()) return std::nullopt;
    const int64_t target = static_cast<int64_t>(*list_->GetFirstSelected()) + direction;
    if (target < 0 || target >= std::ssize(steps_)) return std::nullopt;
    return target;
}

void EditStringConverterPanel::Move(int direction) {
    const std::optional<size_t> target = GetMoveTarget(direction);
    if (!target) return;
    std::swap(steps_[*list_->GetFirstSelected()], steps_[*target]);
    ShowSteps();
    list_->SelectNone();
    list_->SelectDatas({*target});
}

StringConverter EditStringConverterPanel::GetValue() {
    try {
        converter_.Convert(converter_.GetExampleString());
    } catch (const ParseException&) {
        throw VetoException("Please enter an example text that can be converted!");
    }
    return converter_;
}

}  // namespace tarvel::client
