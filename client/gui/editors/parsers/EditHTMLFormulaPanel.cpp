#include "client/gui/editors/parsers/EditHTMLFormulaPanel.h"

#include <wx/listbox.h>

#include "client/gui/editors/parsers/EditHTMLTagRulePanel.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

EditHTMLFormulaPanel::EditHTMLFormulaPanel(wxWindow* parent, GUIContext& context, const ParseFormulaHTML& formula,
                                           TestContext test_context)
    : FormulaEditorPanel(parent, "html") {
    const auto& [rules, content, attribute, match, converter] = formula.ToTuple();
    wxWindow* box = edit_box();

    rules_ = new RuleList<ParseRuleHTML>(
        box, rules, &ParseRuleHTML::ToString, ParseRuleHTML(), [this](const ParseRuleHTML& rule) {
            return EditInDialog<EditHTMLTagRulePanel>(this, NestedTitle("edit tag rule"), rule);
        });
    content_ = new BetterChoice<HTMLContent>(
        box, {{"attribute", HTML_CONTENT_ATTRIBUTE}, {"string", HTML_CONTENT_STRING}, {"html", HTML_CONTENT_HTML}},
        content);
    attribute_ = new TextCtrl(box, attribute);

    const auto update = [this] { attribute_->Enable(content_->GetValue() == HTML_CONTENT_ATTRIBUTE); };
    content_->OnChange(update);
    update();

    Finish(context, formula, std::move(test_context),
           {Grow(rules_), WrapInGrid(box, {{"content to fetch:", content_}, {"attribute to fetch: ", attribute_}})});
    SetFocusLater(rules_->GetListBox());
}

ParseFormulaPtr EditHTMLFormulaPanel::GetValue() {
    if (content_->GetValue() == HTML_CONTENT_ATTRIBUTE && attribute_->GetText().empty())
        throw VetoException("Please enter an attribute to fetch!");
    return std::make_shared<ParseFormulaHTML>(rules_->GetValue(), content_->GetValue(), attribute_->GetText(),
                                              GetStringMatch(), GetStringConverter());
}

}  // namespace tarvel::client
