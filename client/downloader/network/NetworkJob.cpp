#include "client/downloader/network/NetworkJob.h"

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJobAttempt.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/downloader/parsing/ResolveURL.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

// Nothing wakes a waiting thread when a shutdown begins, so it looks this often.
constexpr double SHUTDOWN_CHECK_PERIOD = 0.1;

bool IsShuttingDown() {
    return TG::model_shutdown || IsThreadShuttingDown();
}

// A job waits for uptimes, so that setting the system's time neither prolongs nor ends a wait.
int64_t GetSecondsOfUptime() {
    return static_cast<int64_t>(GetUptime());
}

bool HasPassed(std::optional<int64_t> uptime) {
    return uptime && GetSecondsOfUptime() > *uptime;
}

// The encoding that a page names itself, as in <meta charset="windows-1251">. It is not UTF-8.
std::string FindCharsetOfPage(std::string_view page) {
    constexpr std::string_view KEY = "charset=";
    const std::string start = ToLower(page.substr(0, 1024));
    const size_t key = start.find(KEY, start.find("<meta"));
    const size_t name = key == std::string::npos ? key : start.find_first_not_of("\"' ", key + KEY.size());
    if (name == std::string::npos) return "utf-8";
    std::string encoding = start.substr(name, start.find_first_of("\"' ;/>", name) - name);
    // One that would read even its own name otherwise, such as "unicode", is a mistake.
    return NonFailingUnicodeDecode(KEY, encoding).text == KEY ? encoding : "utf-8";
}

}  // namespace

std::string GetServiceUserAgent() {
    return fmt::format("tarvel client/{}", NETWORK_VERSION);
}

NetworkJob::Contexts NetworkJob::Contexts::ForWeb(const std::string& url, std::optional<NetworkContext> extra) {
    std::string domain = ConvertURLIntoDomain(url);
    Contexts contexts{.all = {GLOBAL_NETWORK_CONTEXT},
                      .session = NetworkContext::STATICGenerateForDomain(ConvertDomainIntoSecondLevelDomain(domain)),
                      .login = NetworkContext::STATICGenerateForDomain(domain)};
    for (std::string& applicable : ConvertDomainIntoAllApplicableDomains(domain)) {
        contexts.all.push_back(NetworkContext::STATICGenerateForDomain(std::move(applicable)));
    }
    if (extra) contexts.all.push_back(std::move(*extra));
    return contexts;
}

NetworkJob::NetworkJob(std::string method, std::string url, NetworkJobArguments arguments)
    : NetworkJob(Contexts::ForWeb(url), std::move(method), std::string(url), std::move(arguments)) {}

NetworkJob::NetworkJob(Contexts contexts, std::string method, std::string url, NetworkJobArguments arguments)
    : method_(std::move(method)),
      url_(std::move(url)),
      domain_(ConvertURLIntoDomain(url_)),
      second_level_domain_(ConvertDomainIntoSecondLevelDomain(domain_)),
      arguments_(std::move(arguments)),
      contexts_(std::move(contexts)),
      creation_time_(GetNow()),
      max_requests_(method_ == "GET" ? MAX_ATTEMPTS : 1) {
    if (method_ != "GET" && method_ != "POST") throw TarvelException(fmt::format("Unknown method \"{}\"!", method_));
}

NetworkJob::~NetworkJob() = default;

NetworkJobDownloader::NetworkJobDownloader(Bytes downloader_page_key, std::string method, const std::string& url,
                                           NetworkJobArguments arguments)
    : NetworkJob(Contexts::ForWeb(url, NetworkContext(NETWORK_CONTEXT_DOWNLOADER_PAGE, std::move(downloader_page_key))),
                 std::move(method), url, std::move(arguments)) {
    LeaveBusySitesToOwner();
}

NetworkJobSubscription::NetworkJobSubscription(std::string subscription_key, std::string method, const std::string& url,
                                               NetworkJobArguments arguments)
    : NetworkJob(Contexts::ForWeb(url, NetworkContext(NETWORK_CONTEXT_SUBSCRIPTION, std::move(subscription_key))),
                 std::move(method), url, std::move(arguments)) {
    LeaveBusySitesToOwner();
    LeaveSilentSitesToOwner();
}

NetworkJobWatcherPage::NetworkJobWatcherPage(Bytes watcher_key, std::string method, const std::string& url,
                                             NetworkJobArguments arguments)
    : NetworkJob(Contexts::ForWeb(url, NetworkContext(NETWORK_CONTEXT_WATCHER_PAGE, std::move(watcher_key))),
                 std::move(method), url, std::move(arguments)) {
    LeaveBusySitesToOwner();
}

NetworkJobIPFS::NetworkJobIPFS(ServiceKey service_key, std::string method, const std::string& url,
                               NetworkJobArguments arguments)
    : NetworkJob(Contexts::ForWeb(url, NetworkContext(NETWORK_CONTEXT_TARVEL, std::move(service_key))),
                 std::move(method), url, std::move(arguments)) {
    AddAdditionalHeader("User-Agent", GetServiceUserAgent());
}

// ---- for the owner

void NetworkJob::AddAdditionalHeader(std::string name, std::string value) {
    Lock lock(lock_);
    additional_headers_[std::move(name)] = std::move(value);
}

void NetworkJob::SetFiles(std::vector<FormPart> parts) {
    Lock lock(lock_);
    files_ = std::move(parts);
}

void NetworkJob::SetFileImportOptions(std::shared_ptr<const FileImportOptions> options) {
    Lock lock(lock_);
    file_import_options_ = std::move(options);
}

void NetworkJob::SetForLogin(bool for_login) {
    Lock lock(lock_);
    for_login_ = for_login;
}

void NetworkJob::SetGalleryToken(std::string token_name) {
    Lock lock(lock_);
    gallery_token_name_ = std::move(token_name);
}

void NetworkJob::OnlyTryConnectionOnce() {
    Lock lock(lock_);
    max_connection_attempts_ = 1;
}

void NetworkJob::SetRepeatable() {
    Lock lock(lock_);
    max_requests_ = MAX_ATTEMPTS;
}

void NetworkJob::LeaveBusySitesToOwner() {
    Lock lock(lock_);
    leaves_busy_sites_to_owner_ = true;
}

void NetworkJob::LeaveSilentSitesToOwner() {
    Lock lock(lock_);
    leaves_silent_sites_to_owner_ = true;
}

void NetworkJob::OverrideBandwidth(std::optional<int64_t> delay) {
    Lock lock(lock_);
    if (delay) {
        delayed_override_time_ = GetSecondsOfUptime() + *delay;
        wake_time_ = std::min(wake_time_, *delayed_override_time_);
    } else {
        bandwidth_override_ = true;
        wake_time_ = 0;
    }
}

void NetworkJob::OverrideToken() {
    Lock lock(lock_);
    gallery_token_consumed_ = true;
    wake_time_ = 0;
}

void NetworkJob::OverrideConnectionErrorWait() {
    Lock lock(lock_);
    connection_error_wake_time_ = wake_time_ = 0;
    waits_for_host_ = false;
    if (auto engine = engine_ ? engine_->lock() : nullptr) engine->bandwidth_manager().EndHostWait(contexts_.all);
}

void NetworkJob::Cancel(std::string status_text) {
    Lock lock(lock_);
    if (done_.IsSet()) return;
    status_text_ = std::move(status_text);
    cancelled_ = true;
    done_.Set();
}

void NetworkJob::WaitUntilDone(JobKey* popup) {
    while (!IsDone()) {
        done_.Wait(SHUTDOWN_CHECK_PERIOD);
        if (popup && popup->IsCancelled()) Cancel();
    }
    if (IsShuttingDown()) {
        Cancel();
        throw ShutdownException("Application shutting down!");
    }
    if (popup && IsCancelled()) popup->Cancel();
    Lock lock(lock_);
    if (error_) std::rethrow_exception(error_);
    if (error_text_) throw TarvelException("Problem in network error handling.");
    if (cancelled_) {
        throw CancelledException(
            fmt::format("{} cancelled: {}", method_ == "POST" ? "Upload" : "Download", status_text_));
    }
}

bool NetworkJob::WaitForAMoment() {
    return IsDone() || done_.Wait(SHUTDOWN_CHECK_PERIOD) || IsDone();
}

// ---- the answer

Bytes NetworkJob::GetContentBytes() const {
    Lock lock(lock_);
    return Bytes(*content_);
}

std::string NetworkJob::GetContentText() {
    std::shared_ptr<const std::string> content;
    std::optional<std::string> encoding;
    {
        Lock lock(lock_);
        content = content_;
        encoding = encoding_;
    }
    if (!encoding) encoding = IsValidUTF8(*content) ? "utf-8" : FindCharsetOfPage(*content);
    DecodedText decoded = NonFailingUnicodeDecode(*content, *encoding);
    Lock lock(lock_);
    encoding_ = std::move(decoded.encoding);
    return std::move(decoded.text);
}

std::string NetworkJob::GetFolderURL() {
    std::string url = url_;
    {
        Lock lock(lock_);
        if (is_folder_) {
            URLParts folder = URLParts::Split(url_);
            folder.path += '/';
            url = folder.Join();
        }
    }
    const ParseFormulaHTML formula({ParseRuleHTML({.tag_name = "base"})}, HTML_CONTENT_ATTRIBUTE, "href");
    const std::string start(CutToCodePoints(GetContentText(), 65536));
    const std::vector<std::string> bases = formula.ParseTexts({}, start);
    return bases.empty() ? url : ResolveURL(url, bases.front());
}

bool NetworkJob::HasAnswer() const {
    Lock lock(lock_);
    return has_answer_;
}

std::optional<std::string> NetworkJob::GetContentType() const {
    Lock lock(lock_);
    return content_type_;
}

// ---- its state

std::string NetworkJob::GetDisplayURL() const {
    URLParts parts = URLParts::Split(url_);
    parts.user_info.clear();
    if (IsForLogin()) parts.query.clear();
    return parts.Join();
}

std::shared_ptr<NetworkSession> NetworkJob::GetSession() const {
    return GetEngine()->session_manager().GetSession(contexts_.session);
}

NetworkJobStatus NetworkJob::GetStatus() const {
    Lock lock(lock_);
    return {status_text_, tracker_.GetUsage(BANDWIDTH_TYPE_DATA, 1), bytes_read_, bytes_to_read_};
}

int64_t NetworkJob::GetTotalDataUsed() const {
    Lock lock(lock_);
    return total_data_used_;
}

bool NetworkJob::HasError() const {
    Lock lock(lock_);
    return error_text_.has_value();
}

std::exception_ptr NetworkJob::GetErrorException() const {
    Lock lock(lock_);
    return error_;
}

std::optional<std::string> NetworkJob::GetErrorText() const {
    Lock lock(lock_);
    return error_text_;
}

bool NetworkJob::IsCancelled() const {
    Lock lock(lock_);
    return cancelled_ || TG::model_shutdown;
}

bool NetworkJob::IsDone() const {
    return done_.IsSet() || IsShuttingDown();
}

bool NetworkJob::NoEngineYet() const {
    Lock lock(lock_);
    return !engine_;
}

bool NetworkJob::IsRunning() const {
    Lock lock(lock_);
    return running_;
}

int64_t NetworkJob::GetExpectedWait() const {
    Lock lock(lock_);
    return std::max<int64_t>(0, expected_start_ - GetSecondsOfUptime());
}

std::string NetworkJob::GetReasonForWait() const {
    Lock lock(lock_);
    return waits_for_host_ ? retry_reason_ : status_text_;
}

bool NetworkJob::CurrentlyWaitingOnConnectionError() const {
    Lock lock(lock_);
    return !done_.IsSet() && (waits_for_host_ || !HasPassed(connection_error_wake_time_));
}

bool NetworkJob::ObeysBandwidth() const {
    Lock lock(lock_);
    return DoObeysBandwidth();
}

bool NetworkJob::DoObeysBandwidth() const {
    return !bandwidth_override_ && !HasPassed(delayed_override_time_) && method_ != "POST" && !for_login_;
}

bool NetworkJob::IsWaitingForToken() const {
    Lock lock(lock_);
    return gallery_token_name_ && !gallery_token_consumed_;
}

bool NetworkJob::IsForLogin() const {
    Lock lock(lock_);
    return for_login_;
}

void NetworkJob::SetError(std::exception_ptr error, std::string text) {
    Lock lock(lock_);
    if (done_.IsSet()) return;
    error_ = std::move(error);
    error_text_ = std::move(text);
    done_.Set();
}

void NetworkJob::SetStatus(std::string text) {
    Lock lock(lock_);
    if (!done_.IsSet()) status_text_ = std::move(text);
}

// ---- for the engine

void NetworkJob::SetEngine(std::weak_ptr<NetworkEngine> engine) {
    Lock lock(lock_);
    engine_ = std::move(engine);
}

std::shared_ptr<NetworkEngine> NetworkJob::GetEngine() const {
    Lock lock(lock_);
    if (auto engine = engine_ ? engine_->lock() : nullptr) return engine;
    throw ShutdownException("This network job has no engine.");
}

bool NetworkJob::IsAsleep() const {
    Lock lock(lock_);
    return !HasPassed(wake_time_);
}

void NetworkJob::Sleep(int64_t seconds) {
    Lock lock(lock_);
    wake_time_ = GetSecondsOfUptime() + seconds;
}

void NetworkJob::Wake() {
    Lock lock(lock_);
    wake_time_ = 0;
}

bool NetworkJob::IsValid() const {
    return GetEngine()->domain_manager().IsValid(contexts_.all);
}

bool NetworkJob::CanValidateInPopup() const {
    return GetEngine()->domain_manager().CanValidateInPopup(contexts_.all);
}

std::shared_ptr<DomainValidationPopupProcess> NetworkJob::GenerateValidationPopupProcess() const {
    auto engine = GetEngine();
    return engine->domain_manager().GenerateValidationPopupProcess(contexts_.all, engine->client().publisher);
}

bool NetworkJob::HostOK() {
    auto engine = GetEngine();
    Lock lock(lock_);
    return DoHostOK(engine->bandwidth_manager());
}

bool NetworkJob::BandwidthOK() {
    auto engine = GetEngine();
    NetworkBandwidthManager& manager = engine->bandwidth_manager();
    Lock lock(lock_);
    if (!DoHostOK(manager)) return false;
    if (!DoObeysBandwidth()) {
        manager.ReportRequestUsed(contexts_.all);
    } else if (!manager.TryToStartRequest(contexts_.all)) {
        auto [estimate, context] = manager.GetWaitingEstimateAndContext(contexts_.all);
        WaitForBandwidth(estimate, context);
        return false;
    }
    tracker_.ReportRequestUsed();
    expected_start_ = 0;
    return true;
}

bool NetworkJob::MindsTrouble() const {
    return !for_login_ && std::ranges::none_of(contexts_.all, &NetworkContext::IsTarvel);
}

// A host in trouble is left alone also by jobs that override the bandwidth rules.
bool NetworkJob::DoHostOK(const NetworkBandwidthManager& manager) {
    const int64_t own_wait = connection_error_wake_time_ - GetSecondsOfUptime();
    const auto host_wait = MindsTrouble() ? manager.GetHostWait(contexts_.all) : NetworkBandwidthManager::HostWait();
    waits_for_host_ = host_wait.seconds > 0;
    if (HasPassed(connection_error_wake_time_)) {
        if (!waits_for_host_) return true;
        retry_reason_ = host_wait.reason;
    }
    const int64_t wait = std::max(own_wait, host_wait.seconds);
    if (!done_.IsSet()) {
        status_text_ =
            fmt::format("{} - retrying in {}", retry_reason_, TimeDeltaToPrettyTimeDelta(static_cast<double>(wait)));
    }
    SleepThrough(wait);
    return false;
}

void NetworkJob::WaitForBandwidth(int64_t estimate, const NetworkContext& context) {
    const int64_t now = GetSecondsOfUptime();
    bool overriding = delayed_override_time_ && *delayed_override_time_ - now < estimate;
    int64_t wait = overriding ? *delayed_override_time_ - now : estimate;
    if (!done_.IsSet()) {
        status_text_ =
            fmt::format("{} {}… ({})", overriding ? "overriding bandwidth" : "bandwidth free",
                        TimestampToPrettyTimeDelta(GetNow() + wait, "imminently", 2), context.ToHumanString());
    }
    SleepThrough(wait);
}

void NetworkJob::SleepThrough(int64_t seconds) {
    const int64_t now = GetSecondsOfUptime();
    expected_start_ = now + seconds;
    if (seconds > 10) wake_time_ = now + (seconds > 1200 ? 30 : seconds > 120 ? 10 : 1);
}

bool NetworkJob::NeedsLogin() const {
    return !IsForLogin() && GetEngine()->login_manager().NeedsLogin(contexts_.login);
}

void NetworkJob::CheckCanLogin() const {
    if (IsForLogin()) throw ValidationException("Login jobs should not be asked if they can login!");
    GetEngine()->login_manager().CheckCanLogin(contexts_.login);
}

std::shared_ptr<LoginProcess> NetworkJob::GenerateLoginProcess() const {
    if (IsForLogin()) throw TarvelException("Login jobs should not be asked to generate login processes!");
    return GetEngine()->login_manager().GenerateLoginProcess(contexts_.login);
}

bool NetworkJob::TokensOK() {
    if (!IsWaitingForToken()) return true;
    if (NoEngineYet()) return false;
    auto engine = GetEngine();
    Lock lock(lock_);
    if (gallery_token_consumed_ || done_.IsSet()) return true;
    auto [consumed, next_time] = engine->bandwidth_manager().TryToConsumeAGalleryToken(
        second_level_domain_, *gallery_token_name_, engine->client().options);
    gallery_token_consumed_ = consumed;
    if (consumed) {
        status_text_ = "slot consumed, starting soon";
    } else {
        status_text_ = fmt::format("waiting for a {} slot: next {}", *gallery_token_name_,
                                   TimestampToPrettyTimeDelta(next_time, "now", 1));
        wake_time_ = GetSecondsOfUptime() + 1;
    }
    return consumed;
}

// ---- the request

void NetworkJob::BeginToRun() {
    Lock lock(lock_);
    running_ = true;
}

void NetworkJob::Start() {
    auto fail = [this](bool log) {
        ErrorDescription error = DescribeError();
        if (log && !done_.IsSet()) PrintException();
        SetStatus(fmt::format("Error: {}", error.text));
        SetError(std::current_exception(), error.trace);
    };
    try {
        SetStatus("job started");
        Send(*GetEngine());
    } catch (const ConnectionException&) {
        fail(false);
    } catch (const SizeException&) {
        fail(false);
    } catch (...) {
        fail(true);
    }
    Lock lock(lock_);
    running_ = false;
}

void NetworkJob::Send(NetworkEngine& engine) {
    int attempt_number = 0, max_requests = 0, max_connection_attempts = 0;
    bool minds_trouble = false, waits_again = false;
    {
        Lock lock(lock_);
        attempt_number = ++num_attempts_;
        max_requests = max_requests_;
        max_connection_attempts = max_connection_attempts_;
        minds_trouble = MindsTrouble();
        waits_again = !leaves_silent_sites_to_owner_;
    }
    // A server may damage what it compresses, so each further attempt asks for a plain answer.
    const bool may_be_compressed = attempt_number == 1 && !arguments_.temp_path;
    Attempt attempt(*this, engine, may_be_compressed);
    const TransferResult result = attempt.Run();
    const bool is_last = attempt_number >= max_requests;
    const int64_t pause = 10 * attempt_number;
    auto report = [&](HostTrouble trouble) {
        if (minds_trouble) engine.bandwidth_manager().ReportTrouble(contexts_.all, trouble);
    };

    switch (result.outcome) {
        case TransferResult::COMPLETE: {
            if (minds_trouble) attempt.ReportHost();
            if (attempt.IsSiteBusy() && !is_last) return TryAgain(engine, "the site is busy", pause);
            attempt.Finish();
            Lock lock(lock_);
            return done_.Set();
        }
        case TransferResult::STOPPED:
            // Unless the job is done already, this worker is being shut down. The owner must not take that for a
            // success.
            throw ShutdownException("Application shutting down!");
        case TransferResult::INCOMPLETE:
            if (!is_last) return TryAgain(engine, "server suddenly stopped delivering data", pause);
            report(HostTrouble::ERROR);
            throw NetworkException(
                fmt::format("Ran out of reattempts on this error: {}", attempt.DescribeIncompleteResponse()));
        case TransferResult::BROKEN:
            if (!is_last) return TryAgain(engine, "connection broke mid-request", pause);
            report(HostTrouble::ERROR);
            throw ConnectionException("Unable to complete request--it broke mid-way!");
        case TransferResult::READ_TIMED_OUT:
            report(HostTrouble::ERROR);  // each time, as the next request to that host may cost as many minutes
            if (!is_last && (waits_again || attempt.ReachedServer())) return TryAgain(engine, "read timed out", pause);
            throw ConnectionException("Connection successful, but reading response timed out!");
        case TransferResult::CONNECTION_FAILED:
            // When only a redirect's target failed, a POST has been sent, and must not be sent again.
            if (attempt_number < max_connection_attempts && !(is_last && attempt.ReachedServer())) {
                return TryAgain(engine, "connection failed", pause);
            }
            if (!attempt.ReachedServer()) report(HostTrouble::UNREACHABLE);
            Print(fmt::format("Could not connect for a request to {}: {}", domain_, result.detail));
            throw ConnectionException("Could not connect!");
    }
}

// The job waits at the gates, where it holds no place.
void NetworkJob::TryAgain(NetworkEngine& engine, std::string_view reason, int64_t seconds) {
    Lock lock(lock_);
    retry_reason_ = reason;
    connection_error_wake_time_ = GetSecondsOfUptime() + seconds;
    DoHostOK(engine.bandwidth_manager());  // shows how long that takes
}

void NetworkJob::ReportDataUsed(NetworkEngine& engine, int64_t num_bytes) {
    tracker_.ReportDataUsed(num_bytes);
    engine.bandwidth_manager().ReportDataUsed(contexts_.all, num_bytes);
    Lock lock(lock_);
    total_data_used_ += num_bytes;
}

}  // namespace tarvel::client
