#include "client/gui/editors/parsers/EditFormulaPanel.h"

#include "client/gui/editors/parsers/EditCompoundFormulaPanel.h"
#include "client/gui/editors/parsers/EditContextVariableFormulaPanel.h"
#include "client/gui/editors/parsers/EditHTMLFormulaPanel.h"
#include "client/gui/editors/parsers/EditJSONFormulaPanel.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

namespace {

LabelledValues<ParseFormulaPtr> MakeFreshFormulae(const ParseFormula& current) {
    ParseFormulaPtr html = std::make_shared<ParseFormulaHTML>();
    ParseFormulaPtr json = std::make_shared<ParseFormulaJSON>();
    if (current.ParsesSeparatedContent()) {
        html = std::make_shared<ParseFormulaHTML>(std::vector{ParseRuleHTML()}, HTML_CONTENT_HTML);
        json = std::make_shared<ParseFormulaJSON>(std::vector{JSONParseRule::Key("posts")}, JSON_CONTENT_JSON);
    }
    LabelledValues<ParseFormulaPtr> choices = {
        {"change to a new HTML formula", html},
        {"change to a new JSON formula", json},
        {"change to a new COMPOUND formula", std::make_shared<ParseFormulaCompound>()},
    };
    std::erase_if(choices, [&](const auto& choice) {
        return choice.second->GetSerialisableType() == current.GetSerialisableType();
    });
    choices.emplace_back("change to a new CONTEXT VARIABLE formula", std::make_shared<ParseFormulaContextVariable>());
    return choices;
}

}  // namespace

EditFormulaPanel::EditFormulaPanel(wxWindow* parent, GUIContext& context, ParseFormulaPtr formula,
                                   TestContextCallable get_test_context)
    : EditPanel(parent), context_(context), get_test_context_(std::move(get_test_context)) {
    auto* box = new StaticBox(this, "formula");
    description_ = new SaneMultilineTextCtrl(box, "", wxTE_READONLY, FitToDisplay({90, 8}));
    auto* edit = new BetterButton(box, "edit formula", [this] {
        if (auto edited = RunTypeEditor()) SetFormula(std::move(*edited));
    });
    auto* change_type = new BetterButton(box, "change formula type", [this] { ChangeType(); });
    edit->Enable(formula != nullptr);
    change_type->Enable(formula != nullptr);

    box->Add({Grow(description_), EvenRow({edit, change_type})});
    SetSizer(Column({{box, FLAGS_EXPAND_SIZER_BOTH_WAYS}}));
    if (formula) SetFormula(std::move(formula));
}

void EditFormulaPanel::SetFormula(ParseFormulaPtr formula) {
    formula_ = std::move(formula);
    description_->SetText(CutForDisplay(formula_->ToPrettyMultilineString()));
    if (on_change_) on_change_();
}

std::optional<ParseFormulaPtr> EditFormulaPanel::RunTypeEditor() {
    const WindowTitle title = NestedTitle("edit formula");
    if (const auto* html = dynamic_cast<const ParseFormulaHTML*>(formula_.get()))
        return EditInDialog<EditHTMLFormulaPanel>(this, title, context_, *html, get_test_context_());
    if (const auto* json = dynamic_cast<const ParseFormulaJSON*>(formula_.get()))
        return EditInDialog<EditJSONFormulaPanel>(this, title, context_, *json, get_test_context_());
    if (const auto* compound = dynamic_cast<const ParseFormulaCompound*>(formula_.get()))
        return EditInDialog<EditCompoundFormulaPanel>(this, title, context_, *compound, get_test_context_());
    return EditInDialog<EditContextVariableFormulaPanel>(
        this, title, context_, dynamic_cast<const ParseFormulaContextVariable&>(*formula_), get_test_context_());
}

void EditFormulaPanel::ChangeType() {
    if (auto fresh = SelectFromList(this, "select formula type", MakeFreshFormulae(*formula_)))
        SetFormula(std::move(*fresh));
}

}  // namespace tarvel::client
