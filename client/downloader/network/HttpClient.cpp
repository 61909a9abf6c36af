#include "client/downloader/network/HttpClient.h"

#include <algorithm>
#include <charconv>
#include <fcntl.h>
#include <filesystem>
#include <fstream>

#include <curl/curl.h>
#include <fmt/format.h>
#include <openssl/ssl.h>

#include "client/downloader/network/ContentUnpacker.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t CHUNK_SIZE = 65536;
constexpr size_t MAX_HEADERS_SIZE = 300 * 1024;
constexpr size_t MAX_IDLE_CONNECTIONS = 30;

template <auto Free>
struct Deleter {
    void operator()(auto* pointer) const { Free(pointer); }
};

// Custom headers come from shared packages, and curl sends the lines as they are.
std::string MakeHeaderLine(const std::string& name, const std::string& value) {
    auto is_bad_in_name = [](unsigned char c) { return c <= ' ' || c >= 0x7f || c == ':' || c == ';'; };
    if (name.empty() || std::ranges::any_of(name, is_bad_in_name) ||
        value.find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos) {
        throw NetworkException(
            fmt::format("The header \"{}\" has characters that cannot be sent!", RemoveNewlines(name)));
    }
    return value.empty() ? fmt::format("{};", name) : fmt::format("{}: {}", name, value);
}

// Any other name that ContentUnpacker does not know, such as "utf-8", is a server's mistake: the body is plain.
bool OnlyCurlUnpacks(std::string_view encoding) {
    const std::string name = ToLower(encoding);
    return name == "br" || name == "zstd" || name.find(',') != std::string::npos;
}

// One request on one easy handle. curl unpacks more kinds of compressed answers than ContentUnpacker, but takes those
// that break off for whole ones.
class Transfer {
public:
    Transfer(const HttpClientRequest& request, HttpClientListener& listener, bool curl_unpacks)
        : request_(request), listener_(listener), curl_unpacks_(curl_unpacks) {
        if (!easy_) throw std::bad_alloc();
        SetUpConnection();
        SetUpHeaders();
        if (request_.post) SetUpBody();
        SetUpCallbacks();
    }

    TransferResult Run(CURLM* multi) {
        Check(curl_multi_add_handle(multi, easy_.get()));
        ScopeExit remove([&] { curl_multi_remove_handle(multi, easy_.get()); });

        int64_t progress = -1;
        double last_progress_time = GetNowPrecise();
        while (true) {
            int running = 0;
            Check(curl_multi_perform(multi, &running));
            if (error_) std::rethrow_exception(error_);
            if (needs_curl_to_unpack_) return {TransferResult::STOPPED};
            if (is_damaged_) return {TransferResult::BROKEN};
            if (!stopped_) Flush();
            if (!running && !stopped_) return GetResult(multi);
            if (stopped_ || listener_.ShouldStop()) return {TransferResult::STOPPED};

            int64_t now = GetCounter(CURLINFO_SIZE_UPLOAD_T) + GetCounter(CURLINFO_SIZE_DOWNLOAD_T) + headers_size_;
            if (!connected_ || std::exchange(progress, now) != now) {
                last_progress_time = GetNowPrecise();
            } else if (GetNowPrecise() - last_progress_time > request_.read_timeout) {
                return {TransferResult::READ_TIMED_OUT};
            }
            Check(curl_multi_poll(multi, nullptr, 0, 100, nullptr));
        }
    }

    bool IsAnswered() const { return has_headers_; }
    bool NeedsCurlToUnpack() const { return needs_curl_to_unpack_; }

private:
    template <class Value>
    void Set(CURLoption option, Value value) {
        if (CURLcode code = curl_easy_setopt(easy_.get(), option, value))
            throw NetworkException(curl_easy_strerror(code));
    }

    static void Check(CURLMcode code) {
        if (code != CURLM_OK) throw NetworkException(curl_multi_strerror(code));
    }

    int64_t GetCounter(CURLINFO counter) const {
        curl_off_t value = 0;
        curl_easy_getinfo(easy_.get(), counter, &value);
        return value;
    }

    void SetUpConnection() {
        Set(CURLOPT_URL, request_.url.text.c_str());
        Set(CURLOPT_PROTOCOLS_STR, "http,https");
        Set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
        Set(CURLOPT_NOSIGNAL, 1L);
        Set(CURLOPT_QUICK_EXIT, 1L);  // a cancel does not wait for a name lookup
        Set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request_.connect_timeout * 1000));
        Set(CURLOPT_BUFFERSIZE, 256L * 1024);
        Set(CURLOPT_PROXY, request_.proxy.c_str());  // both override the environment's variables
        Set(CURLOPT_NOPROXY, "");
        Set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
        if (!request_.verify_certificate) {
            Set(CURLOPT_SSL_VERIFYPEER, 0L);
            Set(CURLOPT_SSL_VERIFYHOST, 0L);
        }
    }

    void SetUpHeaders() {
        Set(CURLOPT_ACCEPT_ENCODING, request_.may_be_compressed ? "gzip, deflate" : "identity");
        Set(CURLOPT_HTTP_CONTENT_DECODING, long{curl_unpacks_});
        auto add = [this](const std::string& line) {
            headers_.reset(curl_slist_append(headers_.release(), line.c_str()));
        };
        add("Expect:");
        for (const auto& [name, value] : request_.headers) add(MakeHeaderLine(name, value));
        Set(CURLOPT_HTTPHEADER, headers_.get());
    }

    void SetUpBody() {
        Set(CURLOPT_FRESH_CONNECT, 1L);
        if (!request_.body_path.empty()) return SetUpFileAsBody();
        if (request_.form.empty()) {
            Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body.size()));
            Set(CURLOPT_POSTFIELDS, request_.body.empty() ? "" : request_.body.data());
            return;
        }
        form_.reset(curl_mime_init(easy_.get()));
        for (const FormPart& field : request_.form) {
            curl_mimepart* part = curl_mime_addpart(form_.get());
            curl_mime_name(part, field.name.c_str());
            if (!field.path) {
                curl_mime_data(part, field.value.data(), field.value.size());
            } else if (curl_mime_filedata(part, field.path->c_str()) != CURLE_OK) {
                throw FileMissingException(fmt::format("Could not read {} to upload it!", field.path->string()));
            }
            if (field.filename) curl_mime_filename(part, field.filename->c_str());
            if (field.content_type) curl_mime_type(part, field.content_type->c_str());
            std::unique_ptr<curl_slist, Deleter<curl_slist_free_all>> lines;
            for (const auto& [name, value] : field.headers) {
                const std::string line = MakeHeaderLine(name, value);
                lines.reset(curl_slist_append(lines.release(), line.c_str()));
            }
            if (lines) curl_mime_headers(part, lines.release(), 1);  // the part takes them over
        }
        Set(CURLOPT_MIMEPOST, form_.get());
    }

    void SetUpFileAsBody() {
        file_.open(request_.body_path, std::ios::binary);
        std::error_code error;
        const auto size = static_cast<curl_off_t>(std::filesystem::file_size(request_.body_path, error));
        if (!file_ || error) {
            throw FileMissingException(fmt::format("Could not read {} to upload it!", request_.body_path.string()));
        }
        Set(CURLOPT_POST, 1L);
        Set(CURLOPT_POSTFIELDSIZE_LARGE, size);
        Set(CURLOPT_READDATA, &file_);
        Set(
            CURLOPT_READFUNCTION, +[](char* buffer, size_t, size_t size, void* file) -> size_t {
                auto& stream = *static_cast<std::ifstream*>(file);
                stream.read(buffer, static_cast<std::streamsize>(size));
                return stream.bad() ? CURL_READFUNC_ABORT : static_cast<size_t>(stream.gcount());
            });
    }

    void SetUpCallbacks() {
        Set(CURLOPT_ERRORBUFFER, error_text_);
        Set(
            CURLOPT_SOCKOPTFUNCTION, +[](void*, curl_socket_t socket, curlsocktype) -> int {
                fcntl(socket, F_SETFD, FD_CLOEXEC);
                return CURL_SOCKOPT_OK;
            });
        Set(CURLOPT_PREREQDATA, this);
        Set(
            CURLOPT_PREREQFUNCTION, +[](void* self, char*, char*, int, int) -> int {
                return Guard(self, &Transfer::OnConnected) ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT;
            });
        Set(CURLOPT_HEADERDATA, this);
        Set(
            CURLOPT_HEADERFUNCTION, +[](char* data, size_t, size_t size, void* self) -> size_t {
                return Guard(self, &Transfer::OnHeaderLine, std::string_view(data, size)) ? size : CURL_WRITEFUNC_ERROR;
            });
        Set(CURLOPT_WRITEDATA, this);
        Set(
            CURLOPT_WRITEFUNCTION, +[](char* data, size_t, size_t size, void* self) -> size_t {
                return Guard(self, &Transfer::OnBody, std::string_view(data, size)) ? size : CURL_WRITEFUNC_ERROR;
            });
    }

    // Keeps exceptions out of the library. Returns whether the transfer should go on.
    template <class... Arguments>
    static bool Guard(void* pointer, void (Transfer::*callback)(Arguments...), Arguments... arguments) {
        auto* self = static_cast<Transfer*>(pointer);
        try {
            (self->*callback)(arguments...);
        } catch (...) {
            self->error_ = std::current_exception();
        }
        return !self->error_ && !self->stopped_;
    }

    // Runs between the TLS handshake and the request, also when the connection is a reused one.
    void OnConnected() {
        if (request_.check_certificate && request_.url.origin.secure) {
            curl_tlssessioninfo* tls = nullptr;
            curl_easy_getinfo(easy_.get(), CURLINFO_TLS_SSL_PTR, &tls);
            bool is_open_ssl = tls && tls->backend == CURLSSLBACKEND_OPENSSL && tls->internals;
            X509* certificate = is_open_ssl ? SSL_get0_peer_certificate(static_cast<SSL*>(tls->internals)) : nullptr;
            unsigned char digest[EVP_MAX_MD_SIZE];
            unsigned size = 0;
            if (!certificate || !X509_digest(certificate, EVP_sha256(), digest, &size)) {
                throw ConnectionException("Could not read the server's certificate!");
            }
            request_.check_certificate(Bytes(digest, size));
        }
        connected_ = true;
    }

    void OnHeaderLine(std::string_view line) {
        headers_size_ += line.size();
        if (headers_size_ > MAX_HEADERS_SIZE) throw NetworkException("The server's response headers were too long!");
        if (has_headers_) return;  // a trailer

        std::string text(Trim(ReplaceInvalidUTF8(line)));
        if (line == "\r\n" || line == "\n") {
            if (response_.status < 200) return;  // the real answer follows
            has_headers_ = true;
            const auto encoding = response_.GetHeader("content-encoding");
            is_packed_ = encoding.has_value();
            if (encoding && !curl_unpacks_) {
                needs_curl_to_unpack_ = stopped_ = OnlyCurlUnpacks(*encoding);
                if (stopped_) return;
                if (ContentUnpacker::Knows(*encoding)) unpacker_.emplace();
            }
            listener_.OnHeaders(response_);
        } else if (line.starts_with("HTTP/")) {
            response_ = {};
            const char* end = text.data() + text.size();
            const char* code = text.data() + std::min(text.find(' '), text.size() - 1) + 1;
            response_.reason = Trim({std::from_chars(code, end, response_.status).ptr, end});
        } else if (size_t colon = text.find(':'); colon != std::string::npos) {
            response_.headers.emplace_back(ToLower(text.substr(0, colon)),
                                           Trim(std::string_view(text).substr(colon + 1)));
        }
    }

    void OnBody(std::string_view data) {
        if (!unpacker_) return Collect(data);
        is_damaged_ = !unpacker_->Unpack(data, [this](std::string_view piece) {
            if (!stopped_) Collect(piece);
        });
        stopped_ |= is_damaged_;
    }

    void Collect(std::string_view data) {
        pending_ += data;
        if (pending_.size() < CHUNK_SIZE) return;
        Flush();
        stopped_ = listener_.ShouldStop();
    }

    void Flush() {
        if (!has_headers_) return;
        int64_t wire_size = is_packed_ ? GetCounter(CURLINFO_SIZE_DOWNLOAD_T) - reported_ : std::ssize(pending_);
        if (pending_.empty() && wire_size == 0) return;
        reported_ += wire_size;
        listener_.OnData(pending_, wire_size);
        pending_.clear();
    }

    TransferResult GetResult(CURLM* multi) const {
        int queued = 0;
        CURLMsg* message = curl_multi_info_read(multi, &queued);
        CURLcode code = message ? message->data.result : CURLE_RECV_ERROR;
        const bool is_whole = has_headers_ && (!unpacker_ || unpacker_->IsComplete());
        if (code == CURLE_OK) return {is_whole ? TransferResult::COMPLETE : TransferResult::BROKEN};

        std::string detail = *error_text_ ? error_text_ : curl_easy_strerror(code);
        if (code == CURLE_PEER_FAILED_VERIFICATION) {
            throw ConnectionException(
                fmt::format("The server's certificate is not trusted, so nothing was sent to it: {}",
                            request_.proxy.empty() ? detail : curl_easy_strerror(code)));
        }
        if (!connected_) {
            // curl's own text may quote the proxy's address with its password.
            return {TransferResult::CONNECTION_FAILED, request_.proxy.empty() ? detail : curl_easy_strerror(code)};
        }
        switch (code) {
            case CURLE_PARTIAL_FILE:
                return {response_.GetHeader("transfer-encoding") ? TransferResult::BROKEN : TransferResult::INCOMPLETE};
            case CURLE_BAD_CONTENT_ENCODING:
            case CURLE_READ_ERROR:
            case CURLE_OUT_OF_MEMORY:
                throw NetworkException(detail);
            default:
                return {TransferResult::BROKEN, curl_easy_strerror(code)};
        }
    }

    const HttpClientRequest& request_;
    HttpClientListener& listener_;
    const bool curl_unpacks_;
    char error_text_[CURL_ERROR_SIZE] = {};
    std::unique_ptr<curl_slist, Deleter<curl_slist_free_all>> headers_;
    std::unique_ptr<curl_mime, Deleter<curl_mime_free>> form_;
    std::ifstream file_;  // the body
    std::unique_ptr<CURL, Deleter<curl_easy_cleanup>> easy_{curl_easy_init()};

    HttpClientResponse response_;
    std::string pending_;  // of the body, not yet given to the listener
    size_t headers_size_ = 0;
    int64_t reported_ = 0;  // wire bytes
    bool connected_ = false;
    bool has_headers_ = false;
    bool is_packed_ = false;
    bool needs_curl_to_unpack_ = false;
    bool is_damaged_ = false;
    std::optional<ContentUnpacker> unpacker_;
    bool stopped_ = false;
    std::exception_ptr error_;
};

}  // namespace

std::optional<std::string> HttpClientResponse::GetHeader(std::string_view lower_case_name) const {
    for (auto header = headers.rbegin(); header != headers.rend(); ++header) {
        if (header->first == lower_case_name) return header->second;
    }
    return std::nullopt;
}

// A multi handle, which holds the open connection to one server. One thread uses it at a time.
struct HttpClient::Connection {
    std::string key;
    std::unique_ptr<CURLM, Deleter<curl_multi_cleanup>> multi{curl_multi_init()};
    std::optional<double> last_use;
};

HttpClient::HttpClient() {
    static const CURLcode initialised = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (initialised != CURLE_OK) throw NetworkException(curl_easy_strerror(initialised));
}

HttpClient::~HttpClient() = default;

TransferResult HttpClient::Send(const HttpClientRequest& request, HttpClientListener& listener) {
    // A POST cannot be sent again when its answer turns out to be packed in another way than was asked for.
    bool curl_unpacks = request.post || request.headers.contains("Accept-Encoding");
    while (true) {
        auto connection = TakeConnection(fmt::format("{}:{}", request.url.origin.host, request.url.port));
        const bool is_reused = connection->last_use.has_value();
        TransferResult result;
        bool is_answered;
        {
            Transfer transfer(request, listener, curl_unpacks);
            result = transfer.Run(connection->multi.get());
            is_answered = transfer.IsAnswered();
            if (transfer.NeedsCurlToUnpack()) {
                curl_unpacks = true;
                continue;
            }
        }
        if (result.outcome == TransferResult::COMPLETE) KeepConnection(std::move(connection));
        // A server that sends more than it declared leaves the rest in the connection, where it spoils the next answer.
        const bool is_spoilt = result.outcome == TransferResult::BROKEN && is_reused && !is_answered;
        if (!is_spoilt || request.post) return result;
    }
}

std::unique_ptr<HttpClient::Connection> HttpClient::TakeConnection(const std::string& key) {
    {
        Lock lock(lock_);
        auto found = std::ranges::find(idle_, key, &Connection::key);
        if (found != idle_.end()) {
            auto connection = std::move(*found);
            idle_.erase(found);
            return connection;
        }
    }
    auto connection = std::make_unique<Connection>();
    if (!connection->multi) throw std::bad_alloc();
    connection->key = key;
    curl_multi_setopt(connection->multi.get(), CURLMOPT_MAXCONNECTS, 1L);
    return connection;
}

void HttpClient::KeepConnection(std::unique_ptr<Connection> connection) {
    connection->last_use = GetUptime();  // it counts the computer's sleep, after which servers have hung up
    Lock lock(lock_);
    idle_.push_back(std::move(connection));
    if (idle_.size() > MAX_IDLE_CONNECTIONS) idle_.erase(idle_.begin());
}

void HttpClient::CloseIdleConnections() {
    Lock lock(lock_);
    std::erase_if(idle_, [](const auto& connection) { return GetUptime() > *connection->last_use + 60; });
}

}  // namespace tarvel::client
