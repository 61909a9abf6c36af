#pragma once

#include "client/downloader/network/LoginStep.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class EditContentParsersPanel;
class GUIContext;
class NoneableTextCtrl;
class StringMatchToStringMatchDictControl;
class StringToStringDictControl;
class TextCtrl;

// Edits one request of a login script: where it goes, what it sends, and what it expects of the answer.
class EditLoginStepPanel : public EditPanel<LoginStep> {
public:
    EditLoginStepPanel(wxWindow* parent, GUIContext& context, const LoginStep& step);

    LoginStep GetValue() override;

private:
    const RequiredCookies initial_cookies_;
    TextCtrl* name_;
    BetterChoice<std::string>* scheme_;
    BetterChoice<std::string>* method_;
    NoneableTextCtrl* subdomain_;
    TextCtrl* path_;
    StringToStringDictControl* credentials_;
    StringToStringDictControl* static_args_;
    StringToStringDictControl* temp_args_;
    StringMatchToStringMatchDictControl* cookies_;
    EditContentParsersPanel* content_parsers_;
};

}  // namespace tarvel::client
