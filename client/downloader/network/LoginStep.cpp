#include "client/downloader/network/LoginStep.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/domains/URLTools.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

std::vector<Cookie> GetCookies(const LoginRun& run) {
    return run.engine.session_manager().GetSessionForDomain(run.domain)->cookies.GetCookies();
}

std::string DescribeCookie(const Cookie& cookie) {
    return fmt::format("{}: {} | {} | {}", cookie.name, cookie.value, cookie.domain,
                       cookie.expires ? ConvertTimestampToPrettyExpires(cookie.expires) : "session");
}

}  // namespace

LoginStep::LoginStep(std::string name, std::string scheme, std::string method, std::optional<std::string> subdomain,
                     std::string path)
    : Serialisable(std::move(name)),
      scheme_(std::move(scheme)),
      method_(std::move(method)),
      subdomain_(std::move(subdomain)),
      path_(std::move(path)) {
    CleanAddress();
}

// Scripts are shared between users. Neither subdomain nor path may move the request to another site.
void LoginStep::CleanAddress() {
    if (subdomain_) {
        subdomain_ = ToLower(*subdomain_);
        std::erase_if(*subdomain_, [](char c) {
            return !((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '.' || c == '-');
        });
    }
    if (!path_.starts_with('/')) path_.insert(0, "/");
}

std::string LoginStep::Start(LoginRun& run, const std::optional<std::string>& referral_url) const {
    LoginStepTestResult report{.name = name_};
    if (!run.test_result_callable) return Run(run, referral_url, report);

    const std::vector<Cookie> old_cookies = GetCookies(run);
    auto send_report = [&](std::string result) {
        report.result = std::move(result);
        for (const Cookie& cookie : GetCookies(run)) {
            if (!Contains(old_cookies, cookie)) report.new_cookies.push_back(DescribeCookie(cookie));
        }
        run.test_result_callable(report);
    };
    std::string url;
    try {
        url = Run(run, referral_url, report);
    } catch (...) {
        send_report(DescribeError().text);
        throw;
    }
    send_report("OK!");
    return url;
}

std::string LoginStep::Run(LoginRun& run, const std::optional<std::string>& referral_url,
                           LoginStepTestResult& report) const {
    if ((scheme_ != "http" && scheme_ != "https") || (method_ != "GET" && method_ != "POST")) {
        throw ValidationException(fmt::format("The login step \"{}\" has an unusable scheme or method!", name_));
    }
    const bool has_subdomain = subdomain_ && !subdomain_->empty();
    const std::string domain = has_subdomain && run.domain.starts_with("www.") ? run.domain.substr(4) : run.domain;
    const std::string address =
        fmt::format("{}://{}{}", scheme_, has_subdomain ? fmt::format("{}.{}", *subdomain_, domain) : domain, path_);

    const bool is_post = method_ == "POST";
    auto make_url = [&](const std::string& arguments) {
        return is_post || arguments.empty() ? address : fmt::format("{}?{}", address, arguments);
    };
    const std::string arguments = WriteArguments(run, Passwords::SEND);
    const std::string shown_arguments = WriteArguments(run, Passwords::MASK);
    const std::string url = make_url(arguments);
    report.url = make_url(shown_arguments);
    report.body = is_post ? shown_arguments : "";

    NetworkJobArguments request;
    request.referral_url = referral_url;
    if (is_post) request.body = arguments;
    auto job = std::make_shared<NetworkJob>(method_, url, std::move(request));
    if (is_post && referral_url) {
        const URLParts referrer = URLParts::Split(*referral_url);
        job->AddAdditionalHeader("origin", fmt::format("{}://{}", referrer.scheme, referrer.netloc));
    }
    job->SetForLogin(true);
    run.engine.AddJob(job);
    if (run.presentation_context_factory) {
        const NetworkJobPresentationContext shown = run.presentation_context_factory(job);
        job->WaitUntilDone(run.job_key);
    } else {
        job->WaitUntilDone(run.job_key);
    }

    report.downloaded_text = job->GetContentText();
    CheckRequiredCookies(variables_.required_cookies, job->GetSession()->cookies.GetCookies(), domain,
                         fmt::format(" on step \"{}\"", name_));

    for (const ContentParser& parser : variables_.content_parsers) {
        try {
            if (auto variable = GetVariableFromParseResults(parser.Parse({{"url", url}}, report.downloaded_text))) {
                report.new_temp_variables.push_back(fmt::format("{}: {}", variable->first, variable->second));
                run.temp_variables[variable->first] = variable->second;
            }
        } catch (const VetoException& veto) {
            throw ValidationException(veto.what());
        }
    }
    // A "referer" header follows redirects to other sites, so a query that holds credentials is left out of it.
    return variables_.required_credentials.empty() ? url : address;
}

std::string LoginStep::WriteArguments(const LoginRun& run, Passwords passwords) const {
    // In a GET, what the script's author typed is already part of a URL.
    auto encode_typed = [this](const std::string& text) { return method_ == "POST" ? PercentEncode(text, "") : text; };

    QueryDict arguments;
    for (const auto& [argument, value] : variables_.static_args)
        arguments[encode_typed(argument)] = encode_typed(value);
    for (const auto& [name, argument] : variables_.required_credentials) {
        const auto found = run.credentials.find(name);
        if (found == run.credentials.end()) {
            throw ValidationException(fmt::format("Missing required credentials: {}", name));
        }
        const bool mask = passwords == Passwords::MASK && run.hidden_credentials.contains(name);
        arguments[encode_typed(argument)] = mask ? "********" : PercentEncode(found->second, "");
    }
    for (const auto& [name, argument] : variables_.temp_args) {
        const auto found = run.temp_variables.find(name);
        if (found == run.temp_variables.end()) {
            throw ValidationException(fmt::format("The temporary variable '{}' was not found!", name));
        }
        arguments[encode_typed(argument)] = PercentEncode(found->second, "");
    }
    return ConvertQueryDictToText(arguments);
}

std::vector<std::string> LoginStep::GetRequiredCredentials() const {
    std::vector<std::string> names;
    for (const auto& [name, argument] : variables_.required_credentials) names.push_back(name);
    return names;
}

std::pair<std::set<std::string>, std::set<std::string>> LoginStep::GetRequiredAndSetTempVariables() const {
    std::set<std::string> required, set;
    for (const auto& [name, argument] : variables_.temp_args) required.insert(name);
    for (const ContentParser& parser : variables_.content_parsers) {
        if (const auto* variable = std::get_if<VariableContent>(&parser.GetAdditionalInfo())) {
            set.insert(variable->variable_name);
        }
    }
    return {required, set};
}

JsonValue LoginStep::GetSerialisableInfo() const {
    return ToJsonList(scheme_, method_, subdomain_, path_, variables_.required_credentials, variables_.static_args,
                      variables_.temp_args, WriteRequiredCookies(variables_.required_cookies),
                      ToSerialisableListTuple(variables_.content_parsers));
}

void LoginStep::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    JsonValue cookies, parsers;
    ReadJsonList(info, scheme_, method_, subdomain_, path_, variables_.required_credentials, variables_.static_args,
                 variables_.temp_args, cookies, parsers);
    variables_.required_cookies = ReadRequiredCookies(cookies);
    variables_.content_parsers = FromSerialisableListTuple<ContentParser>(parsers);
    CleanAddress();
}

std::pair<int, JsonValue> LoginStep::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    return {2, std::move(old_info)};  // only the required cookies differ, and ReadRequiredCookies takes both forms
}

}  // namespace tarvel::client
