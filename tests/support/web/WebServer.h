#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "foundation/base/Mutex.h"

namespace tarvel::test {

using WebHeaders = std::vector<std::pair<std::string, std::string>>;

// A request as the server received it.
struct WebRequest {
    std::string method;
    std::string target;  // path and query, as sent
    std::string path;    // as sent
    std::string query;   // as sent, without the "?"
    WebHeaders headers;
    std::string body;
    int connection = 0;  // requests that shared a connection have the same number

    std::optional<std::string> GetHeader(std::string_view name) const;  // the first of that name, in any case
    std::optional<std::string> GetCookie(std::string_view name) const;
    std::optional<std::string> GetArgument(std::string_view name) const;  // decoded, from the query or a posted form
};

// What to answer, and how well. "Content-Length" is added unless the headers have one or the body is chunked.
struct WebAnswer {
    int status = 200;
    std::string content_type = "text/html";  // empty: no such header
    std::string body = {};
    WebHeaders headers = {};

    int64_t repeat = 1;                      // the body is sent this many times, for downloads larger than memory
    bool gzip = false;                       // compressed, with "Content-Encoding"; not together with `repeat`
    bool chunked = false;                    // without a declared length
    double delay = 0;                        // real seconds before the first byte
    size_t piece_size = 0;                   // above 0: the body is sent in pieces of this size,
    double piece_delay = 0;                  // with this many real seconds after each
    std::optional<size_t> cut_after = {};    // the connection is closed after this many bytes of the body
    std::optional<size_t> stall_after = {};  // after this many bytes of the body, waits for WebServer::Release
    std::optional<std::string> raw = {};     // sent instead of a response, then the connection is closed; may be empty

    static WebAnswer Status(int status) { return {.status = status, .body = "status " + std::to_string(status)}; }
    static WebAnswer Redirect(std::string location, int status = 302) {
        return {.status = status, .headers = {{"Location", std::move(location)}}};
    }
};

// A plain HTTP/1.1 server on a free port of the loopback address that answers as a test tells it, also wrongly, and
// records what it was asked. It shares no code with the programs' own server. Thread-safe; handlers run on the
// connection's thread without a lock.
//
//     WebServer server;
//     server.Serve("/page", {.body = "hello"});
//     server.Alter("/page", [](WebAnswer& answer) { answer.cut_after = 2; }, 1);  // only the next time
//     Fetch(server.GetURL("/page"));
//     EXPECT_EQ(server.CountRequests("/page"), 2);
//
// A pattern is a path, a path with its query, or the beginning of either followed by "*".
class WebServer {
public:
    using Handler = std::function<WebAnswer(const WebRequest&)>;
    static constexpr int ALWAYS = -1;

    WebServer();
    ~WebServer();
    WebServer(const WebServer&) = delete;
    WebServer& operator=(const WebServer&) = delete;

    int GetPort() const { return port_; }
    // Names under "localhost", such as "a.example.localhost", also reach this server.
    std::string GetDomain(std::string_view host = "127.0.0.1") const;  // with the port
    std::string GetURL(std::string_view target, std::string_view host = "127.0.0.1") const;

    // In between, no connection to the port succeeds.
    void Unplug();
    void PlugIn();

    // The newest handler whose pattern matches answers. Without one, the answer is 404.
    void Handle(std::string pattern, Handler handler);
    void Serve(std::string pattern, WebAnswer answer);

    // Changes the answers to the next matching requests, whoever makes them.
    void Alter(std::string pattern, std::function<void(WebAnswer&)> change, int times = ALWAYS);
    void Fail(std::string pattern, int status, int times = ALWAYS);
    void ClearAlterations();

    // Lets stalled answers go on, now and in future.
    void Release() { released_.Set(); }

    std::vector<WebRequest> GetRequests(std::string_view pattern = "*") const;
    int CountRequests(std::string_view pattern = "*") const;
    void ClearRequests();

protected:
    // Ends all connections and waits for their threads. A subclass whose handlers use its members calls it first.
    void Stop();

private:
    struct Alteration {
        std::string pattern;
        std::function<void(WebAnswer&)> change;
        int times;
    };
    struct Connection {
        int socket;
        std::thread thread;
        std::atomic<bool> ended{false};
    };

    void Start();
    void AcceptConnections();
    void ServeConnection(int socket, int number);
    WebAnswer GetAnswer(const WebRequest& request);
    bool SendAnswer(int socket, const WebRequest& request, WebAnswer answer);  // false: close the connection

    int listener_ = -1;
    int port_ = 0;
    Event stopping_;
    Event released_;
    std::thread acceptor_;
    std::list<Connection> connections_;  // the acceptor's, until it has ended

    mutable Mutex lock_;
    std::vector<std::pair<std::string, Handler>> handlers_ GUARDED_BY(lock_);
    std::vector<Alteration> alterations_ GUARDED_BY(lock_);
    std::vector<WebRequest> requests_ GUARDED_BY(lock_);
};

}  // namespace tarvel::test
