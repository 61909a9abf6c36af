#include "client/gui/editors/sites/LoginQuestions.h"

#include "client/gui/editors/sites/LoginCredentialPanels.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

std::optional<LoginExampleDomain> AskForAccess(wxWindow* parent, const std::string& domain,
                                               const std::optional<LoginExampleDomain>& previous) {
    LabelledValues<LoginAccessType> choices;
    SelectOptions options{.sort = false};
    for (const auto& [type, label] : login_access_type_str_lookup) {
        if (previous && previous->access_type == type) options.index_to_select = choices.size();
        choices.emplace_back(label, type);
    }
    const auto type =
        SelectFromList(parent, "select what type of access the login gives to this domain", choices, options);
    if (!type) return std::nullopt;

    const std::string proposal = previous && previous->access_type == *type
                                     ? previous->access_text
                                     : login_access_type_default_description_lookup[*type];
    const auto text = EnterText(parent, "edit the access description, if needed", {.default_text = proposal});
    if (!text) return std::nullopt;
    return LoginExampleDomain{domain, *type, *text};
}

std::optional<LoginCredentials> AskForCredentials(wxWindow* parent, const LoginScriptDomain& script,
                                                  const LoginCredentials& previous) {
    if (script.GetCredentialDefinitions().empty()) return LoginCredentials();
    return EditInDialog<EditLoginCredentialsPanel>(parent, "edit login", script.GetCredentialDefinitions(), previous);
}

}  // namespace tarvel::client
