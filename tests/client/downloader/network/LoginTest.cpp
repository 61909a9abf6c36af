#include <fmt/format.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/jobs/JobKey.h"
#include "client/core/stored/Secrets.h"
#include "client/downloader/network/ConsentLogin.h"
#include "client/downloader/network/LoginScriptDomain.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "tests/client/downloader/network/ScriptFixture.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
namespace {

using test::TestSite;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;
using testing::ThrowsMessage;

const LoginCredentials ALICE{{"username", TestSite::USERNAME}, {"password", TestSite::PASSWORD}};

LoginStep MakeStep(std::string name, std::string method, LoginStep::ComplicatedVariables variables,
                   std::optional<std::string> subdomain = {}) {
    LoginStep step(std::move(name), "http", std::move(method), std::move(subdomain), "login");
    step.SetComplicatedVariables(std::move(variables));
    return step;
}

LoginScriptDomain::Fields MakeFields(const std::string& domain) {
    const auto token = std::make_shared<ParseFormulaHTML>(
        std::vector{ParseRuleHTML({.tag_name = "input", .tag_attributes = {{"name", "token"}}})},
        HTML_CONTENT_ATTRIBUTE, "value");
    return {.required_cookies = {{StringMatch::Fixed("session"), StringMatch::Flexible(NUMERIC)}},
            .credential_definitions = {LoginCredentialDefinition("username"),
                                       LoginCredentialDefinition("password", CREDENTIAL_TYPE_PASS,
                                                                 StringMatch({.min_chars = 4}))},
            .login_steps = {MakeStep("form", "GET",
                                     {.required_cookies = {{StringMatch::Fixed("visitor"), StringMatch()}},
                                      .content_parsers = {ContentParser("token", VariableContent{"t"}, token)}}),
                            MakeStep("send", "POST",
                                     {.required_credentials = {{"username", "username"}, {"password", "password"}},
                                      .temp_args = {{"t", "token"}}})},
            .example_domains = {{domain, LOGIN_ACCESS_TYPE_EVERYTHING, "members only"}, {"nodot"}}};
}

class Login : public ScriptFixture {
protected:
    Login() {
        site_.AddPost({});
        SetScript(MakeFields(domain_));
    }

    void SetScript(LoginScriptDomain::Fields fields) {
        script_ = LoginScriptDomain("script", std::move(fields)).Duplicate();
        manager_.SetLoginScripts({script_});
        manager_.SetCredentialsAndActivate(domain_, ALICE);
    }
    std::string Start(const LoginObservers& observers = {}) {
        return RunScript([&] { return script_->Start(*engine_, context_, ALICE, observers); });
    }
    LoginEntry GetEntry() { return manager_.GetDomainsToLoginInfo().at(domain_); }
    std::string GetObstacle(const std::string& domain) {
        try {
            manager_.CheckCanLogin(NetworkContext::STATICGenerateForDomain(domain));
            return "";
        } catch (const NetworkException& error) {
            return error.what();
        }
    }

    TestSite site_;
    const std::string domain_ = site_.GetDomain("www.site.localhost");
    const NetworkContext context_ = NetworkContext::STATICGenerateForDomain(domain_);
    NetworkLoginManager& manager_ = engine_->login_manager();
    LoginScriptPtr script_;
};

TEST_F(Login, AJobWaitsForTheLoginAndThenUsesItsCookie) {
    site_.RequireLogin(true);
    site_.Serve("/", {});
    const NetworkJobPtr job = Add(Make(site_.GetURL("/post/1", "www.site.localhost")));
    ASSERT_TRUE(PassTimeUntil([&] { return job->IsDone() && GetEntry().validity == VALIDITY_VALID; }));
    EXPECT_THAT(Finish(job), HasSubstr("/file/1/0.png"));
    EXPECT_FALSE(manager_.NeedsLogin(context_));
    EXPECT_GT(script_->GetLoginExpiry(*engine_, context_), GetNow());

    const test::WebRequest post = site_.GetRequests("/login").at(1);
    EXPECT_EQ(post.GetHeader("origin"), "http://" + domain_);
    EXPECT_EQ(post.GetHeader("referer"), "http://" + domain_ + "/login");
    clock_.Advance(9'000'000);
    EXPECT_TRUE(manager_.NeedsLogin(context_));
}

TEST_F(Login, NewCredentialsWakeAWaitingJobAtOnce) {
    manager_.SetCredentialsAndActivate(domain_, {});
    const NetworkJobPtr job = Add(Make(site_.GetURL("/post/1", "www.site.localhost")));
    auto has_status = [&](const char* text) {
        return RunUntil([&] { return job->GetStatus().text.find(text) != std::string::npos; });
    };
    ASSERT_TRUE(has_status("Missing required credentials"));
    for (int i = 0; i < 60; ++i) Add(Make(site_.GetURL("/post/1", "www.site.localhost")));
    engine_->ProcessJobs();
    EXPECT_FALSE(engine_->IsBusy());
    manager_.SetCredentialsAndActivate(domain_, ALICE);
    EXPECT_TRUE(has_status("logging in…"));
}

TEST_F(Login, FailuresInvalidateOrDelay) {
    const std::tuple<test::WebAnswer, std::string, LoginValidity> cases[] = {
        {{}, R"(Verification error: Missing cookie "visitor" on step "form"!)", VALIDITY_INVALID},
        {{.headers = {{"Set-Cookie", "visitor=1"}}},
         "Verification error: The temporary variable 't' was not found!",
         VALIDITY_INVALID},
        {{.body = "<input name=token value=1>", .headers = {{"Set-Cookie", "session=secret"}}},
         R"(Final cookie check failed: Cookie "session" failed: its value had non-numeric characters!)",
         VALIDITY_INVALID},
        {test::WebAnswer::Status(500), "Network error: 500: status 500", VALIDITY_UNTESTED},
    };
    for (const auto& [answer, result, validity] : cases) {
        manager_.SetCredentialsAndActivate(domain_, ALICE);
        site_.Serve("/login", answer);
        EXPECT_EQ(Start(), result);
        EXPECT_EQ(GetEntry().validity, validity);
        EXPECT_THAT(GetObstacle(domain_), testing::EndsWith("cannot log in: " + result.substr(result.find(": ") + 2)));
    }
    EXPECT_THAT(shown_.Get(), testing::AllOf(testing::SizeIs(3), testing::Each(StartsWith("The login for \""))));
    clock_.Advance(14'401);
    EXPECT_EQ(GetObstacle(domain_), "");

    clock_.SetError(30'000'000);
    manager_.DelayLoginScript(domain_, script_->GetLoginScriptKey(), "busy");
    EXPECT_THAT(GetObstacle(domain_), testing::EndsWith("cannot log in: busy"));
    clock_.SetError(0);
    EXPECT_EQ(GetObstacle(domain_), "");
}

TEST_F(Login, ASleepOfTheComputerInItsMidstOnlyDelays) {
    site_.Alter("/login", [this](test::WebAnswer&) { clock_.Advance(36'000); });
    EXPECT_THAT(Start(), HasSubstr("Missing cookie"));
    EXPECT_EQ(GetEntry().validity, VALIDITY_UNTESTED);
    EXPECT_THAT(shown_.Get(), testing::IsEmpty());
}

TEST_F(Login, ACancelDelaysButClosingTheClientChangesNothing) {
    const LoginEntry before = GetEntry();
    auto close = [](const NetworkJobPtr& job) {
        job->SetError(std::make_exception_ptr(ShutdownException("closing")), "closing");
        return NetworkJobPresentationContext([] {}, [] {});
    };
    site_.Alter("/login", [](test::WebAnswer& answer) { answer.stall_after = 0; });
    EXPECT_THROW(Start({.presentation_context_factory = close}), ShutdownException);
    EXPECT_EQ(GetEntry(), before);

    // The site has still not answered.
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    site_.ClearRequests();
    const std::jthread user([&] {
        EXPECT_TRUE(test::WaitFor([&] { return site_.CountRequests("/login") > 0; }));
        job_key->Cancel();
    });
    EXPECT_EQ(Start({.job_key = job_key}), "User cancelled the login process.");
    EXPECT_EQ(GetEntry().validity, VALIDITY_UNTESTED);
    EXPECT_GT(GetEntry().no_work_until, GetNow());
}

TEST_F(Login, APasswordInAQueryArrivesIntactAndGoesNowhereElse) {
    LoginScriptDomain::Fields fields = MakeFields(domain_);
    fields.required_cookies.clear();
    fields.login_steps = {
        MakeStep("get", "GET", {.required_credentials = {{"password", "p"}}, .static_args = {{"a", "b+c"}}},
                 "My-Login2/@"),
        MakeStep("next", "GET", {})};
    SetScript(fields);

    std::vector<LoginStepTestResult> reports;
    EXPECT_EQ(Start({.test_result_callable = [&](const auto& report) { reports.push_back(report); }}), "Login OK!");
    const auto requests = site_.GetRequests();
    const std::string host = site_.GetDomain("my-login2.site.localhost");
    EXPECT_EQ(requests.at(0).GetHeader("host"), host);
    EXPECT_EQ(requests.at(0).GetArgument("p"), TestSite::PASSWORD);
    EXPECT_EQ(requests.at(1).GetHeader("referer"), "http://" + host + "/login");
    EXPECT_EQ(reports.at(0).url, "http://" + host + "/login?a=b+c&p=********");
    EXPECT_THAT(reports.at(0).new_cookies, ElementsAre("visitor: 1 | my-login2.site.localhost | session"));

    fields.login_steps = {LoginStep("elsewhere", "http://thief.localhost/?")};
    SetScript(fields);
    EXPECT_THAT(Start(), StartsWith("Verification error: "));
}

TEST_F(Login, ScriptsAreCheckedBeforeTheyRun) {
    auto check = [](LoginScriptDomain::Fields fields, const LoginCredentials& credentials, const std::string& error) {
        EXPECT_THAT([&] { LoginScriptDomain("", fields).CheckCanLogin(credentials); },
                    ThrowsMessage<ValidationException>(error));
    };
    LoginScriptDomain::Fields fields = MakeFields(domain_);
    check(fields, {}, "Missing required credentials: password, username");
    check(fields, {{"username", ""}, {"password", "abc"}},
          R"(Could not validate "password" credential: the entered text had fewer than 4 characters)");
    std::swap(fields.login_steps[0], fields.login_steps[1]);
    check(fields, ALICE, R"(Missing temp variables for login step "send": t)");
    fields.credential_definitions.pop_back();
    check(fields, ALICE, "Missing required credential definitions: password");
}

TEST_F(Login, EntriesServeSubdomainsAndFollowTheirScript) {
    manager_.SetDomainsToLoginInfo({});
    manager_.SetLoginScripts({std::make_shared<LoginScriptDomain>("first", MakeFields("example.com"))});
    auto needs_login = [&](const char* domain) {
        return manager_.NeedsLogin(NetworkContext::STATICGenerateForDomain(domain));
    };
    auto entry = [&] { return manager_.GetDomainsToLoginInfo().at("example.com"); };
    EXPECT_EQ(manager_.GetDomainsToLoginInfo().size(), 1u);
    EXPECT_TRUE(needs_login("img.example.com"));
    EXPECT_EQ(GetObstacle("img.example.com"), "The domain example.com cannot log in: Not active - members only");

    DomainsToLoginInfo entries = manager_.GetDomainsToLoginInfo();
    entries["www.example.com"].access_type = LOGIN_ACCESS_TYPE_NSFW;
    manager_.SetDomainsToLoginInfo(entries);
    EXPECT_FALSE(needs_login("www.example.com"));
    EXPECT_THAT(GetObstacle("www.example.com"), HasSubstr("has no active login script"));

    manager_.SetCredentialsAndActivate("example.com", ALICE);
    const Bytes old_key = entry().login_script_key;
    manager_.SetLoginScripts({std::make_shared<LoginScriptDomain>("first", MakeFields("other.com"))});
    EXPECT_NE(entry().login_script_key, old_key);
    manager_.InvalidateLoginScript("example.com", old_key, "stale");
    EXPECT_EQ(GetObstacle("example.com"), "");

    const auto second = std::make_shared<LoginScriptDomain>("second", MakeFields("example.com"));
    EXPECT_FALSE(manager_.AlreadyHaveExactlyThisLoginScript(*second));
    manager_.AutoAddLoginScripts({second});
    EXPECT_TRUE(manager_.AlreadyHaveExactlyThisLoginScript(*second));
    manager_.DeleteLoginScripts({"first"});
    EXPECT_EQ(entry().validity_error_text, R"(Could not find the login script for "example.com"!)");
    manager_.TryToLinkMissingLoginScripts({"example.com", "unknown.com"});
    EXPECT_EQ(entry().login_script_name, "second");
    EXPECT_EQ(GetObstacle("example.com"), "");
}

TEST_F(Login, ADeletedLoginOnlyReturnsWithAnotherScript) {
    const auto get_domains = [&] {
        std::vector<std::string> domains;
        for (const auto& [domain, entry] : manager_.GetDomainsToLoginInfo()) domains.push_back(domain);
        return domains;
    };
    manager_.DeleteLoginDomain(domain_);
    manager_.AutoAddLoginScripts({std::make_shared<LoginScriptDomain>("other", MakeFields("other.com"))});
    manager_.SetLoginScripts(manager_.GetLoginScripts());
    EXPECT_THAT(get_domains(), ElementsAre("other.com"));
    manager_.AutoAddLoginScripts({std::make_shared<LoginScriptDomain>("new", MakeFields(domain_))});
    EXPECT_THAT(get_domains(), testing::UnorderedElementsAre("other.com", domain_));
}

TEST_F(Login, StoredSecretsNeedTheKeyFile) {
    namespace fs = std::filesystem;
    RegisterCoreObjects();
    const fs::path key_path = folder_ / "key";
    SetSecretsKeyPath(key_path);
    options_.SetNoneableString("http_proxy", "http://me:p@ss word@proxy:8080");
    const std::string stored = manager_.DumpToString();
    const std::string stored_options = options_.DumpToString();
    EXPECT_THAT(stored, Not(HasSubstr(TestSite::USERNAME)));
    EXPECT_THAT(stored_options, Not(HasSubstr("ss word")));
    fs::permissions(key_path, fs::perms(0644));
    SetSecretsKeyPath(key_path);
    EXPECT_TRUE(RevealSecret(ProtectSecret("")));
    EXPECT_EQ(fs::status(key_path).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    auto load = [&](const std::string& text) {
        return CreateFromString<NetworkLoginManager>(text)->GetDomainsToLoginInfo().at(domain_);
    };
    auto load_proxy = [&] { return CreateFromString<ClientOptions>(stored_options)->GetNoneableString("http_proxy"); };

    SetSecretsKeyPath(folder_ / "missing");
    EXPECT_THAT(load(stored).credentials, IsEmpty());
    EXPECT_EQ(load(stored).access_text, "members only");
    EXPECT_EQ(load_proxy(), "http://proxy:8080");
    const auto without_key = CreateFromString<NetworkLoginManager>(stored);
    without_key->Initialise();
    const std::string saved_without_key = without_key->DumpToString();

    SetSecretsKeyPath(key_path);
    EXPECT_EQ(load(saved_without_key), GetEntry());
    EXPECT_EQ(load_proxy(), options_.GetNoneableString("http_proxy"));
    std::string damaged = ProtectSecret("secret");
    damaged[40] = damaged[40] == '0' ? '1' : '0';
    EXPECT_EQ(RevealSecret(damaged), std::nullopt);
    SetSecretsKeyPath({});
}

TEST_F(Login, OlderStoredFormsAreRead) {
    const std::string cookies = R"([21, 1, [[], [["sid", [51, 1, [3, "", null, null, ""]]]], [], []]])";
    const auto manager = CreateFromString<NetworkLoginManager>(fmt::format(
        R"([48, 1, [[26, 1, [[73, "old", 1, ["01", {0}, [26, 1, []],
            [26, 1, [[74, "step", 1, ["https", "GET", "A_b", "x", {{}}, {{}}, {{}}, {0}, [26, 1, []]]]]], []]]]],
            {{"example.com": [["01", "old"], {{"password": "plain text"}}, 0, "", true, 0, "", 0, ""]}}]])",
        cookies));
    EXPECT_TRUE(manager->IsDirty());
    EXPECT_EQ(manager->GetDomainsToLoginInfo().at("example.com").credentials.at("password"), "plain text");
    EXPECT_THAT(manager->DumpToString(), Not(HasSubstr("plain text")));

    const LoginScriptPtr script = manager->GetLoginScripts().at(0);
    EXPECT_EQ(script->GetRequiredCookiesInfo().at(0).first, StringMatch::Fixed("sid"));
    const auto& [scheme, method, subdomain, path, variables] = script->GetLoginSteps().at(0).ToTuple();
    EXPECT_EQ(subdomain, "ab");
    EXPECT_EQ(path, "/x");
    EXPECT_EQ(variables.required_cookies, script->GetRequiredCookiesInfo());
}

TEST_F(Login, TheConsentFormIsSentWithItsKey) {
    setenv("TARVEL_CONSENT_FRONT_PAGE", server_.GetURL("/").c_str(), 1);
    setenv("TARVEL_CONSENT_PAGE", server_.GetURL("/page").c_str(), 1);
    EXPECT_FALSE(GetConsentSite());
    setenv("TARVEL_CONSENT_SERVICE", server_.GetURL("/consent").c_str(), 1);
    const ConsentSite site = GetConsentSite().value();
    auto consent = [&] { RunScript([&] { LoginTumblrGDPR(*engine_, site); }); };
    server_.Serve("*", {});
    EXPECT_THROW(consent(), ParseException);

    server_.Serve("/", {.body = "<meta id=tumblr_form_key content=abc>"});
    consent();
    const test::WebRequest request = server_.GetRequests("/consent").at(0);
    EXPECT_EQ(request.GetHeader("x-tumblr-form-key"), "abc");
    EXPECT_EQ(request.GetHeader("content-type"), "application/json");
    EXPECT_EQ(AsMap(ParseJson(request.body)).size(), 7u);
}

}  // namespace
}  // namespace tarvel::client
