#pragma once

#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/gui/editors/parsers/FormulaEditorPanel.h"
#include "client/gui/editors/parsers/RuleList.h"
#include "client/gui/widgets/controls/Choices.h"

namespace tarvel::client {

class TextCtrl;

// Edits the tag rules of an HTML formula, and what it takes from the tags that they find.
class EditHTMLFormulaPanel : public FormulaEditorPanel {
public:
    EditHTMLFormulaPanel(wxWindow* parent, GUIContext& context, const ParseFormulaHTML& formula,
                         TestContext test_context);

    ParseFormulaPtr GetValue() override;

private:
    RuleList<ParseRuleHTML>* rules_;
    BetterChoice<HTMLContent>* content_;
    TextCtrl* attribute_;
};

}  // namespace tarvel::client
