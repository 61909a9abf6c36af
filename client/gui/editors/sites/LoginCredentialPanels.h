#pragma once

#include "client/downloader/network/LoginCredentialDefinition.h"
#include "client/downloader/network/LoginEntry.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class StringMatchButton;
class TextCtrl;

// Asks for the credentials of a login script, and tests each as it is typed. The user may confirm invalid ones.
class EditLoginCredentialsPanel : public EditPanel<LoginCredentials> {
public:
    EditLoginCredentialsPanel(wxWindow* parent, std::vector<LoginCredentialDefinition> definitions,
                              const LoginCredentials& credentials);

    bool CanOK() override;
    LoginCredentials GetValue() override;

private:
    std::vector<std::pair<LoginCredentialDefinition, TextCtrl*>> fields_;
};

// Edits one credential that a login script asks for.
class EditLoginCredentialDefinitionPanel : public EditPanel<LoginCredentialDefinition> {
public:
    EditLoginCredentialDefinitionPanel(wxWindow* parent, const LoginCredentialDefinition& definition);

    LoginCredentialDefinition GetValue() override;

private:
    TextCtrl* name_;
    BetterChoice<CredentialType>* type_;
    StringMatchButton* match_;
};

}  // namespace tarvel::client
