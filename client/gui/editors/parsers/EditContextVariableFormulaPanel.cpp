#include "client/gui/editors/parsers/EditContextVariableFormulaPanel.h"

#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

EditContextVariableFormulaPanel::EditContextVariableFormulaPanel(wxWindow* parent, GUIContext& context,
                                                                 const ParseFormulaContextVariable& formula,
                                                                 TestContext test_context)
    : FormulaEditorPanel(parent, "context variable") {
    variable_name_ = new TextCtrl(edit_box(), std::get<0>(formula.ToTuple()));
    Finish(context, formula, std::move(test_context), {WrapInGrid(edit_box(), {{"variable name:", variable_name_}})});
    SetFocusLater(variable_name_);
}

ParseFormulaPtr EditContextVariableFormulaPanel::GetValue() {
    return std::make_shared<ParseFormulaContextVariable>(variable_name_->GetText(), GetStringMatch(),
                                                         GetStringConverter());
}

}  // namespace tarvel::client
