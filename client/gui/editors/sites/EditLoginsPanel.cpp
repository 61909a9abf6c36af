#include "client/gui/editors/sites/EditLoginsPanel.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkContext.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/domains/URLTools.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/sites/LoginQuestions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr char SELECT_SCRIPT_TITLE[] = "select the login script to use";

// Records whether the script accepts the entry's credentials, and returns that.
bool Revalidate(LoginEntry& entry, const LoginScriptDomain& script) {
    try {
        script.CheckCanLogin(entry.credentials);
        entry.validity = VALIDITY_UNTESTED;
        entry.validity_error_text.clear();
        return true;
    } catch (const ValidationException& error) {
        entry.validity = VALIDITY_INVALID;
        entry.validity_error_text = error.what();
        return false;
    }
}

void ClearDelay(LoginEntry& entry) {
    entry.no_work_until = 0;
    entry.no_work_until_reason.clear();
}

void SetScript(LoginEntry& entry, const LoginScriptDomain& script, const LoginExampleDomain& access) {
    std::tie(entry.login_script_key, entry.login_script_name) = script.GetLoginScriptKeyAndName();
    entry.access_type = access.access_type;
    entry.access_text = access.access_text;
}

bool AreAllBlank(const LoginCredentials& credentials) {
    return !credentials.empty() &&
           std::ranges::all_of(credentials, [](const auto& pair) { return pair.second.empty(); });
}

std::string DescribeValidity(const LoginEntry& entry) {
    if (!entry.active) return "";
    const char* label = validity_str_lookup[entry.validity];
    return entry.validity_error_text.empty() ? label : fmt::format("{} - {}", label, entry.validity_error_text);
}

std::string DescribeDelay(const LoginEntry& entry) {
    if (TimeHasPassed(entry.no_work_until)) return "";
    return fmt::format("{} - {}", ConvertTimestampToPrettyExpires(entry.no_work_until), entry.no_work_until_reason);
}

}  // namespace

EditLoginsPanel::EditLoginsPanel(wxWindow* parent, NetworkEngine& engine, std::vector<LoginScriptPtr> scripts,
                                 const DomainsToLoginInfo& logins)
    : EditPanel(parent), engine_(engine), original_(logins), scripts_(std::move(scripts)) {
    StableSort(scripts_, [](const LoginScriptPtr& a, const LoginScriptPtr& b) { return a->GetName() < b->GetName(); });

    auto* panel = new BetterListCtrlPanel(this);
    logins_ = panel->MakeList<Login, &Login::domain>(FitListToDisplay(list_layout::domains_to_login_info),
                                                     [this](const Login& login) { return GetRow(login); });
    logins_->UseSimpleDelete();
    for (const auto& [domain, entry] : logins) logins_->AddData({domain, entry});
    logins_->Sort();

    const auto any_selected = [this](std::function<bool(const Login&)> test) -> BetterListCtrlPanel::EnabledCheck {
        return [this, test = std::move(test)] { return std::ranges::any_of(logins_->GetSelected(), test); };
    };
    const auto has_credentials = [this](const Login& login) {
        const LoginScriptPtr script = FindScript(login);
        return script && !script->GetCredentialDefinitions().empty();
    };
    const auto is_invalid = [](const Login& login) { return login.entry.validity == VALIDITY_INVALID; };
    const auto is_delayed = [](const Login& login) {
        return !TimeHasPassed(login.entry.no_work_until) || !login.entry.no_work_until_reason.empty();
    };

    const auto edit_credentials = [this] {
        logins_->EditSelected([this](const Login& login) { return EditCredentials(login); });
    };
    const auto change_script = [this] {
        logins_->EditSelected([this](const Login& login) { return ChangeScript(login); });
    };
    const auto flip_active = [this] { ChangeSelected([](Login& login) { login.entry.active = !login.entry.active; }); };
    const auto scrub_delays = [this] { ChangeSelected([](Login& login) { ClearDelay(login.entry); }); };
    const auto scrub_invalidity = [this, is_invalid] {
        ChangeSelected([&](Login& login) {
            const LoginScriptPtr script = FindScript(login);
            if (script && is_invalid(login)) Revalidate(login.entry, *script);
        });
    };

    logins_->OnActivate(edit_credentials);
    panel->AddButton("add", [this] { Add(); });
    panel->AddDeleteButton();
    panel->AddSeparator();
    panel->AddButton("edit credentials", edit_credentials, any_selected(has_credentials));
    panel->AddButton("change login script", change_script, Enabled::ON_SELECTION);
    panel->AddButton("flip active", flip_active, Enabled::ON_SELECTION);
    panel->AddSeparator();
    panel->AddButton("scrub invalidity", scrub_invalidity, any_selected(is_invalid));
    panel->AddButton("scrub delays", scrub_delays, any_selected(is_delayed));
    panel->NewButtonRow();
    panel->AddButton(
        "do login now", [this] { DoLoginNow(); },
        any_selected([this](const Login& login) { return CanLogInNow(login); }));
    panel->AddButton("reset login (delete cookies)", [this] { ClearSessions(); }, Enabled::ON_SELECTION);

    SetSizer(Column({Grow(panel)}));
}

LoginScriptPtr EditLoginsPanel::FindScript(const Login& login) const {
    auto found = std::ranges::find(scripts_, login.entry.login_script_key, &LoginScriptDomain::GetLoginScriptKey);
    if (found == scripts_.end())
        found = std::ranges::find(scripts_, login.entry.login_script_name, &LoginScriptDomain::GetName);
    return found == scripts_.end() ? nullptr : *found;
}

bool EditLoginsPanel::CanLogInNow(const Login& login) const {
    const LoginScriptPtr script = FindScript(login);
    return script && login.entry.active && login.entry.validity != VALIDITY_INVALID &&
           !script->IsLoggedIn(engine_, NetworkContext(NETWORK_CONTEXT_DOMAIN, login.domain));
}

ListRow EditLoginsPanel::GetRow(const Login& login) const {
    const LoginEntry& entry = login.entry;
    const LoginScriptPtr script = FindScript(login);
    const NetworkContext context(NETWORK_CONTEXT_DOMAIN, login.domain);

    const bool logged_in = script && script->IsLoggedIn(engine_, context);
    const std::optional<int64_t> expiry = logged_in ? script->GetLoginExpiry(engine_, context) : std::nullopt;
    const std::string logged_in_text =
        logged_in ? fmt::format("yes - {}", expiry ? ConvertTimestampToPrettyExpires(expiry) : "session") : "no";

    return {
        login.domain,
        script ? script->GetName() : "login script not found",
        fmt::format("{} - {}", login_access_type_str_lookup[entry.access_type], entry.access_text),
        entry.active ? "yes" : "no",
        {logged_in_text, std::pair(logged_in, expiry)},
        DescribeValidity(entry),
        {DescribeDelay(entry), entry.no_work_until},
    };
}

// ---- adding and editing

void EditLoginsPanel::Add() {
    if (scripts_.empty()) return ShowMessageBox(this, "You have no login scripts, so you cannot add a new login!");

    LabelledValues<LoginScriptPtr> choices;
    for (const LoginScriptPtr& script : scripts_) choices.emplace_back(script->GetName(), script);
    const auto script = SelectFromList(this, SELECT_SCRIPT_TITLE, choices);
    if (!script) return;
    const auto access = ChooseDomain(**script);
    if (!access) return;

    Login login{access->domain, {}};
    SetScript(login.entry, **script, *access);
    if (const auto added = EnterCredentials(std::move(login), **script)) {
        logins_->AddData(*added);
        logins_->Sort();
    }
}

std::optional<LoginExampleDomain> EditLoginsPanel::ChooseDomain(const LoginScriptDomain& script) {
    const auto is_listed = [this](const std::string& domain) { return logins_->HasData({domain, {}}); };

    std::vector<std::string> labels = script.GetExampleDomains();
    std::erase_if(labels, is_listed);
    if (!labels.empty()) {
        std::ranges::sort(labels);
        labels.emplace_back("use other domain");
        const auto index = SelectIndexFromList(this, "select the domain to use", labels, std::nullopt, false);
        if (!index) return std::nullopt;
        if (*index + 1 < labels.size()) return script.GetExampleDomainInfo(labels[*index]);
    }

    const auto entered = EnterText(this, "enter the domain", {.default_text = "example.com"});
    if (!entered) return std::nullopt;
    const std::string domain = GetEnteredDomain(*entered);
    if (is_listed(domain)) {
        ShowMessageBox(this, "That domain is already in use!");
        return std::nullopt;
    }
    return AskForAccess(this, domain);
}

std::optional<EditLoginsPanel::Login> EditLoginsPanel::EnterCredentials(Login login, const LoginScriptDomain& script) {
    LoginEntry& entry = login.entry;
    auto credentials = AskForCredentials(this, script, entry.credentials);
    if (!credentials) return std::nullopt;

    entry.credentials = std::move(*credentials);
    const bool are_good = Revalidate(entry, script) && !AreAllBlank(entry.credentials);
    entry.active = are_good && (entry.active || Confirm(this, "Activate this login script for this domain?"));
    ClearDelay(entry);
    return login;
}

std::optional<EditLoginsPanel::Login> EditLoginsPanel::EditCredentials(const Login& login) {
    const LoginScriptPtr script = FindScript(login);
    if (!script) {
        ShowMessageBox(this, fmt::format("Could not find a login script for \"{}\"! Please re-add the login script in "
                                         "the other dialog or update the entry here to a new one!",
                                         login.domain));
        return std::nullopt;
    }
    if (script->GetCredentialDefinitions().empty()) return login;
    return EnterCredentials(login, *script);
}

std::optional<EditLoginsPanel::Login> EditLoginsPanel::ChangeScript(Login login) {
    const auto names_domain = [&](const LoginScriptPtr& script) {
        return Contains(script->GetExampleDomains(), login.domain);
    };

    LabelledValues<LoginScriptPtr> choices, others;
    for (const LoginScriptPtr& script : scripts_)
        (names_domain(script) ? choices : others).emplace_back(script->GetName(), script);
    if (!choices.empty() && !others.empty()) choices.emplace_back("------", nullptr);
    choices.insert(choices.end(), others.begin(), others.end());

    const LoginScriptPtr current = FindScript(login);
    SelectOptions options{.sort = false};
    for (size_t i = 0; i < choices.size(); ++i) {
        if (current && choices[i].second == current) options.index_to_select = i;
    }
    const LoginScriptPtr script = SelectFromList(this, SELECT_SCRIPT_TITLE, choices, options).value_or(nullptr);
    if (!script || script == current) return std::nullopt;

    const auto access =
        names_domain(script) ? script->GetExampleDomainInfo(login.domain) : AskForAccess(this, login.domain);
    if (!access) return std::nullopt;

    SetScript(login.entry, *script, *access);
    if (!Revalidate(login.entry, *script)) login.entry.active = false;
    ClearDelay(login.entry);
    return login;
}

void EditLoginsPanel::ChangeSelected(const std::function<void(Login&)>& change) {
    logins_->EditSelected([&](Login login) {
        change(login);
        return login;
    });
}

// ---- sessions

void EditLoginsPanel::DoLoginNow() {
    std::vector<std::string> domains;
    for (const Login& login : logins_->GetSelected()) {
        if (CanLogInNow(login)) domains.push_back(login.domain);
    }
    if (domains.empty()) {
        return ShowMessageBox(this,
                              "Unfortunately, none of the selected domains appear able to log in. Do you need to "
                              "activate or scrub something somewhere?");
    }
    const std::string question = fmt::format(
        "It looks like the following domains can log in:\n\n{}\n\n"
        "The dialog will ok and the login attempts will start. Is this ok?",
        JoinSorted(domains, "\n"));
    if (!Confirm(this, question)) return;
    domains_to_login_ = std::move(domains);
    OKParent();
}

void EditLoginsPanel::ClearSessions() {
    if (!Confirm(this,
                 "Are you sure you want to clear these domains' sessions? This will delete all their existing cookies "
                 "and cannot be undone.",
                 {.focus_no = true})) {
        return;
    }
    for (const Login& login : logins_->GetSelected())
        engine_.session_manager().ClearSession(NetworkContext(NETWORK_CONTEXT_DOMAIN, login.domain));
    logins_->UpdateDatas();
}

DomainsToLoginInfo EditLoginsPanel::GetValue() {
    DomainsToLoginInfo logins;
    for (const Login& login : logins_->GetData()) logins[login.domain] = login.entry;
    return logins;
}

}  // namespace tarvel::client
