#pragma once

#include "client/downloader/parsing/ParseFormulaContextVariable.h"
#include "client/gui/editors/parsers/FormulaEditorPanel.h"

namespace tarvel::client {

class TextCtrl;

// Edits a formula that reads a value of the parsing context.
class EditContextVariableFormulaPanel : public FormulaEditorPanel {
public:
    EditContextVariableFormulaPanel(wxWindow* parent, GUIContext& context, const ParseFormulaContextVariable& formula,
                                    TestContext test_context);

    ParseFormulaPtr GetValue() override;

private:
    TextCtrl* variable_name_;
};

}  // namespace tarvel::client
