#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/downloader/domains/CustomHeaders.h"
#include "client/downloader/network/FormPart.h"
#include "client/downloader/network/SendableURL.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

struct HttpClientRequest {
    SendableURL url;
    bool post = false;
    HeaderMap headers = {};
    std::string_view body = {};
    std::filesystem::path body_path = {};  // when not empty, this file is sent instead of `body`
    std::vector<FormPart> form = {};       // when not empty, it is sent instead of `body`
    std::string proxy = {};                // empty: none
    double connect_timeout = 10;
    double read_timeout = 60;  // of silence, not in total
    // Otherwise the server is asked not to compress its answer, whose length it then mostly declares.
    bool may_be_compressed = true;

    bool verify_certificate = true;  // against the system's authorities
    // Gets the SHA-256 of the server's certificate before any byte of the request is sent, and throws to refuse it.
    std::function<void(const Bytes& fingerprint)> check_certificate = {};
};

struct HttpClientResponse {
    int status = 0;
    std::string reason;
    std::vector<std::pair<std::string, std::string>> headers;  // the names are in lower case

    std::optional<std::string> GetHeader(std::string_view lower_case_name) const;  // the last of that name
};

// Receives an answer as it comes. What these throw ends the transfer and leaves HttpClient::Send.
class HttpClientListener {
public:
    virtual ~HttpClientListener() = default;
    virtual void OnHeaders(const HttpClientResponse& response) = 0;
    // `data` is unpacked; `wire_size` is how many bytes of the body have arrived since the last call. Either can be 0.
    // It may wait; that time does not count as silence.
    virtual void OnData(std::string_view data, int64_t wire_size) = 0;
    virtual bool ShouldStop() = 0;  // asked at least ten times a second
};

struct TransferResult {
    enum Outcome {
        COMPLETE,
        STOPPED,            // by the listener
        CONNECTION_FAILED,  // nothing was sent
        INCOMPLETE,         // shorter than its declared length
        BROKEN,             // anywhere else, also in the middle of compressed data
        READ_TIMED_OUT,
    };
    Outcome outcome = COMPLETE;
    std::string detail = {};  // the technical reason
};

// Sends single HTTP requests with libcurl and keeps their connections for the next ones. It follows no redirects and
// keeps no cookies. A POST always gets a new connection, so that the library never sends it twice. Thread-safe.
class HttpClient {
public:
    HttpClient();
    ~HttpClient();

    // Waits until the transfer has ended. Throws NetworkException for what another attempt would not mend.
    TransferResult Send(const HttpClientRequest& request, HttpClientListener& listener);

    void CloseIdleConnections();  // those that nobody has used for a minute

private:
    struct Connection;

    std::unique_ptr<Connection> TakeConnection(const std::string& key);
    void KeepConnection(std::unique_ptr<Connection> connection);

    Mutex lock_;
    std::vector<std::unique_ptr<Connection>> idle_ GUARDED_BY(lock_);  // the oldest first
};

}  // namespace tarvel::client
