#pragma once

#include "client/downloader/network/LoginScriptDomain.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/lists/EditableListBoxes.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class GUIContext;
class LoginTestPanel;
class StringMatchToStringMatchDictControl;
class TextCtrl;

// Edits a login script, keeping its key, beside a box that tries it out.
class EditLoginScriptPanel : public EditPanel<LoginScriptPtr> {
public:
    EditLoginScriptPanel(wxWindow* parent, GUIContext& context, const LoginScriptDomain& script);

    // Vetoes during a test, and asks before it returns an invalid script.
    LoginScriptPtr GetValue() override;

protected:
    std::string DescribeValue() override { return ReadControls()->DumpToString(); }

private:
    using DefinitionPtr = std::shared_ptr<const LoginCredentialDefinition>;

    wxWindow* MakeCredentialsBox();
    wxWindow* MakeStepsBox(GUIContext& context, const LoginScriptDomain& script);
    wxWindow* MakeDomainsBox();
    LoginScriptPtr ReadControls() const;
    DefinitionPtr EditDefinition(const DefinitionPtr& definition);  // null for a new one, and on cancel
    std::optional<LoginExampleDomain> EditDomain(const LoginExampleDomain& example, bool is_new);

    const Bytes key_;
    const std::vector<DefinitionPtr> initial_definitions_;
    const RequiredCookies initial_cookies_;
    const std::vector<LoginExampleDomain> initial_domains_;

    TextCtrl* name_;
    BetterListCtrl<DefinitionPtr>* definitions_;
    QueueListBox<LoginStep>* steps_;
    StringMatchToStringMatchDictControl* cookies_;
    BetterListCtrl<LoginExampleDomain, &LoginExampleDomain::domain>* domains_;
    LoginTestPanel* test_panel_;
};

}  // namespace tarvel::client
