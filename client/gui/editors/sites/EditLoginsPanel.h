#pragma once

#include "client/downloader/network/LoginScriptDomain.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

// Edits with which script and credentials the client logs in to each domain. Only "reset login" acts at once.
class EditLoginsPanel : public EditPanel<DomainsToLoginInfo> {
public:
    EditLoginsPanel(wxWindow* parent, NetworkEngine& engine, std::vector<LoginScriptPtr> scripts,
                    const DomainsToLoginInfo& logins);

    DomainsToLoginInfo GetValue() override;
    const std::vector<std::string>& GetDomainsToLoginAfterOK() const { return domains_to_login_; }

protected:
    std::string DescribeValue() override { return GetValue() == original_ ? "" : "changed"; }

private:
    struct Login {
        std::string domain;
        LoginEntry entry;
    };

    LoginScriptPtr FindScript(const Login& login) const;  // by key, else by name, else null
    bool CanLogInNow(const Login& login) const;
    ListRow GetRow(const Login& login) const;

    // These ask the user, and return nullopt when the run is to stop.
    std::optional<LoginExampleDomain> ChooseDomain(const LoginScriptDomain& script);
    std::optional<Login> EnterCredentials(Login login, const LoginScriptDomain& script);
    std::optional<Login> EditCredentials(const Login& login);
    std::optional<Login> ChangeScript(Login login);

    void Add();
    void ChangeSelected(const std::function<void(Login&)>& change);
    void DoLoginNow();
    void ClearSessions();

    NetworkEngine& engine_;
    const DomainsToLoginInfo original_;
    std::vector<LoginScriptPtr> scripts_;  // sorted by name
    std::vector<std::string> domains_to_login_;
    BetterListCtrl<Login, &Login::domain>* logins_;
};

}  // namespace tarvel::client
