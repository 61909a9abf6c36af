#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/downloader/network/LoginCredentialDefinition.h"
#include "client/downloader/network/LoginStep.h"
#include "foundation/base/model/Keys.h"

namespace tarvel::client {

class JobKey;
class NetworkContext;

// A site that a login script is meant for.
struct LoginExampleDomain {
    std::string domain;
    LoginAccessType access_type = LOGIN_ACCESS_TYPE_EVERYTHING;
    std::string access_text = {};

    bool operator==(const LoginExampleDomain&) const = default;
    JsonValue ToJson() const { return ToJsonList(domain, access_type, access_text); }
    static LoginExampleDomain FromJson(const JsonValue& value);
};

// Who watches a run of a login script. Each may be empty.
struct LoginObservers {
    NetworkJobPresentationContextFactory presentation_context_factory = {};
    std::function<void(const LoginStepTestResult&)> test_result_callable = {};  // makes it a test run
    std::shared_ptr<JobKey> job_key = {};                                       // shows the step, and may cancel
};

// Describes how to log in to a web site: the credentials to ask for, the requests to send, and the cookies that prove
// that it worked. Const operations are thread-safe; to change a script that others may be using, change a copy.
class LoginScriptDomain : public SerialisableNamed<LoginScriptDomain, SERIALISABLE_TYPE_LOGIN_SCRIPT_DOMAIN, 2> {
public:
    struct Fields {
        Bytes login_script_key = GenerateKey();
        RequiredCookies required_cookies = {};
        std::vector<LoginCredentialDefinition> credential_definitions = {};
        std::vector<LoginStep> login_steps = {};
        std::vector<LoginExampleDomain> example_domains = {};
    };

    explicit LoginScriptDomain(std::string name = "login script");
    LoginScriptDomain(std::string name, Fields fields);

    // Both throw ValidationException: when a step needs something that the script does not provide, and the second also
    // when a credential is missing or unfit.
    void CheckIsValid() const;
    void CheckCanLogin(const LoginCredentials& credentials) const;

    // Whether the session of the web domain `context` holds the required cookies.
    bool IsLoggedIn(NetworkEngine& engine, const NetworkContext& context) const;
    // Removes them, so that the client logs in again.
    void ForgetLogin(NetworkEngine& engine, const NetworkContext& context) const;
    // When the first of them expires; std::nullopt when one is missing or is a session cookie.
    std::optional<int64_t> GetLoginExpiry(NetworkEngine& engine, const NetworkContext& context) const;

    // Runs the steps on the calling worker thread, reports the outcome to the engine's login manager, and returns it as
    // a text. It throws only ShutdownException, and then reports nothing.
    std::string Start(NetworkEngine& engine, const NetworkContext& context, const LoginCredentials& credentials,
                      const LoginObservers& observers = {}) const;

    const auto& GetCredentialDefinitions() const { return fields_.credential_definitions; }
    const std::vector<LoginStep>& GetLoginSteps() const { return fields_.login_steps; }
    const RequiredCookies& GetRequiredCookiesInfo() const { return fields_.required_cookies; }
    std::vector<std::string> GetRequiredCredentials() const;
    std::vector<std::string> GetExampleDomains() const;
    const std::vector<LoginExampleDomain>& GetExampleDomainsInfo() const { return fields_.example_domains; }
    const LoginExampleDomain& GetExampleDomainInfo(const std::string& domain) const;  // throws DataMissing
    std::string GetSafeSummary() const;

    const Bytes& GetLoginScriptKey() const { return fields_.login_script_key; }
    std::pair<Bytes, std::string> GetLoginScriptKeyAndName() const { return {fields_.login_script_key, name_}; }
    void SetLoginScriptKey(Bytes key) { fields_.login_script_key = std::move(key); }
    void SetLoginScriptKeyAndName(std::pair<Bytes, std::string> key_and_name) {
        std::tie(fields_.login_script_key, name_) = std::move(key_and_name);
    }
    void RegenerateLoginScriptKey() { fields_.login_script_key = GenerateKey(); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    void RunSteps(LoginRun& run) const;
    void CheckCookies(NetworkEngine& engine, const NetworkContext& context) const;

    Fields fields_;
};

using LoginScriptPtr = std::shared_ptr<const LoginScriptDomain>;

}  // namespace tarvel::client
