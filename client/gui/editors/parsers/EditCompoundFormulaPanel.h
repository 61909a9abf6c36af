#pragma once

#include "client/downloader/parsing/ParseFormulaCompound.h"
#include "client/gui/editors/parsers/FormulaEditorPanel.h"
#include "client/gui/editors/parsers/RuleList.h"

namespace tarvel::client {

class TextCtrl;

// Edits the sub-formulae of a compound formula, and the phrase that their results are put into.
class EditCompoundFormulaPanel : public FormulaEditorPanel {
public:
    EditCompoundFormulaPanel(wxWindow* parent, GUIContext& context, const ParseFormulaCompound& formula,
                             TestContext test_context);

    ParseFormulaPtr GetValue() override;

private:
    RuleList<ParseFormulaPtr>* formulae_;
    TextCtrl* phrase_;
};

}  // namespace tarvel::client
