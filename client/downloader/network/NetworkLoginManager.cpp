#include "client/downloader/network/NetworkLoginManager.h"

#include <algorithm>
#include <set>

#include <fmt/format.h>

#include "client/core/URLs.h"
#include "client/core/stored/Secrets.h"
#include "client/downloader/network/DefaultScripts.h"
#include "client/downloader/network/LoginProcessDomain.h"
#include "client/downloader/network/LoginProcessTarvel.h"
#include "foundation/base/Clock.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr int64_t DELAY_AFTER_ERROR = 4 * 3600;
constexpr double SHORTEST_LOGIN = 3600;

bool IsLoginExpected(const LoginEntry& entry) {
    return entry.active || entry.access_type == LOGIN_ACCESS_TYPE_EVERYTHING;
}

void Link(LoginEntry& entry, const LoginScriptDomain& script) {
    std::tie(entry.login_script_key, entry.login_script_name) = script.GetLoginScriptKeyAndName();
}

void SetValidity(LoginEntry& entry, LoginValidity validity, std::string error_text = {}) {
    entry.validity = validity;
    entry.validity_error_text = std::move(error_text);
}

// The clock may have been ahead when the delay began.
void ForgetFutureDelay(LoginEntry& entry) {
    if (entry.no_work_until <= GetNow() + DELAY_AFTER_ERROR) return;
    entry.no_work_until = 0;
    entry.no_work_until_reason.clear();
}

LoginScriptPtr CopyWithNewKey(const LoginScriptDomain& script) {
    auto copy = std::make_shared<LoginScriptDomain>(script);
    copy->RegenerateLoginScriptKey();
    return copy;
}

std::vector<LoginScriptPtr> WithoutNames(std::vector<LoginScriptPtr> scripts, const std::vector<std::string>& names) {
    std::erase_if(scripts, [&](const LoginScriptPtr& script) { return Contains(names, script->GetName()); });
    return scripts;
}

void SortByNumberOfCredentials(std::vector<LoginScriptPtr>& scripts) {
    StableSort(scripts, [](const LoginScriptPtr& a, const LoginScriptPtr& b) {
        return a->GetCredentialDefinitions().size() < b->GetCredentialDefinitions().size();
    });
}

}  // namespace

void NetworkLoginManager::Initialise() {
    Lock lock(lock_);
    SortByNumberOfCredentials(scripts_);
    Revalidate();
}

NetworkEngine& NetworkLoginManager::GetEngine() const {
    NetworkEngine* engine = engine_;
    if (!engine) throw ValidationException("The login manager has no network engine!");
    return *engine;
}

// ---- questions of network jobs

bool NetworkLoginManager::NeedsLogin(const NetworkContext& context) {
    if (context.IsTarvel()) return !LoginScriptTarvel::IsLoggedIn(GetEngine(), context);
    if (context.context_type != NETWORK_CONTEXT_DOMAIN) return false;

    std::optional<std::string> login_domain;
    LoginScriptPtr script;
    try {
        Lock lock(lock_);
        login_domain = FindLoginDomain(context.GetText());
        if (!login_domain || !IsLoginExpected(entries_.at(*login_domain))) return false;
        script = LookUpScript(*login_domain);
    } catch (const ValidationException&) {
        return true;  // CheckCanLogin gives the reason
    }
    return !script->IsLoggedIn(GetEngine(), NetworkContext::STATICGenerateForDomain(*login_domain));
}

void NetworkLoginManager::CheckCanLogin(const NetworkContext& context) {
    if (context.IsTarvel()) {
        LoginScriptTarvel::CheckCanLogin(GetEngine(), context);
    } else if (context.context_type == NETWORK_CONTEXT_DOMAIN) {
        Lock lock(lock_);
        RequirePossibleLogin(context.GetText());
    }
}

std::shared_ptr<LoginProcess> NetworkLoginManager::GenerateLoginProcess(const NetworkContext& context) {
    if (!context.IsTarvel()) return GenerateLoginProcessForDomain(context.GetText());
    LoginScriptTarvel::CheckCanLogin(GetEngine(), context);
    return std::make_shared<LoginProcessTarvel>(GetEngine(), context);
}

std::shared_ptr<LoginProcess> NetworkLoginManager::GenerateLoginProcessForDomain(const std::string& domain) {
    Lock lock(lock_);
    const std::string login_domain = RequirePossibleLogin(domain);
    LoginScriptPtr script = LookUpScript(login_domain);
    last_logins_[login_domain] = GetUptime();
    return std::make_shared<LoginProcessDomain>(GetEngine(), NetworkContext::STATICGenerateForDomain(login_domain),
                                                std::move(script), entries_.at(login_domain).credentials);
}

bool NetworkLoginManager::LogInAgain(const std::string& domain) {
    std::string login_domain;
    LoginScriptPtr script;
    try {
        Lock lock(lock_);
        login_domain = RequirePossibleLogin(domain);
        script = LookUpScript(login_domain);
        if (script->GetRequiredCookiesInfo().empty()) return false;
        double& last = last_logins_.try_emplace(login_domain, LONG_AGO).first->second;
        if (GetUptime() - last < SHORTEST_LOGIN) return false;  // it may even be under way
        last = GetUptime();
    } catch (const NetworkException&) {
        return false;
    }
    script->ForgetLogin(GetEngine(), NetworkContext::STATICGenerateForDomain(login_domain));
    return true;
}

std::optional<std::string> NetworkLoginManager::FindLoginDomain(const std::string& domain) const {
    for (std::string& candidate : ConvertDomainIntoAllApplicableDomains(domain, false)) {
        if (entries_.contains(candidate)) return std::move(candidate);
    }
    return std::nullopt;
}

std::string NetworkLoginManager::RequirePossibleLogin(const std::string& domain) {
    const std::optional<std::string> login_domain = FindLoginDomain(domain);
    if (!login_domain || !IsLoginExpected(entries_.at(*login_domain))) {
        throw ValidationException(fmt::format("The domain {} has no active login script--has it just been turned off?",
                                              login_domain.value_or(domain)));
    }

    LoginEntry& entry = entries_.at(*login_domain);
    ForgetFutureDelay(entry);
    const auto say = [&](const std::string& reason) {
        return fmt::format("The domain {} cannot log in: {}", *login_domain, reason);
    };
    if (!entry.active) throw ValidationException(say(fmt::format("Not active - {}", entry.access_text)));
    if (entry.validity == VALIDITY_INVALID) throw ValidationException(say(entry.validity_error_text));
    if (!TimeHasPassed(entry.no_work_until)) throw ServerBusyException(say(entry.no_work_until_reason));
    return *login_domain;
}

LoginScriptPtr NetworkLoginManager::LookUpScript(const std::string& login_domain) {
    const auto found = entries_.find(login_domain);
    if (found == entries_.end()) {
        throw ValidationException(fmt::format("Could not find any login entry for \"{}\"!", login_domain));
    }
    LoginEntry& entry = found->second;

    auto script = std::ranges::find(scripts_, entry.login_script_key, &LoginScriptDomain::GetLoginScriptKey);
    if (script == scripts_.end()) {
        script = std::ranges::find(scripts_, entry.login_script_name, &LoginScriptDomain::GetName);
        if (script != scripts_.end()) {
            Link(entry, **script);
            SetDirty();
        }
    }

    try {
        if (script == scripts_.end()) {
            throw ValidationException(fmt::format("Could not find the login script for \"{}\"!", login_domain));
        }
        (*script)->CheckCanLogin(entry.credentials);
    } catch (const ValidationException& error) {
        // Waiting jobs ask again and again; only a change is worth saving.
        if (entry.validity != VALIDITY_INVALID || entry.validity_error_text != error.what()) {
            SetValidity(entry, VALIDITY_INVALID, error.what());
            SetDirty();
        }
        throw;
    }
    if (entry.validity == VALIDITY_UNTESTED) entry.validity_error_text.clear();
    return *script;
}

void NetworkLoginManager::Revalidate() {
    for (auto& [domain, entry] : entries_) {
        ForgetFutureDelay(entry);
        try {
            LookUpScript(domain);
        } catch (const ValidationException&) {
            // It is recorded on the entry.
        }
    }
    for (auto locked = locked_credentials_.begin(); locked != locked_credentials_.end();) {
        const auto entry = entries_.find(locked->first);
        const bool is_obsolete = entry == entries_.end() || !entry->second.credentials.empty();
        locked = is_obsolete ? locked_credentials_.erase(locked) : std::next(locked);
    }
}

void NetworkLoginManager::LoginsChanged() {
    ++num_changes_;
    SetDirty();
}

// ---- reports of login scripts

LoginEntry* NetworkLoginManager::FindEntry(const std::string& login_domain, const Bytes& script_key) {
    const auto found = entries_.find(login_domain);
    return found != entries_.end() && found->second.login_script_key == script_key ? &found->second : nullptr;
}

void NetworkLoginManager::ValidateLoginScript(const std::string& login_domain, const Bytes& script_key) {
    Lock lock(lock_);
    if (LoginEntry* entry = FindEntry(login_domain, script_key)) {
        SetValidity(*entry, VALIDITY_VALID);
        LoginsChanged();
    }
}

void NetworkLoginManager::InvalidateLoginScript(const std::string& login_domain, const Bytes& script_key,
                                                const std::string& reason) {
    {
        Lock lock(lock_);
        LoginEntry* entry = FindEntry(login_domain, script_key);
        if (!entry) return;
        SetValidity(*entry, VALIDITY_INVALID, reason);
        SetDirty();
    }
    ShowText(
        fmt::format("The login for \"{}\" failed! It will not be reattempted until the problem is fixed. The failure "
                    "reason was:\n\n{}",
                    login_domain, reason));
}

void NetworkLoginManager::DelayLoginScript(const std::string& login_domain, const Bytes& script_key,
                                           const std::string& reason) {
    Lock lock(lock_);
    if (LoginEntry* entry = FindEntry(login_domain, script_key)) {
        entry->no_work_until = GetNow() + DELAY_AFTER_ERROR;
        entry->no_work_until_reason = reason;
        SetDirty();
    }
}

// ---- scripts

std::vector<LoginScriptPtr> NetworkLoginManager::GetLoginScripts() const {
    Lock lock(lock_);
    return scripts_;
}

void NetworkLoginManager::SetLoginScripts(std::vector<LoginScriptPtr> scripts) {
    Lock lock(lock_);
    DoSetLoginScripts(std::move(scripts));
}

void NetworkLoginManager::DoSetLoginScripts(std::vector<LoginScriptPtr> scripts) {
    std::set<std::pair<std::string, std::string>> known;  // script names and their example domains
    for (const LoginScriptPtr& script : scripts_) {
        for (const std::string& domain : script->GetExampleDomains()) known.emplace(script->GetName(), domain);
    }
    scripts_ = std::move(scripts);
    SortByNumberOfCredentials(scripts_);
    for (const LoginScriptPtr& script : scripts_) {
        for (const LoginExampleDomain& example : script->GetExampleDomainsInfo()) {
            if (!HasText(example.domain, ".")) continue;
            const bool is_new = !entries_.contains(example.domain);
            if (is_new && known.contains({script->GetName(), example.domain})) continue;  // the user deleted it
            LoginEntry& entry = entries_[example.domain];
            if (!is_new && entry.login_script_name != script->GetName()) continue;
            if (is_new) entry.active = script->GetRequiredCredentials().empty();
            Link(entry, *script);
            entry.access_type = example.access_type;
            entry.access_text = example.access_text;
        }
    }
    Revalidate();
    LoginsChanged();
}

void NetworkLoginManager::DeleteLoginScripts(const std::vector<std::string>& names) {
    Lock lock(lock_);
    DoSetLoginScripts(WithoutNames(scripts_, names));
}

void NetworkLoginManager::AutoAddLoginScripts(const std::vector<LoginScriptPtr>& new_scripts) {
    Lock lock(lock_);
    std::vector<LoginScriptPtr> scripts = scripts_;
    for (const LoginScriptPtr& script : new_scripts) scripts.push_back(CopyWithNewKey(*script));
    DoSetLoginScripts(std::move(scripts));
}

void NetworkLoginManager::OverwriteDefaultLoginScripts(const std::vector<std::string>& names) {
    const std::vector<LoginScriptPtr> defaults = GetDefaultLoginScripts();
    Lock lock(lock_);
    std::vector<LoginScriptPtr> scripts = scripts_;
    for (const LoginScriptPtr& script : defaults) {
        if (!Contains(names, script->GetName())) continue;
        scripts = WithoutNames(std::move(scripts), {script->GetName()});
        scripts.push_back(CopyWithNewKey(*script));
    }
    DoSetLoginScripts(std::move(scripts));
}

bool NetworkLoginManager::AlreadyHaveExactlyThisLoginScript(const LoginScriptDomain& script) const {
    const std::string text = script.DumpToString();
    return std::ranges::any_of(GetLoginScripts(), [&](const LoginScriptPtr& existing) {
        LoginScriptDomain copy = *existing;
        copy.SetLoginScriptKeyAndName(script.GetLoginScriptKeyAndName());
        return copy.DumpToString() == text;
    });
}

// ---- entries

DomainsToLoginInfo NetworkLoginManager::GetDomainsToLoginInfo() {
    Lock lock(lock_);
    Revalidate();
    return entries_;
}

void NetworkLoginManager::SetDomainsToLoginInfo(DomainsToLoginInfo entries) {
    Lock lock(lock_);
    entries_ = std::move(entries);
    Revalidate();
    LoginsChanged();
}

void NetworkLoginManager::DeleteLoginDomain(const std::string& login_domain) {
    Lock lock(lock_);
    locked_credentials_.erase(login_domain);
    if (entries_.erase(login_domain) > 0) LoginsChanged();
}

void NetworkLoginManager::SetCredentialsAndActivate(const std::string& login_domain, LoginCredentials credentials) {
    Lock lock(lock_);
    const auto found = entries_.find(login_domain);
    if (found == entries_.end()) return;
    found->second.credentials = std::move(credentials);
    found->second.active = true;
    SetValidity(found->second, VALIDITY_UNTESTED);
    Revalidate();
    LoginsChanged();
}

void NetworkLoginManager::TryToLinkMissingLoginScripts(const std::vector<std::string>& login_domains) {
    Lock lock(lock_);
    for (const std::string& domain : login_domains) {
        if (!entries_.contains(domain)) continue;
        try {
            LookUpScript(domain);
        } catch (const ValidationException&) {
            const auto best = std::ranges::find_if(
                scripts_, [&](const LoginScriptPtr& script) { return Contains(script->GetExampleDomains(), domain); });
            if (best == scripts_.end()) continue;
            Link(entries_.at(domain), **best);
            SetValidity(entries_.at(domain), VALIDITY_UNTESTED);
            LoginsChanged();
        }
    }
}

// ---- storing. An entry's credentials are one encrypted string; a plain map is read as well.

JsonValue NetworkLoginManager::GetSerialisableInfo() const {
    std::vector<LoginScriptPtr> scripts;
    DomainsToLoginInfo entries;
    std::map<std::string, std::string> locked;
    {
        Lock lock(lock_);  // not held while encrypting, which may write the key file
        scripts = scripts_;
        entries = entries_;
        locked = locked_credentials_;
    }

    std::map<std::string, JsonValue> stored;
    for (auto& [domain, entry] : entries) {
        JsonValue credentials = ToJson(entry.credentials);
        if (!entry.credentials.empty()) {
            credentials = ToJson(ProtectSecret(DumpJson(credentials)));
        } else if (locked.contains(domain)) {
            credentials = ToJson(locked.at(domain));
            SetValidity(entry, VALIDITY_UNTESTED);  // it was judged without them
        }
        stored[domain] = ToJsonList(ToJsonList(entry.login_script_key, entry.login_script_name), credentials,
                                    entry.access_type, entry.access_text, entry.active, entry.validity,
                                    entry.validity_error_text, entry.no_work_until, entry.no_work_until_reason);
    }
    return ToJsonList(ToSerialisableListTuple(scripts), stored);
}

void NetworkLoginManager::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    Lock lock(lock_);
    scripts_ = FromSerialisableListTuple<LoginScriptPtr>(At(info, 0));
    for (const auto& member : AsMap(At(info, 1))) {
        const std::string domain(member.key());
        LoginEntry& entry = entries_[domain];
        JsonValue script, credentials;
        ReadJsonList(member.value(), script, credentials, entry.access_type, entry.access_text, entry.active,
                     entry.validity, entry.validity_error_text, entry.no_work_until, entry.no_work_until_reason);
        ReadJsonList(script, entry.login_script_key, entry.login_script_name);

        if (!credentials.is_string()) {
            entry.credentials = FromJson<LoginCredentials>(credentials);
            if (!entry.credentials.empty()) SetDirty();  // the next save encrypts them
        } else if (const std::optional<std::string> revealed = RevealSecret(AsText(credentials))) {
            entry.credentials = FromJson<LoginCredentials>(ParseJson(*revealed));
        } else {
            locked_credentials_[domain] = AsText(credentials);
        }
    }
}

}  // namespace tarvel::client
