#include "client/gui/editors/parsers/EditJSONFormulaPanel.h"

#include <wx/listbox.h>

#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/strings/EditStringMatchPanel.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

EditJSONParsingRulePanel::EditJSONParsingRulePanel(wxWindow* parent, const JSONParseRule& rule) : EditPanel(parent) {
    type_ = new BetterChoice<JSONParseRuleType>(this,
                                                {{"dictionary entry", JSON_PARSE_RULE_TYPE_DICT_KEY},
                                                 {"all dictionary/list items", JSON_PARSE_RULE_TYPE_ALL_ITEMS},
                                                 {"indexed list item", JSON_PARSE_RULE_TYPE_INDEXED_ITEM}},
                                                rule.type);
    key_ = new EditStringMatchPanel(
        this, rule.type == JSON_PARSE_RULE_TYPE_DICT_KEY ? rule.key : StringMatch::Fixed("posts"));
    index_ = NewSpinCtrlFor(this, 0, 65535, rule.index);

    const auto update = [this] {
        key_->Enable(type_->GetValue() == JSON_PARSE_RULE_TYPE_DICT_KEY);
        index_->Enable(type_->GetValue() == JSON_PARSE_RULE_TYPE_INDEXED_ITEM);
    };
    type_->OnChange(update);
    update();

    SetSizer(Column({type_, key_, WrapInGrid(this, {{"list index: ", index_}})}));
    if (rule.type == JSON_PARSE_RULE_TYPE_DICT_KEY) key_->LeadDialog();
}

JSONParseRule EditJSONParsingRulePanel::GetValue() {
    switch (type_->GetValue()) {
        case JSON_PARSE_RULE_TYPE_DICT_KEY:
            return {JSON_PARSE_RULE_TYPE_DICT_KEY, key_->GetValue()};
        case JSON_PARSE_RULE_TYPE_INDEXED_ITEM:
            return JSONParseRule::Item(index_->GetValue());
        case JSON_PARSE_RULE_TYPE_ALL_ITEMS:
            break;
    }
    return JSONParseRule::AllItems();
}

EditJSONFormulaPanel::EditJSONFormulaPanel(wxWindow* parent, GUIContext& context, const ParseFormulaJSON& formula,
                                           TestContext test_context)
    : FormulaEditorPanel(parent, "json") {
    const auto& [rules, content, match, converter] = formula.ToTuple();
    wxWindow* box = edit_box();

    rules_ = new RuleList<JSONParseRule>(
        box, rules, RenderJSONParseRule, JSONParseRule::Key("posts"), [this](const JSONParseRule& rule) {
            return EditInDialog<EditJSONParsingRulePanel>(this, NestedTitle("edit parse rule"), rule);
        });
    content_ = new BetterChoice<JSONContent>(
        box,
        {{"string", JSON_CONTENT_STRING}, {"dictionary keys", JSON_CONTENT_DICT_KEYS}, {"json", JSON_CONTENT_JSON}},
        content);

    Finish(context, formula, std::move(test_context),
           {Grow(rules_), WrapInGrid(box, {{"content to fetch:", content_}})});
    SetFocusLater(rules_->GetListBox());
}

ParseFormulaPtr EditJSONFormulaPanel::GetValue() {
    return std::make_shared<ParseFormulaJSON>(rules_->GetValue(), content_->GetValue(), GetStringMatch(),
                                              GetStringConverter());
}

}  // namespace tarvel::client
