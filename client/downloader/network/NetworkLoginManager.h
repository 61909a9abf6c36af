#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/core/stored/StoredManager.h"
#include "client/downloader/network/LoginEntry.h"
#include "client/downloader/network/LoginProcess.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

class LoginScriptDomain;
class NetworkEngine;
class NetworkContext;
using LoginScriptPtr = std::shared_ptr<const LoginScriptDomain>;

// Decides whether a network job needs a login first, whether one is possible, and how it is done. It holds the login
// scripts and one LoginEntry for each domain. Credentials are stored encrypted (client/core/stored/Secrets.h).
//
// Thread-safe: the engine's thread asks, login processes report from workers, and editors change it from the GUI
// thread. Its lock is never held while a script runs or while another manager is called.
class NetworkLoginManager
    : public Serialisable<NetworkLoginManager, SERIALISABLE_TYPE_NETWORK_LOGIN_MANAGER, 1, StoredManager> {
public:
    // Call it after loading.
    void Initialise();
    // The engine calls it before it asks anything.
    void SetEngine(NetworkEngine* engine) { engine_ = engine; }
    // How often a change has made logins possible that were not before. When it grows, waiting jobs should ask again.
    int64_t GetNumChanges() const { return num_changes_; }

    // ---- Questions about a job's login context. All but the first throw the reason why no login is possible: a
    // ServerBusyException if the next attempt only has to wait, else a ValidationException.

    bool NeedsLogin(const NetworkContext& context);
    void CheckCanLogin(const NetworkContext& context);
    std::shared_ptr<LoginProcess> GenerateLoginProcess(const NetworkContext& context);
    std::shared_ptr<LoginProcess> GenerateLoginProcessForDomain(const std::string& domain);

    // Call it when a site shows something else than it should, as it does when it has ended the login unasked. If the
    // client can log in there by itself, it does so before the next job. Returns whether that is worth another request;
    // it is not, soon after the last login.
    bool LogInAgain(const std::string& domain);

    // ---- Reports from login scripts. They do nothing unless the domain's entry still names that script.

    void ValidateLoginScript(const std::string& login_domain, const Bytes& script_key);
    void InvalidateLoginScript(const std::string& login_domain, const Bytes& script_key, const std::string& reason);
    void DelayLoginScript(const std::string& login_domain, const Bytes& script_key, const std::string& reason);

    // ---- Scripts

    std::vector<LoginScriptPtr> GetLoginScripts() const;
    // Also gives each example domain of a script an entry, unless it has one. An entry that was deleted only comes back
    // with a script that did not name its domain before; this holds for all changes of the scripts.
    void SetLoginScripts(std::vector<LoginScriptPtr> scripts);
    void DeleteLoginScripts(const std::vector<std::string>& names);
    // Adds copies with new keys.
    void AutoAddLoginScripts(const std::vector<LoginScriptPtr>& new_scripts);
    // Replaces the scripts of these names by the default scripts of the same names.
    void OverwriteDefaultLoginScripts(const std::vector<std::string>& names);
    // Ignores key and name.
    bool AlreadyHaveExactlyThisLoginScript(const LoginScriptDomain& script) const;

    // ---- Entries

    DomainsToLoginInfo GetDomainsToLoginInfo();
    void SetDomainsToLoginInfo(DomainsToLoginInfo entries);
    void DeleteLoginDomain(const std::string& login_domain);
    void SetCredentialsAndActivate(const std::string& login_domain, LoginCredentials credentials);
    // Gives those domains whose script is missing or unusable the simplest script that names them as an example.
    void TryToLinkMissingLoginScripts(const std::vector<std::string>& login_domains);

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    // The domain itself or its nearest parent that has an entry.
    std::optional<std::string> FindLoginDomain(const std::string& domain) const REQUIRES(lock_);
    std::string RequirePossibleLogin(const std::string& domain) REQUIRES(lock_);
    // Throws ValidationException, which it also records on the entry.
    LoginScriptPtr LookUpScript(const std::string& login_domain) REQUIRES(lock_);
    LoginEntry* FindEntry(const std::string& login_domain, const Bytes& script_key) REQUIRES(lock_);
    void DoSetLoginScripts(std::vector<LoginScriptPtr> scripts) REQUIRES(lock_);
    void Revalidate() REQUIRES(lock_);
    void LoginsChanged() REQUIRES(lock_);
    NetworkEngine& GetEngine() const;

    std::atomic<NetworkEngine*> engine_{nullptr};
    std::atomic<int64_t> num_changes_{0};

    mutable Mutex lock_;
    std::vector<LoginScriptPtr> scripts_ GUARDED_BY(lock_);  // those with the fewest credentials first
    DomainsToLoginInfo entries_ GUARDED_BY(lock_);
    std::map<std::string, double> last_logins_ GUARDED_BY(lock_);  // the uptimes when they began, by login domain
    // By domain, stored credentials that could not be decrypted. They are saved again until the user enters new ones,
    // so that putting the key file back restores them.
    std::map<std::string, std::string> locked_credentials_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client
