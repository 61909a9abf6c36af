#pragma once

#include <exception>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "client/downloader/domains/CustomHeaders.h"
#include "client/downloader/domains/NetworkContext.h"
#include "client/downloader/network/FormPart.h"
#include "foundation/base/Mutex.h"
#include "foundation/network/bandwidth/BandwidthTracker.h"

namespace tarvel::client {

class DomainValidationPopupProcess;
class JobKey;
class LoginProcess;
class NetworkBandwidthManager;
class NetworkEngine;
struct FileImportOptions;
struct HttpClientRequest;
struct HttpClientResponse;
struct NetworkSession;

// How the client names itself to the servers of its services. Web sites get the User-Agent of the domain manager.
std::string GetServiceUserAgent();

// The optional parts of a request.
struct NetworkJobArguments {
    std::optional<std::string> body = {};  // bytes; sent as a URL-encoded form unless a Content-Type header is added
    std::filesystem::path body_path = {};  // a file that is sent instead of `body`, if not empty
    std::optional<std::string> referral_url = {};
    // A file that exists: a successful answer is written there instead of into memory.
    std::optional<std::filesystem::path> temp_path = {};
};

struct NetworkJobStatus {
    std::string text;
    int64_t speed = 0;  // bytes in the last second
    int64_t bytes_read = 0;
    std::optional<int64_t> bytes_to_read;
};

// One HTTP request, with its redirects and retries. The owner makes it with std::make_shared, adjusts it, gives it to
// NetworkEngine::AddJob and waits in WaitUntilDone. It is used once.
//
// Thread-safe: the engine's thread asks it the questions of the gates, a worker runs Start, and the GUI thread polls
// its status and may override or cancel it. Its lock is never held while it waits.
class NetworkJob {
public:
    static constexpr int64_t MAX_IN_MEMORY_SIZE = 104857600;

    // `method` is "GET" or "POST". Throws URLClassException for a URL without scheme or host.
    NetworkJob(std::string method, std::string url, NetworkJobArguments arguments = {});
    virtual ~NetworkJob();

    // ---- for the owner, before AddJob

    void AddAdditionalHeader(std::string name, std::string value);  // not sent on to another site after a redirect
    void SetFiles(std::vector<FormPart> parts);                     // the body is this multipart form instead
    void SetFileImportOptions(std::shared_ptr<const FileImportOptions> options);  // they may refuse a size
    void SetForLogin(bool for_login);              // skips the bandwidth and login gates, and hides the URL's query
    void SetGalleryToken(std::string token_name);  // "download page", "subscription" or "watcher"
    void OnlyTryConnectionOnce();
    void SetRepeatable();  // a POST is sent again like a GET: the server may get it twice without harm
    // A busy site ends the job, as its owner has other requests to make meanwhile. Else the job asks again by itself.
    void LeaveBusySitesToOwner();
    // A site that does not answer in time ends the job. Else the job waits for it several times.
    void LeaveSilentSitesToOwner();

    // ---- at any time

    void OverrideBandwidth(std::optional<int64_t> delay = std::nullopt);  // now, or after so many seconds
    void OverrideToken();
    void OverrideConnectionErrorWait();  // also for the other jobs that wait for its host
    void Cancel(std::string status_text = "cancelled!");

    // Throws ShutdownException, the job's error, or CancelledException. Cancelling the popup cancels the job, and
    // cancelling the job cancels the popup. The temp path is not created anew afterwards.
    void WaitUntilDone(JobKey* popup = nullptr);
    // Waits for a moment. Returns whether the job is done.
    bool WaitForAMoment();

    // ---- the answer

    Bytes GetContentBytes() const;
    std::string GetContentText();  // valid UTF-8
    std::optional<std::string> GetContentType() const;
    // Where relative links begin: at the page's <base>, else at the URL, to which a redirect may have added a "/".
    std::string GetFolderURL();
    bool HasAnswer() const;  // the host has answered something, be it an error

    // ---- its state

    const std::string& GetMethod() const { return method_; }
    const std::string& GetURL() const { return url_; }
    std::string GetDisplayURL() const;  // without passwords; use this in every list, message and log line
    const std::string& GetDomain() const { return domain_; }
    const std::string& GetSecondLevelDomain() const { return second_level_domain_; }
    int64_t GetCreationTime() const { return creation_time_; }
    const NetworkContexts& GetNetworkContexts() const { return contexts_.all; }
    const NetworkContext& GetLoginNetworkContext() const { return contexts_.login; }
    std::shared_ptr<NetworkSession> GetSession() const;
    NetworkJobStatus GetStatus() const;
    int64_t GetTotalDataUsed() const;
    bool HasError() const;
    std::exception_ptr GetErrorException() const;
    std::optional<std::string> GetErrorText() const;
    bool IsCancelled() const;  // also once the model shuts down
    bool IsDone() const;       // also once the model or the asking thread shuts down
    bool NoEngineYet() const;
    bool IsRunning() const;           // a request is under way
    int64_t GetExpectedWait() const;  // seconds until there may be bandwidth, or it tries again
    std::string GetReasonForWait() const;
    bool CurrentlyWaitingOnConnectionError() const;  // or for a host that is in trouble
    bool ObeysBandwidth() const;
    bool IsWaitingForToken() const;  // unlike TokensOK, this never takes one

    // Like Cancel, these leave a job that is done as it is.
    void SetError(std::exception_ptr error, std::string text);  // ends the job
    void SetStatus(std::string text);

    // ---- for the engine

    void SetEngine(std::weak_ptr<NetworkEngine> engine);
    bool IsAsleep() const;
    void Sleep(int64_t seconds);
    void Wake();
    bool IsValid() const;
    bool CanValidateInPopup() const;
    std::shared_ptr<DomainValidationPopupProcess> GenerateValidationPopupProcess() const;
    bool HostOK();       // its host is in no trouble, and it need not wait before it tries again
    bool BandwidthOK();  // the same, and the rules allow it. Counts the request when it says yes
    bool NeedsLogin() const;
    void CheckCanLogin() const;
    std::shared_ptr<LoginProcess> GenerateLoginProcess() const;
    virtual bool WillingToWaitOnInvalidLogin() const { return true; }
    virtual bool IsTarvelJob() const { return false; }
    bool TokensOK();    // takes the gallery token when it says yes
    void BeginToRun();  // before Start, which a worker calls
    // Sends the request and reads the answer; never throws. When the job is not done then, it waits to try again, and
    // must pass the gates once more.
    void Start();

protected:
    struct Contexts {
        NetworkContexts all;
        NetworkContext session;
        NetworkContext login;

        // The global context, those of the URL's domain and its parents, and then `extra`.
        static Contexts ForWeb(const std::string& url, std::optional<NetworkContext> extra = std::nullopt);
    };

    NetworkJob(Contexts contexts, std::string method, std::string url, NetworkJobArguments arguments);

    // What a subclass adds to each attempt. The worker calls these without the lock.
    virtual void PrepareRequest(NetworkEngine&, HttpClientRequest&) {}
    virtual void CheckResponse(const HttpClientResponse&) {}
    virtual void ReportDataUsed(NetworkEngine& engine, int64_t num_bytes);

private:
    static constexpr int MAX_ATTEMPTS = 5;
    class Attempt;

    std::shared_ptr<NetworkEngine> GetEngine() const EXCLUDES(lock_);  // throws ShutdownException when it is gone
    bool IsForLogin() const EXCLUDES(lock_);
    bool DoObeysBandwidth() const REQUIRES(lock_);
    void WaitForBandwidth(int64_t estimate, const NetworkContext& context) REQUIRES(lock_);
    void SleepThrough(int64_t seconds) REQUIRES(lock_);
    bool MindsTrouble() const REQUIRES(lock_);  // of hosts. Services have rules of their own
    bool DoHostOK(const NetworkBandwidthManager& manager) REQUIRES(lock_);
    void Send(NetworkEngine& engine);
    void TryAgain(NetworkEngine& engine, std::string_view reason, int64_t seconds);

    const std::string method_;
    const std::string url_;
    const std::string domain_;
    const std::string second_level_domain_;
    const NetworkJobArguments arguments_;
    const Contexts contexts_;
    const int64_t creation_time_;
    BandwidthTracker tracker_;
    Event done_;

    mutable Mutex lock_;
    std::optional<std::weak_ptr<NetworkEngine>> engine_ GUARDED_BY(lock_);
    HeaderMap additional_headers_ GUARDED_BY(lock_);
    std::vector<FormPart> files_ GUARDED_BY(lock_);
    std::shared_ptr<const FileImportOptions> file_import_options_ GUARDED_BY(lock_);
    bool for_login_ GUARDED_BY(lock_) = false;
    int max_connection_attempts_ GUARDED_BY(lock_) = MAX_ATTEMPTS;
    int max_requests_ GUARDED_BY(lock_);  // that reach the server
    std::optional<std::string> gallery_token_name_ GUARDED_BY(lock_);
    bool gallery_token_consumed_ GUARDED_BY(lock_) = false;
    bool bandwidth_override_ GUARDED_BY(lock_) = false;
    std::optional<int64_t> delayed_override_time_ GUARDED_BY(lock_);
    int64_t wake_time_ GUARDED_BY(lock_) = 0;
    bool leaves_busy_sites_to_owner_ GUARDED_BY(lock_) = false;
    bool leaves_silent_sites_to_owner_ GUARDED_BY(lock_) = false;
    bool running_ GUARDED_BY(lock_) = false;
    int num_attempts_ GUARDED_BY(lock_) = 0;
    int64_t expected_start_ GUARDED_BY(lock_) = 0;
    std::string retry_reason_ GUARDED_BY(lock_);
    int64_t connection_error_wake_time_ GUARDED_BY(lock_) = 0;
    bool waits_for_host_ GUARDED_BY(lock_) = false;

    bool cancelled_ GUARDED_BY(lock_) = false;
    std::exception_ptr error_ GUARDED_BY(lock_);
    std::optional<std::string> error_text_ GUARDED_BY(lock_);
    std::string status_text_ GUARDED_BY(lock_) = "initialising…";
    int64_t bytes_read_ GUARDED_BY(lock_) = 0;
    std::optional<int64_t> bytes_to_read_ GUARDED_BY(lock_) = 1;
    int64_t total_data_used_ GUARDED_BY(lock_) = 0;
    bool has_answer_ GUARDED_BY(lock_) = false;
    bool is_folder_ GUARDED_BY(lock_) = false;
    std::optional<std::string> content_type_ GUARDED_BY(lock_);
    std::optional<std::string> encoding_ GUARDED_BY(lock_);  // as far as the answer's headers name one
    std::shared_ptr<const std::string> content_ GUARDED_BY(lock_) = std::make_shared<std::string>();
};
using NetworkJobPtr = std::shared_ptr<NetworkJob>;

// A job that also counts towards one downloader page.
class NetworkJobDownloader : public NetworkJob {
public:
    NetworkJobDownloader(Bytes downloader_page_key, std::string method, const std::string& url,
                         NetworkJobArguments arguments = {});
};

// A job that also counts towards one subscription query, named "subscription: query".
class NetworkJobSubscription : public NetworkJob {
public:
    NetworkJobSubscription(std::string subscription_key, std::string method, const std::string& url,
                           NetworkJobArguments arguments = {});
    bool WillingToWaitOnInvalidLogin() const override { return false; }
};

// A job that also counts towards one watcher page.
class NetworkJobWatcherPage : public NetworkJob {
public:
    NetworkJobWatcherPage(Bytes watcher_key, std::string method, const std::string& url,
                          NetworkJobArguments arguments = {});
};

// A job for an IPFS daemon that also counts towards its service. It says that it comes from the client, as daemons
// refuse what looks like a browser.
class NetworkJobIPFS : public NetworkJob {
public:
    NetworkJobIPFS(ServiceKey service_key, std::string method, const std::string& url,
                   NetworkJobArguments arguments = {});
};

}  // namespace tarvel::client
