#include "client/downloader/network/LoginScriptDomain.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

constexpr double SECONDS_BETWEEN_STEPS = 2;
constexpr const char* CANCELLED_TEXT = "User cancelled the login process.";

std::vector<Cookie> GetLiveCookies(NetworkEngine& engine, const NetworkContext& context) {
    return engine.session_manager().GetSession(context)->cookies.GetCookies();  // GetSession drops the expired ones
}

// A site may repeat a password in its error page.
bool RevealsPassword(const std::string& text, const LoginRun& run) {
    return std::ranges::any_of(run.credentials, [&](const auto& credential) {
        const auto& [name, value] = credential;
        return run.hidden_credentials.contains(name) && !value.empty() &&
               (text.find(value) != text.npos || text.find(PercentEncode(value, "")) != text.npos);
    });
}

}  // namespace

LoginExampleDomain LoginExampleDomain::FromJson(const JsonValue& value) {
    LoginExampleDomain example;
    ReadJsonList(value, example.domain, example.access_type, example.access_text);
    return example;
}

LoginScriptDomain::LoginScriptDomain(std::string name) : Serialisable(std::move(name)) {}

LoginScriptDomain::LoginScriptDomain(std::string name, Fields fields)
    : Serialisable(std::move(name)), fields_(std::move(fields)) {}

void LoginScriptDomain::CheckIsValid() const {
    const std::vector<std::string> required = GetRequiredCredentials();
    std::set<std::string> undefined(required.begin(), required.end());
    for (const auto& definition : fields_.credential_definitions) undefined.erase(definition.GetName());
    if (!undefined.empty()) {
        throw ValidationException(
            fmt::format("Missing required credential definitions: {}", JoinTexts(undefined, ", ")));
    }

    std::set<std::string> available;
    for (const LoginStep& step : fields_.login_steps) {
        auto [missing, set] = step.GetRequiredAndSetTempVariables();
        std::erase_if(missing, [&](const std::string& name) { return available.contains(name); });
        if (!missing.empty()) {
            throw ValidationException(fmt::format("Missing temp variables for login step \"{}\": {}", step.GetName(),
                                                  JoinTexts(missing, ", ")));
        }
        available.merge(set);
    }
}

void LoginScriptDomain::CheckCanLogin(const LoginCredentials& credentials) const {
    CheckIsValid();
    std::set<std::string> missing;
    for (const std::string& name : GetRequiredCredentials()) {
        if (!credentials.contains(name)) missing.insert(name);
    }
    if (!missing.empty()) {
        throw ValidationException(fmt::format("Missing required credentials: {}", JoinTexts(missing, ", ")));
    }
    for (const auto& definition : fields_.credential_definitions) {
        if (auto found = credentials.find(definition.GetName()); found != credentials.end()) {
            definition.Test(found->second);
        }
    }
}

void LoginScriptDomain::CheckCookies(NetworkEngine& engine, const NetworkContext& context) const {
    CheckRequiredCookies(fields_.required_cookies, GetLiveCookies(engine, context), context.GetText());
}

bool LoginScriptDomain::IsLoggedIn(NetworkEngine& engine, const NetworkContext& context) const {
    try {
        CheckCookies(engine, context);
        return true;
    } catch (const ValidationException&) {
        return false;
    }
}

void LoginScriptDomain::ForgetLogin(NetworkEngine& engine, const NetworkContext& context) const {
    CookieJar& jar = engine.session_manager().GetSession(context)->cookies;
    for (const Cookie& cookie : jar.GetCookies()) {
        const bool proves_login = std::ranges::any_of(
            fields_.required_cookies, [&](const auto& required) { return required.first.Matches(cookie.name); });
        if (proves_login && CookieDomainMatches(cookie, context.GetText())) {
            jar.Clear(cookie.domain, cookie.path, cookie.name);
        }
    }
    engine.session_manager().SetDirty();
}

std::optional<int64_t> LoginScriptDomain::GetLoginExpiry(NetworkEngine& engine, const NetworkContext& context) const {
    const std::vector<Cookie> cookies = GetLiveCookies(engine, context);
    std::optional<int64_t> earliest;
    try {
        for (const auto& [name_match, value_match] : fields_.required_cookies) {
            const std::optional<int64_t> expires = GetCookie(cookies, context.GetText(), name_match).expires;
            if (!expires) return std::nullopt;
            earliest = std::min(*expires, earliest.value_or(*expires));
        }
    } catch (const DataMissing&) {
        return std::nullopt;
    }
    return earliest;
}

std::string LoginScriptDomain::Start(NetworkEngine& engine, const NetworkContext& context,
                                     const LoginCredentials& credentials, const LoginObservers& observers) const {
    LoginRun run{.engine = engine,
                 .domain = context.GetText(),
                 .credentials = credentials,
                 .presentation_context_factory = observers.presentation_context_factory,
                 .test_result_callable = observers.test_result_callable,
                 .job_key = observers.job_key.get()};
    for (const auto& definition : fields_.credential_definitions) {
        if (definition.ShouldHide()) run.hidden_credentials.insert(definition.GetName());
    }

    NetworkLoginManager& manager = engine.login_manager();
    const int64_t start = GetNow();
    // Call it inside a catch block.
    auto fail = [&](std::string_view kind, auto report) {
        const std::string reason = DescribeError().text;
        if (observers.test_result_callable && !RevealsPassword(reason, run)) ShowException();  // which logs it
        // When the computer slept meanwhile, the session's cookies are gone, which says nothing about the script.
        if (GetNow() - start >= NetworkSessionManager::SESSION_TIMEOUT) report = &NetworkLoginManager::DelayLoginScript;
        (manager.*report)(run.domain, GetLoginScriptKey(), reason);
        return fmt::format("{}: {}", kind, reason);
    };

    try {
        RunSteps(run);
    } catch (const ShutdownException&) {
        throw;
    } catch (const CancelledException&) {
        CheckIfThreadShuttingDown();  // a shutdown cancels job keys, too
        manager.DelayLoginScript(run.domain, GetLoginScriptKey(), CANCELLED_TEXT);
        return CANCELLED_TEXT;
    } catch (const ValidationException&) {
        return fail("Verification error", &NetworkLoginManager::InvalidateLoginScript);
    } catch (const NetworkException&) {
        return fail("Network error", &NetworkLoginManager::DelayLoginScript);
    } catch (...) {
        return fail("Unusual error", &NetworkLoginManager::InvalidateLoginScript);
    }

    try {
        CheckCookies(engine, context);
    } catch (const ValidationException&) {
        return fail("Final cookie check failed", &NetworkLoginManager::InvalidateLoginScript);
    }
    manager.ValidateLoginScript(run.domain, GetLoginScriptKey());
    return "Login OK!";
}

void LoginScriptDomain::RunSteps(LoginRun& run) const {
    std::optional<std::string> last_url;
    for (const LoginStep& step : fields_.login_steps) {
        if (last_url) SleepUnlessShuttingDown(SECONDS_BETWEEN_STEPS);
        if (run.job_key) {
            if (run.job_key->IsCancelled()) throw CancelledException(CANCELLED_TEXT);
            run.job_key->SetVariable(popup_text_1, step.GetName());
        }
        last_url = step.Start(run, last_url);
    }
}

std::vector<std::string> LoginScriptDomain::GetRequiredCredentials() const {
    std::vector<std::string> names;
    for (const LoginStep& step : fields_.login_steps) {
        std::ranges::move(step.GetRequiredCredentials(), std::back_inserter(names));
    }
    return names;
}

std::vector<std::string> LoginScriptDomain::GetExampleDomains() const {
    std::vector<std::string> domains;
    for (const LoginExampleDomain& example : fields_.example_domains) domains.push_back(example.domain);
    return domains;
}

const LoginExampleDomain& LoginScriptDomain::GetExampleDomainInfo(const std::string& domain) const {
    const auto found = std::ranges::find(fields_.example_domains, domain, &LoginExampleDomain::domain);
    if (found == fields_.example_domains.end()) throw DataMissing("Could not find that domain!");
    return *found;
}

std::string LoginScriptDomain::GetSafeSummary() const {
    return fmt::format("Login Script \"{}\" - {}", name_, JoinTexts(GetExampleDomains(), ", "));
}

JsonValue LoginScriptDomain::GetSerialisableInfo() const {
    return ToJsonList(fields_.login_script_key, WriteRequiredCookies(fields_.required_cookies),
                      ToSerialisableListTuple(fields_.credential_definitions),
                      ToSerialisableListTuple(fields_.login_steps), fields_.example_domains);
}

void LoginScriptDomain::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    JsonValue cookies, definitions, steps;
    ReadJsonList(info, fields_.login_script_key, cookies, definitions, steps, fields_.example_domains);
    fields_.required_cookies = ReadRequiredCookies(cookies);
    fields_.credential_definitions = FromSerialisableListTuple<LoginCredentialDefinition>(definitions);
    fields_.login_steps = FromSerialisableListTuple<LoginStep>(steps);
}

std::pair<int, JsonValue> LoginScriptDomain::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    return {2, std::move(old_info)};  // only the required cookies differ, and ReadRequiredCookies takes both forms
}

}  // namespace tarvel::client
