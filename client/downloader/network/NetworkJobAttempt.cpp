#include "client/downloader/network/NetworkJobAttempt.h"

#include <algorithm>
#include <fcntl.h>

#include <curl/curl.h>
#include <fmt/format.h>

#include "client/core/import_options/FileImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/HttpErrors.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/parsing/DecimalInteger.h"
#include "client/downloader/parsing/ResolveURL.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr int MAX_REDIRECTS = 30;
constexpr int64_t DEFAULT_RETRY_AFTER = 60;  // seconds
// A redirect's body is read only to keep the connection; a longer one is not worth that.
constexpr int64_t MAX_REDIRECT_BODY_SIZE = 65536;
// Of a large answer. Files that are worth compressing shrink to a tenth; only a decompression bomb shrinks to less than
// a hundredth, and it would fill the disk.
constexpr int64_t MAX_COMPRESSION_RATIO = 100;

bool IsRedirect(int status) {
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

// Whether a hop may get what the job's owner meant for the first URL.
bool MayShareSecrets(const SendableURL& first, const SendableURL& hop) {
    return IsSameSite(first.origin.host, hop.origin.host) && (hop.origin.secure || !first.origin.secure);
}

// Resolves a "Location" header. A user and password in the first URL also hold for the rest of its host.
std::string FollowRedirect(const std::string& url, std::string_view location) {
    std::string target = ResolveURL(url, location);
    const URLParts from = URLParts::Split(url);
    URLParts to = URLParts::Split(target);
    const bool stays = to.netloc == from.netloc && (to.scheme == from.scheme || to.scheme == "https");
    if (!stays || from.user_info.empty() || !to.user_info.empty()) return target;
    to.user_info = from.user_info;
    return to.Join();
}

std::optional<std::string> GetCharset(std::string_view content_type) {
    for (std::string_view parameter : SplitAt(content_type, ';')) {
        std::string text = ToLower(Trim(parameter));
        if (!text.starts_with("charset=")) continue;
        std::erase_if(text, [](char c) { return c == '"' || c == '\''; });
        return text.substr(8);
    }
    return std::nullopt;
}

// Reads a "Retry-After" header: seconds, or a date, which goes by the server's clock.
std::optional<int64_t> ReadRetryAfter(const HttpClientResponse& response) {
    const std::optional<std::string> text = response.GetHeader("retry-after");
    if (!text) return std::nullopt;
    if (const auto seconds = ReadDecimalInteger(*text)) return std::max<int64_t>(*seconds, 0);
    const time_t time = curl_getdate(text->c_str(), nullptr);
    if (time == -1) return std::nullopt;
    const time_t server_time = curl_getdate(response.GetHeader("date").value_or("").c_str(), nullptr);
    return std::max<int64_t>(time - (server_time == -1 ? GetNow() : server_time), 0);
}

std::string MakeReferer(std::string_view referral_url) {
    return PercentEncode(RemoveUserInfo(referral_url), "!#$%&'()*+,/:;=?@[]~");
}

[[noreturn]] void ThrowCannotWrite(const std::filesystem::path& path) {
    throw std::system_error(errno, std::generic_category(), fmt::format("Could not write to {}", path.string()));
}

}  // namespace

TransferResult NetworkJob::Attempt::Run() {
    {
        Lock lock(job_.lock_);
        job_.bytes_read_ = 0;
        file_import_options_ = job_.file_import_options_;
    }
    job_.SetStatus("sending request…");
    session_ = job_.GetSession();

    std::string url = job_.url_;
    const SendableURL first_url(url);
    bool post = job_.method_ == "POST";
    for (int hop = 0; hop <= MAX_REDIRECTS; ++hop) {
        HttpClientRequest request = MakeRequest(url, post, first_url);
        request_ = &request;
        redirect_.reset();
        wire_size_ = 0;
        TransferResult result = engine_.http_client().Send(request, *this);
        if (job_.IsDone()) return {TransferResult::STOPPED};

        if (!redirect_) {
            host_url_ = url;
            if (result.outcome == TransferResult::COMPLETE && wire_size_ < declared_size_.value_or(0) &&
                status_ != 204 && status_ != 304) {
                result.outcome = TransferResult::INCOMPLETE;
            }
            return result;
        }
        url = FollowRedirect(url, *redirect_);
        post = post && (status_ == 307 || status_ == 308);
    }
    throw NetworkException(fmt::format("Exceeded {} redirects.", MAX_REDIRECTS));
}

HttpClientRequest NetworkJob::Attempt::MakeRequest(const std::string& url, bool post, const SendableURL& first_url) {
    HttpClientRequest request{.url = SendableURL(url), .post = post};
    bool trusted = MayShareSecrets(first_url, request.url);
    if (post && !trusted) {
        throw NetworkException(
            fmt::format("The server wanted the upload sent on to {}, which is another site or less "
                        "secure. It was not sent there.",
                        request.url.origin.host));
    }

    const ClientOptions& options = engine_.client().options;
    request.connect_timeout = static_cast<double>(options.GetInteger("network_timeout"));
    request.read_timeout = 6 * request.connect_timeout;
    request.may_be_compressed = may_be_compressed_;
    request.verify_certificate = options.GetBoolean("verify_regular_https");
    request.proxy =
        (request.url.origin.secure ? options.GetNoneableString("https_proxy") : options.GetNoneableString("http_proxy"))
            .value_or("");

    request.headers = engine_.domain_manager().GetHeaders(GetContextsFor(url, trusted));
    job_.PrepareRequest(engine_, request);
    const std::string referral_url = job_.arguments_.referral_url.value_or("");
    // Everybody on the way could read the search, or the key, of an encrypted page.
    const bool would_leak = URLParts::Split(referral_url).scheme == "https" && !request.url.origin.secure;
    if (!referral_url.empty() && !would_leak) request.headers["referer"] = MakeReferer(referral_url);
    if (trusted) {
        Lock lock(job_.lock_);
        for (const auto& [name, value] : job_.additional_headers_) request.headers[name] = value;
        if (post) request.form = job_.files_;
    }
    if (post && job_.arguments_.body) request.body = *job_.arguments_.body;
    if (post) request.body_path = job_.arguments_.body_path;
    if (!post && job_.method_ == "POST") request.headers.erase("Content-Type");

    if (std::string cookies = session_->cookies.GetHeader(request.url.origin); !cookies.empty()) {
        std::string& header = request.headers["Cookie"];
        header = header.empty() ? cookies : fmt::format("{}; {}", header, cookies);
    }
    return request;
}

// The job's contexts, with the web domains of this URL in place of its own.
NetworkContexts NetworkJob::Attempt::GetContextsFor(const std::string& url, bool trusted) const {
    if (trusted && ConvertURLIntoDomain(url) == job_.domain_) return job_.contexts_.all;
    NetworkContexts contexts = Contexts::ForWeb(url).all;
    if (!trusted) {
        // Sites under one public suffix, such as "co.uk", have contexts in common.
        std::erase_if(contexts,
                      [&](auto& context) { return context.HasData() && Contains(job_.contexts_.all, context); });
        return contexts;
    }
    for (const NetworkContext& context : job_.contexts_.all) {
        if (context.HasData() && context.context_type != NETWORK_CONTEXT_DOMAIN) contexts.push_back(context);
    }
    return contexts;
}

void NetworkJob::Attempt::ReportUpload(const HttpClientRequest& request) {
    int64_t size = request.form.empty() ? std::ssize(request.body) : 0;
    auto add_file = [&](const std::filesystem::path& path) {
        std::error_code error;
        const uintmax_t file_size = std::filesystem::file_size(path, error);
        if (!error) size += static_cast<int64_t>(file_size);
    };
    if (!request.body_path.empty()) add_file(request.body_path);
    for (const FormPart& part : request.form) {
        if (part.path) {
            add_file(*part.path);
        } else {
            size += std::ssize(part.value);
        }
    }
    if (size > 0) job_.ReportDataUsed(engine_, size);
}

void NetworkJob::Attempt::OnHeaders(const HttpClientResponse& response) {
    reached_server_ = true;
    status_ = response.status;
    ReportUpload(*request_);
    for (const auto& [name, value] : response.headers) {
        if (name != "set-cookie") continue;
        session_->cookies.Receive(value, request_->url.origin);
        engine_.session_manager().SetDirty();
    }
    if (IsRedirect(status_)) redirect_ = response.GetHeader("location");
    if (!redirect_) BeginAnswer(response);
}

void NetworkJob::Attempt::BeginAnswer(const HttpClientResponse& response) {
    job_.CheckResponse(response);
    job_.SetStatus(IsSuccess() ? "downloading…" : fmt::format("{} - {}", status_, response.reason));

    std::optional<std::string> content_type = response.GetHeader("content-type");
    if (content_type && HasText(*content_type, "/")) {
        if (auto mimes = mime_enum_lookup(*content_type); mimes.size() == 1) mime_ = mimes.front();
    }
    declared_size_ = ReadDecimalInteger(response.GetHeader("content-length").value_or(""));
    if (declared_size_ < 0) declared_size_.reset();
    if (status_ == 429 || status_ == 503) retry_after_ = ReadRetryAfter(response);
    if (status_ == 429 && !retry_after_) retry_after_ = DEFAULT_RETRY_AFTER;
    {
        Lock lock(job_.lock_);
        job_.has_answer_ = true;
        job_.content_type_ = content_type;
        job_.encoding_ = GetCharset(content_type.value_or(""));
        job_.bytes_to_read_ = declared_size_;
    }

    // The size of an error page says nothing about the file, and must not hide the error.
    if (!IsSuccess()) file_import_options_.reset();
    bool to_file = IsSuccess() && job_.arguments_.temp_path;
    if (declared_size_) {
        if (!to_file && *declared_size_ > MAX_IN_MEMORY_SIZE) {
            throw NetworkException(
                fmt::format("The url was apparently {} but the max network size for this type of job is {}!",
                            ToHumanBytes(declared_size_), ToHumanBytes(MAX_IN_MEMORY_SIZE)));
        }
        // The length of a compressed answer is only a lower bound of the file's size.
        bool is_complete_size = !response.GetHeader("content-encoding");
        if (file_import_options_) file_import_options_->CheckNetworkDownload(mime_, *declared_size_, is_complete_size);
    }
    if (to_file) OpenTempFile();
}

// A disk may answer late, and the user interface asks the job for its state meanwhile: no lock is held here. The owner
// made the file, and may have deleted it since the job was cancelled. It must not come back, so it is not created.
void NetworkJob::Attempt::OpenTempFile() {
    const std::filesystem::path& path = *job_.arguments_.temp_path;
    file_ = FileDescriptor(open(path.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC));
    if (!file_) ThrowCannotWrite(path);
}

void NetworkJob::Attempt::OnData(std::string_view data, int64_t wire_size) {
    wire_size_ += wire_size;
    job_.ReportDataUsed(engine_, wire_size);
    if (redirect_) return;

    unpacked_size_ += std::ssize(data);
    {
        Lock lock(job_.lock_);
        job_.bytes_read_ = wire_size_;
    }
    if (declared_size_ && wire_size_ > *declared_size_) {
        throw NetworkException(fmt::format("Too much data: Was expecting {} but server continued responding!",
                                           ToHumanBytes(declared_size_)));
    }
    int64_t size = std::max(wire_size_, unpacked_size_);
    if (!file_ && size > MAX_IN_MEMORY_SIZE) {
        throw NetworkException(fmt::format("The url exceeded the max network size for this type of job, which is {}!",
                                           ToHumanBytes(MAX_IN_MEMORY_SIZE)));
    }
    if (unpacked_size_ > MAX_IN_MEMORY_SIZE && unpacked_size_ / MAX_COMPRESSION_RATIO > wire_size_) {
        throw NetworkException(fmt::format("The url sent {} that unpacked to more than {}!", ToHumanBytes(wire_size_),
                                           ToHumanBytes(MAX_IN_MEMORY_SIZE)));
    }
    if (file_import_options_) file_import_options_->CheckNetworkDownload(mime_, size, false);
    Store(data);
    WaitForBandwidth();
}

void NetworkJob::Attempt::Store(std::string_view data) {
    if (!file_) {
        buffer_ += data;
    } else if (!file_.WriteAll(data)) {
        ThrowCannotWrite(*job_.arguments_.temp_path);
    }
}

// Usage is counted in whole seconds, so the manager is asked again only when the second has changed.
void NetworkJob::Attempt::WaitForBandwidth() {
    while (!engine_.bandwidth_manager().CanContinueDownload(job_.contexts_.all)) {
        for (int64_t refused = GetNow(); GetNow() == refused; job_.done_.Wait(0.1)) {
            if (ShouldStop()) return;
        }
    }
}

bool NetworkJob::Attempt::ShouldStop() {
    if (TG::view_shutdown) throw ShutdownException("Application shutting down!");
    return job_.IsDone() || (redirect_ && wire_size_ > MAX_REDIRECT_BODY_SIZE);
}

void NetworkJob::Attempt::ReportHost() const {
    NetworkBandwidthManager& manager = engine_.bandwidth_manager();
    std::vector<NetworkContexts> hosts{job_.contexts_.all};
    // The next request to the first host would be redirected, too.
    if (ConvertURLIntoDomain(host_url_) != job_.domain_) hosts.push_back(Contexts::ForWeb(host_url_).all);
    for (const NetworkContexts& host : hosts) {
        if (retry_after_) {
            manager.ReportTrouble(host, HostTrouble::BUSY, retry_after_);
        } else if (status_ >= 500) {
            manager.ReportTrouble(host, HostTrouble::ERROR);
        } else {
            manager.ReportAnswer(host, start_);
        }
    }
}

// A login that waited would hold up those of all sites, and a repository is asked again by its own rules.
bool NetworkJob::Attempt::IsSiteBusy() const {
    if (!retry_after_ || job_.IsTarvelJob()) return false;
    Lock lock(job_.lock_);
    return !job_.for_login_ && !job_.leaves_busy_sites_to_owner_;
}

void NetworkJob::Attempt::Finish() {
    if (!file_.Close()) ThrowCannotWrite(*job_.arguments_.temp_path);
    const auto get_path = [](const std::string& url) { return PercentDecode(URLParts::Split(url).path); };
    {
        Lock lock(job_.lock_);
        job_.content_ = std::make_shared<const std::string>(std::move(buffer_));
        job_.is_folder_ = get_path(host_url_) == get_path(job_.url_) + '/';
    }
    if (IsSuccess()) return job_.SetStatus("done!");
    if (retry_after_) {
        const ServerBusyException busy(fmt::format("{}: The site wants to be asked again in {}.", status_,
                                                   TimeDeltaToPrettyTimeDelta(*retry_after_)));
        return job_.SetError(std::make_exception_ptr(busy), busy.what());
    }
    auto [exception, text] = ConvertStatusCodeAndDataIntoExceptionInfo(status_, job_.GetContentText(),
                                                                       job_.IsTarvelJob(), job_.IsForLogin());
    job_.SetError(exception, std::move(text));
}

std::string NetworkJob::Attempt::DescribeIncompleteResponse() const {
    return fmt::format("Incomplete response: Was expecting {} but actually got {} !", ToHumanBytes(declared_size_),
                       ToHumanBytes(wire_size_));
}

}  // namespace tarvel::client
