#pragma once

#include "client/downloader/parsing/ParseFormulaJSON.h"
#include "client/gui/editors/parsers/FormulaEditorPanel.h"
#include "client/gui/editors/parsers/RuleList.h"
#include "client/gui/widgets/controls/Choices.h"

namespace tarvel::client {

class EditStringMatchPanel;
class SpinCtrl;

// Edits one step of a JSON formula.
class EditJSONParsingRulePanel : public EditPanel<JSONParseRule> {
public:
    EditJSONParsingRulePanel(wxWindow* parent, const JSONParseRule& rule);

    JSONParseRule GetValue() override;

private:
    BetterChoice<JSONParseRuleType>* type_;
    EditStringMatchPanel* key_;
    SpinCtrl* index_;
};

// Edits the steps of a JSON formula, and what it takes from the values that they reach.
class EditJSONFormulaPanel : public FormulaEditorPanel {
public:
    EditJSONFormulaPanel(wxWindow* parent, GUIContext& context, const ParseFormulaJSON& formula,
                         TestContext test_context);

    ParseFormulaPtr GetValue() override;

private:
    RuleList<JSONParseRule>* rules_;
    BetterChoice<JSONContent>* content_;
};

}  // namespace tarvel::client
