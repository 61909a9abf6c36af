#include "client/downloader/network/NetworkJob.h"

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJobAttempt.h"
#include "client/downloader/network/NetworkLoginManager.h"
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
                 std::move(method), url, std::move(arguments)) {}

NetworkJobSubscription::NetworkJobSubscription(std::string subscription_key, std::string method, const std::string& url,
                                               NetworkJobArguments arguments)
    : NetworkJob(Contexts::ForWeb(url, NetworkContext(NETWORK_CONTEXT_SUBSCRIPTION, std::move(subscription_key))),
                 std::move(method), url, std::move(arguments)) {}

NetworkJobWatcherPage::NetworkJobWatcherPage(Bytes watcher_key, std::string method, const std::string& url,
                                             NetworkJobArguments arguments)
    : NetworkJob(Contexts::ForWeb(url, NetworkContext(NETWORK_CONTEXT_WATCHER_PAGE, std::move(watcher_key))),
                 std::move(method), url, std::move(arguments)) {}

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
    connection_error_wake_time_ = 0;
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
    Lock lock(lock_);
    if (error_) std::rethrow_exception(error_);
    if (error_text_) throw TarvelException("Problem in network error handling.");
    if (cancelled_) {
        throw CancelledException(
            fmt::format("{} cancelled: {}", method_ == "POST" ? "Upload" : "Download", status_text_));
    }
}

void NetworkJob::WaitUntilDone(const std::function<bool()>& may_wait) {
    while (!IsDone()) {
        done_.Wait(SHUTDOWN_CHECK_PERIOD);
        if ((IsAsleep() || CurrentlyWaitingOnConnectionError()) && !may_wait()) {
            Cancel();
            throw ShutdownException("The download was waiting when its page was closed.");
        }
    }
    WaitUntilDone();
}

// ---- the answer

Bytes NetworkJob::GetContentBytes() const {
    Lock lock(lock_);
    return Bytes(*content_);
}

std::string NetworkJob::GetContentText() {
    std::shared_ptr<const std::string> content;
    std::string encoding;
    {
        Lock lock(lock_);
        content = content_;
        encoding = encoding_;
    }
    DecodedText decoded = NonFailingUnicodeDecode(*content, encoding);
    Lock lock(lock_);
    encoding_ = std::move(decoded.encoding);
    return std::move(decoded.text);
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

bool NetworkJob::CurrentlyWaitingOnConnectionError() const {
    Lock lock(lock_);
    return !done_.IsSet() && !HasPassed(connection_error_wake_time_);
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

bool NetworkJob::BandwidthOK() {
    auto engine = GetEngine();
    NetworkBandwidthManager& manager = engine->bandwidth_manager();
    Lock lock(lock_);
    if (!DoObeysBandwidth()) {
        manager.ReportRequestUsed(contexts_.all);
    } else if (!manager.TryToStartRequest(contexts_.all)) {
        auto [estimate, context] = manager.GetWaitingEstimateAndContext(contexts_.all);
        WaitForBandwidth(estimate, context);
        return false;
    }
    tracker_.ReportRequestUsed();
    return true;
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
    if (wait > 10) wake_time_ = now + (wait > 1200 ? 30 : wait > 120 ? 10 : 1);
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

// Few searches, and fewer subscriptions, run at once: those of all sites would wait, too. What checks again by itself
// need not wait for long.
int64_t NetworkJob::GetLongestWait() const {
    Lock lock(lock_);
    if (!gallery_token_name_) return 3600;
    return *gallery_token_name_ == "download page" ? 600 : WAIT_OF_CHECKS;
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

void NetworkJob::Start() {
    auto fail = [this](bool log) {
        ErrorDescription error = DescribeError();
        if (log && !done_.IsSet()) PrintException();
        SetStatus(fmt::format("Error: {}", error.text));
        SetError(std::current_exception(), error.trace);
    };
    try {
        SetStatus("job started");
        SendWithRetries(*GetEngine());
    } catch (const ConnectionException&) {
        fail(false);
    } catch (const SizeException&) {
        fail(false);
    } catch (...) {
        fail(true);
    }
}

void NetworkJob::SendWithRetries(NetworkEngine& engine) {
    int max_requests = 0, max_connection_attempts = 0;
    {
        Lock lock(lock_);
        max_requests = max_requests_;
        max_connection_attempts = max_connection_attempts_;
    }
    for (int attempt_number = 1; !IsDone(); ++attempt_number) {
        // A server may damage what it compresses, so each further attempt asks for a plain answer.
        const bool may_be_compressed = attempt_number == 1 && !arguments_.temp_path;
        Attempt attempt(*this, engine, may_be_compressed);
        TransferResult result = attempt.Run();
        bool is_last = attempt_number >= max_requests;
        const int64_t pause = 10 * attempt_number;

        switch (result.outcome) {
            case TransferResult::COMPLETE: {
                if (const auto requested = attempt.GetRequestedWait(); requested && !is_last) {
                    WaitBeforeRetry("the site is busy", std::max(*requested, pause));
                    break;
                }
                attempt.Finish();
                Lock lock(lock_);
                return done_.Set();
            }
            case TransferResult::STOPPED:
                break;
            case TransferResult::INCOMPLETE:
                if (is_last) {
                    throw NetworkException(
                        fmt::format("Ran out of reattempts on this error: {}", attempt.DescribeIncompleteResponse()));
                }
                WaitBeforeRetry("server suddenly stopped delivering data", pause);
                break;
            case TransferResult::BROKEN:
                if (is_last) throw ConnectionException("Unable to complete request--it broke mid-way!");
                WaitBeforeRetry("connection broke mid-request", pause);
                break;
            case TransferResult::READ_TIMED_OUT:
                if (is_last) throw ConnectionException("Connection successful, but reading response timed out!");
                WaitBeforeRetry("read timed out", pause);
                break;
            case TransferResult::CONNECTION_FAILED:
                // When only a redirect's target failed, a POST has been sent, and must not be sent again.
                if (attempt_number >= max_connection_attempts || (is_last && attempt.ReachedServer())) {
                    Print(fmt::format("Could not connect for a request to {}: {}", domain_, result.detail));
                    throw ConnectionException("Could not connect!");
                }
                WaitBeforeRetry("connection failed", pause);
                break;
        }
    }
    // Unless the job is done already, this worker is being shut down. The owner must not take that for a success.
    throw ShutdownException("Application shutting down!");
}

void NetworkJob::WaitBeforeRetry(std::string_view reason, int64_t seconds) {
    const int64_t end = GetSecondsOfUptime() + seconds;
    auto show = [&] {
        const auto left = static_cast<double>(std::max<int64_t>(end - GetSecondsOfUptime(), 0));
        SetStatus(fmt::format("{} - retrying in {}", reason, TimeDeltaToPrettyTimeDelta(left)));
    };
    show();
    {
        Lock lock(lock_);
        connection_error_wake_time_ = end;
    }
    while (CurrentlyWaitingOnConnectionError() && !IsDone()) {
        show();
        done_.Wait(SHUTDOWN_CHECK_PERIOD);
    }
}

void NetworkJob::ReportDataUsed(NetworkEngine& engine, int64_t num_bytes) {
    tracker_.ReportDataUsed(num_bytes);
    engine.bandwidth_manager().ReportDataUsed(contexts_.all, num_bytes);
    Lock lock(lock_);
    total_data_used_ += num_bytes;
}

}  // namespace tarvel::client
