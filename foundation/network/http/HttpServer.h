#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "foundation/network/http/HttpMessages.h"

namespace tarvel {

class HttpNetwork;
class Workers;

// One request while it is answered. Workers call it, one at a time; the operations may block.
class HttpExchange {
public:
    virtual ~HttpExchange() = default;

    // The server calls this before it receives a large body. A returned answer refuses the request.
    virtual std::optional<HttpAnswer> Check() = 0;

    // Returns the largest body allowed, after Check has passed. A larger one is refused as it arrives.
    virtual uint64_t GetMaxBodySize() const = 0;

    // Returns whether the body is needed. If not, it is received and discarded, so that it cannot fill the disk.
    virtual bool KeepsBody() const = 0;

    // Returns where to keep a large body, after Check has passed. See HttpBody.
    virtual std::filesystem::path GetBodyFolder() const = 0;

    virtual HttpAnswer Answer(HttpBody body) = 0;
};

// Answers the requests of one port. Network threads call it, for many requests at once; it must not block.
class HttpHandler {
public:
    virtual ~HttpHandler() = default;
    virtual std::unique_ptr<HttpExchange> Begin(HttpRequest request) = 0;

    // Returns the response to a malformed request.
    virtual HttpAnswer AnswerError(int status, std::string text) = 0;
};

// One open port. Destroying this object closes it: the port is free at once, idle connections end, and running requests
// still get their answers. So a request may itself replace the port that it came through. May be destroyed on any
// thread but a network thread.
class HttpListener {
public:
    virtual ~HttpListener() = default;
    virtual int GetPort() const = 0;
};

// Serves HTTP/1.1 on any number of ports. A few threads of its own move all the bytes; everything else runs on workers,
// and a connection that waits costs no thread. Peers that are too slow, or send what is no HTTP, are told so and
// dropped. Any thread may call it. Owned by the controller, after the workers.
class HttpServer {
public:
    // How long a peer may take, in seconds.
    struct Patience {
        double handshake = 30;
        double idle = 60;    // until its next request
        double header = 30;  // from its first byte on
        // For a body or an answer; each 2 KB of it adds a second. Also the longest pause during an upload.
        double transfer = 60;
        double linger = 5;  // to receive the last answer before the connection is closed
    };

    explicit HttpServer(Workers& workers) : HttpServer(workers, Patience()) {}
    HttpServer(Workers& workers, const Patience& patience);
    ~HttpServer();  // ends all connections at once
    HttpServer(const HttpServer&) = delete;
    HttpServer& operator=(const HttpServer&) = delete;

    // Files in PEM. Callers must then speak TLS 1.2 or later.
    struct Certificate {
        std::filesystem::path certificate;
        std::filesystem::path key;
    };

    // Listens on all IPv4 addresses; port 0 takes any free one. Throws when the port or the certificate cannot be used.
    std::unique_ptr<HttpListener> Listen(int port, std::shared_ptr<HttpHandler> handler,
                                         const std::optional<Certificate>& certificate = std::nullopt);

private:
    std::shared_ptr<HttpNetwork> network_;
};

// Whether something listens on this port of this machine.
bool LocalPortInUse(int port);

// Throws std::system_error with the reason when Listen could not open this port: EADDRINUSE, also when something
// listens there on a single address, or EACCES.
void CheckCanListen(int port);

}  // namespace tarvel
