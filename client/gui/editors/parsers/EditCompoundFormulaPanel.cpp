#include "client/gui/editors/parsers/EditCompoundFormulaPanel.h"

#include <wx/listbox.h>

#include "client/gui/editors/parsers/EditFormulaPanel.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

EditCompoundFormulaPanel::EditCompoundFormulaPanel(wxWindow* parent, GUIContext& context,
                                                   const ParseFormulaCompound& formula, TestContext test_context)
    : FormulaEditorPanel(parent, "compound") {
    const auto& [formulae, phrase, match, converter] = formula.ToTuple();
    wxWindow* box = edit_box();

    formulae_ = new RuleList<ParseFormulaPtr>(box, formulae, &ParseFormula::ToPrettyString, MakeDefaultParseFormula(),
                                              [this, &context](const ParseFormulaPtr& sub_formula) {
                                                  return EditInDialog<EditFormulaPanel>(
                                                      this, NestedTitle("edit formula"), context, sub_formula,
                                                      [this] { return GetTestContext(); });
                                              });
    formulae_->KeepOne("A compound formula needs at least one sub-formula!");
    phrase_ = new TextCtrl(box, phrase);

    Finish(context, formula, std::move(test_context),
           {Grow(formulae_), WrapInGrid(box, {{"substitution phrase:", phrase_}})});
    SetFocusLater(formulae_->GetListBox());
}

ParseFormulaPtr EditCompoundFormulaPanel::GetValue() {
    return std::make_shared<ParseFormulaCompound>(formulae_->GetValue(), phrase_->GetText(), GetStringMatch(),
                                                  GetStringConverter());
}

}  // namespace tarvel::client
