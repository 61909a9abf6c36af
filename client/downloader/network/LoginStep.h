#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/downloader/network/LoginEntry.h"
#include "client/downloader/network/NetworkJobPresentationContext.h"
#include "client/downloader/network/RequiredCookies.h"
#include "client/downloader/parsing/ContentParser.h"

namespace tarvel::client {

class JobKey;
class NetworkEngine;

// What one step did, for the editor's test run. Passwords in the URL and the body are masked.
struct LoginStepTestResult {
    std::string name;
    std::string url = "Did not make a url.";
    std::optional<std::string> body = {};  // empty for a GET; std::nullopt when the step failed before building it
    std::string downloaded_text = "Did not download data.";
    std::vector<std::string> new_temp_variables = {};
    std::vector<std::string> new_cookies = {};
    std::string result = "Did not start.";
};

// What the steps of one run of a script share.
struct LoginRun {
    NetworkEngine& engine;
    std::string domain;
    LoginCredentials credentials = {};
    std::set<std::string> hidden_credentials = {};  // the names of the passwords
    std::map<std::string, std::string> temp_variables = {};
    NetworkJobPresentationContextFactory presentation_context_factory = {};     // may be empty
    std::function<void(const LoginStepTestResult&)> test_result_callable = {};  // may be empty
    JobKey* job_key = nullptr;                                                  // may be null; its cancel ends the run
};

// One request of a login script. A copyable value; const operations are thread-safe.
class LoginStep : public SerialisableNamed<LoginStep, SERIALISABLE_TYPE_LOGIN_STEP, 2> {
public:
    struct ComplicatedVariables {
        TextMap required_credentials = {};  // credential name to argument name
        TextMap static_args = {};           // argument name to value
        TextMap temp_args = {};             // temporary variable name to argument name
        RequiredCookies required_cookies = {};
        std::vector<ContentParser> content_parsers = {};  // each sets one temporary variable
    };

    explicit LoginStep(std::string name = "hit home page to establish session", std::string scheme = "https",
                       std::string method = "GET", std::optional<std::string> subdomain = {}, std::string path = "/");

    // Sends the request and waits for it, adds what its parsers find to the run's temporary variables, and returns the
    // referral URL for the next step. Throws the job's error, or ValidationException when the answer is not as
    // required.
    std::string Start(LoginRun& run, const std::optional<std::string>& referral_url) const;

    std::vector<std::string> GetRequiredCredentials() const;
    // The names of the temporary variables that it needs, and of those that it sets.
    std::pair<std::set<std::string>, std::set<std::string>> GetRequiredAndSetTempVariables() const;

    void SetComplicatedVariables(ComplicatedVariables variables) { variables_ = std::move(variables); }
    auto ToTuple() const { return std::tie(scheme_, method_, subdomain_, path_, variables_); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    enum class Passwords { SEND, MASK };

    void CleanAddress();
    std::string Run(LoginRun& run, const std::optional<std::string>& referral_url, LoginStepTestResult& report) const;
    std::string WriteArguments(const LoginRun& run, Passwords passwords) const;

    std::string scheme_;
    std::string method_;
    std::optional<std::string> subdomain_;
    std::string path_;
    ComplicatedVariables variables_;
};

}  // namespace tarvel::client

template <>
struct tarvel::JsonTraits<tarvel::client::LoginStep> : tarvel::StoredByValue<tarvel::client::LoginStep> {};
