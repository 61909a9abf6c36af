#pragma once

#include "client/downloader/parsing/ParseRuleHTML.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class BetterStaticText;
class CheckBox;
class NoneableSpinCtrl;
class SpinCtrl;
class StringMatchButton;
class StringToStringDictControl;
class TextCtrl;

// Edits one step of an HTML formula, and describes it as it changes.
class EditHTMLTagRulePanel : public EditPanel<ParseRuleHTML> {
public:
    EditHTMLTagRulePanel(wxWindow* parent, const ParseRuleHTML& rule);

    ParseRuleHTML GetValue() override;

private:
    void UpdateControls();

    const ParseRuleHTML original_;
    BetterStaticText* description_;
    BetterChoice<HTMLRuleType>* type_;
    TextCtrl* tag_name_;
    StringToStringDictControl* attributes_;
    NoneableSpinCtrl* index_;
    SpinCtrl* depth_;
    CheckBox* test_string_;
    StringMatchButton* string_match_;
};

}  // namespace tarvel::client
