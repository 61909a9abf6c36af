#include "tests/support/web/WebServer.h"

#include <algorithm>
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <stdexcept>
#include <strings.h>
#include <sys/socket.h>
#include <unistd.h>
#include <zlib.h>

#include <fmt/format.h>

#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Text.h"

namespace tarvel::test {

namespace {

bool Matches(std::string_view pattern, const WebRequest& request) {
    if (pattern.ends_with('*')) return request.target.starts_with(pattern.substr(0, pattern.size() - 1));
    return pattern == request.path || pattern == request.target;
}

std::optional<std::string> FindHeader(const WebHeaders& headers, std::string_view name) {
    for (const auto& [key, value] : headers) {
        if (key.size() == name.size() && strncasecmp(key.data(), name.data(), name.size()) == 0) return value;
    }
    return std::nullopt;
}

// Removes and returns the text before the separator, or all of it.
std::string_view TakeUntil(std::string_view& text, std::string_view separator) {
    size_t end = text.find(separator);
    std::string_view part = text.substr(0, end);
    text.remove_prefix(end == std::string_view::npos ? text.size() : end + separator.size());
    return part;
}

std::optional<std::string> FindPair(std::string_view pairs, std::string_view separator, std::string_view name) {
    while (!pairs.empty()) {
        std::string_view pair = TakeUntil(pairs, separator);
        if (Trim(TakeUntil(pair, "=")) == name) return std::string(pair);
    }
    return std::nullopt;
}

std::string Gzip(const std::string& data) {
    z_stream stream{};
    deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, MAX_WBITS + 16, 8, Z_DEFAULT_STRATEGY);
    std::string packed(deflateBound(&stream, data.size()), '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    stream.avail_in = static_cast<uInt>(data.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

bool Send(int socket, std::string_view data) {
    while (!data.empty()) {
        ssize_t sent = send(socket, data.data(), data.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        if (sent <= 0) return false;
        data.remove_prefix(static_cast<size_t>(sent));
    }
    return true;
}

// Reads the requests of one connection.
class RequestReader {
public:
    explicit RequestReader(int socket) : socket_(socket) {}

    // Returns nothing when the peer has closed the connection.
    std::optional<WebRequest> Read() {
        auto head = ReadUntil("\r\n\r\n");
        if (!head) return std::nullopt;
        std::string_view lines = *head;
        std::string_view first_line = TakeUntil(lines, "\r\n");

        WebRequest request;
        request.method = TakeUntil(first_line, " ");
        std::string_view target = TakeUntil(first_line, " ");
        request.target = target;
        request.path = TakeUntil(target, "?");
        request.query = target;
        while (!lines.empty()) {
            std::string_view line = TakeUntil(lines, "\r\n");
            std::string name(TakeUntil(line, ":"));
            request.headers.emplace_back(std::move(name), Trim(line));
        }
        if (request.GetHeader("Expect")) Send(socket_, "HTTP/1.1 100 Continue\r\n\r\n");
        return ReadBody(request) ? std::optional(request) : std::nullopt;
    }

private:
    bool ReadBody(WebRequest& request) {
        if (auto length = request.GetHeader("Content-Length")) return ReadBytes(std::stoull(*length), request.body);
        if (!request.GetHeader("Transfer-Encoding")) return true;
        while (auto line = ReadUntil("\r\n")) {
            size_t size = std::stoull(*line, nullptr, 16);
            if (!ReadBytes(size, request.body) || !ReadUntil("\r\n")) return false;
            if (size == 0) return true;
        }
        return false;
    }

    std::optional<std::string> ReadUntil(std::string_view end) {
        while (!HasText(buffer_, end)) {
            if (!Receive()) return std::nullopt;
        }
        std::string text = buffer_.substr(0, buffer_.find(end));
        buffer_.erase(0, text.size() + end.size());
        return text;
    }

    bool ReadBytes(size_t count, std::string& out) {
        while (buffer_.size() < count) {
            if (!Receive()) return false;
        }
        out.append(buffer_, 0, count);
        buffer_.erase(0, count);
        return true;
    }

    bool Receive() {
        char bytes[16384];
        ssize_t count = recv(socket_, bytes, sizeof(bytes), 0);
        if (count > 0) buffer_.append(bytes, static_cast<size_t>(count));
        return count > 0 || (count < 0 && errno == EINTR);
    }

    const int socket_;
    std::string buffer_;
};

// Returns a socket that does not listen yet, so that connections to its port are refused.
int Bind(int port) {
    const int result = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int on = 1;
    setsockopt(result, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));  // old connections may still hold the port
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (bind(result, reinterpret_cast<sockaddr*>(&address), sizeof(address)) == 0) return result;
    close(result);
    throw std::runtime_error("The test's web server has no port.");
}

std::string MakeHead(const WebAnswer& answer) {
    std::string head = fmt::format("HTTP/1.1 {} {}\r\n", answer.status, answer.status == 200 ? "OK" : "Other");
    for (const auto& [name, value] : answer.headers) head += fmt::format("{}: {}\r\n", name, value);
    if (!answer.content_type.empty()) head += fmt::format("Content-Type: {}\r\n", answer.content_type);
    if (answer.gzip) head += "Content-Encoding: gzip\r\n";
    if (answer.chunked) {
        head += "Transfer-Encoding: chunked\r\n";
    } else if (!FindHeader(answer.headers, "Content-Length")) {
        head += fmt::format("Content-Length: {}\r\n", static_cast<int64_t>(answer.body.size()) * answer.repeat);
    }
    return head + "\r\n";
}

}  // namespace

std::optional<std::string> WebRequest::GetHeader(std::string_view name) const {
    return FindHeader(headers, name);
}

std::optional<std::string> WebRequest::GetCookie(std::string_view name) const {
    return FindPair(GetHeader("Cookie").value_or(""), ";", name);
}

std::optional<std::string> WebRequest::GetArgument(std::string_view name) const {
    auto value = FindPair(query, "&", name);
    if (!value) value = FindPair(body, "&", name);
    if (!value) return std::nullopt;
    std::ranges::replace(*value, '+', ' ');
    return PercentDecode(*value);
}

WebServer::WebServer() : listener_(Bind(0)) {
    sockaddr_in address{};
    socklen_t size = sizeof(address);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    Start();
}

void WebServer::Start() {
    if (listen(listener_, SOMAXCONN) != 0) throw std::runtime_error("The test's web server cannot listen.");
    acceptor_ = std::thread([this] { AcceptConnections(); });
}

WebServer::~WebServer() {
    Stop();
}

void WebServer::Stop() {
    stopping_.Set();
    released_.Set();
    shutdown(listener_, SHUT_RDWR);
    if (acceptor_.joinable()) acceptor_.join();
    if (listener_ >= 0) close(std::exchange(listener_, -1));
    for (Connection& connection : connections_) {
        shutdown(connection.socket, SHUT_RDWR);
        connection.thread.join();
        close(connection.socket);
    }
    connections_.clear();
}

void WebServer::Unplug() {
    Stop();
    listener_ = Bind(port_);  // keeps the port
}

void WebServer::PlugIn() {
    if (acceptor_.joinable()) return;
    stopping_.Clear();
    released_.Clear();
    Start();
}

std::string WebServer::GetDomain(std::string_view host) const {
    return fmt::format("{}:{}", host, port_);
}

std::string WebServer::GetURL(std::string_view target, std::string_view host) const {
    return fmt::format("http://{}{}", GetDomain(host), target);
}

void WebServer::Handle(std::string pattern, Handler handler) {
    Lock lock(lock_);
    handlers_.emplace_back(std::move(pattern), std::move(handler));
}

void WebServer::Serve(std::string pattern, WebAnswer answer) {
    Handle(std::move(pattern), [answer = std::move(answer)](const WebRequest&) { return answer; });
}

void WebServer::Alter(std::string pattern, std::function<void(WebAnswer&)> change, int times) {
    Lock lock(lock_);
    alterations_.push_back({std::move(pattern), std::move(change), times});
}

void WebServer::Fail(std::string pattern, int status, int times) {
    Alter(std::move(pattern), [status](WebAnswer& answer) { answer = WebAnswer::Status(status); }, times);
}

void WebServer::ClearAlterations() {
    Lock lock(lock_);
    alterations_.clear();
}

std::vector<WebRequest> WebServer::GetRequests(std::string_view pattern) const {
    Lock lock(lock_);
    std::vector<WebRequest> requests;
    for (const WebRequest& request : requests_) {
        if (Matches(pattern, request)) requests.push_back(request);
    }
    return requests;
}

int WebServer::CountRequests(std::string_view pattern) const {
    return static_cast<int>(GetRequests(pattern).size());
}

void WebServer::ClearRequests() {
    Lock lock(lock_);
    requests_.clear();
}

void WebServer::AcceptConnections() {
    for (int number = 1; !stopping_.IsSet(); ++number) {
        int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket < 0) continue;
        int on = 1;
        setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
        connections_.remove_if([](Connection& connection) {
            if (!connection.ended) return false;
            connection.thread.join();
            close(connection.socket);
            return true;
        });
        Connection& connection = connections_.emplace_back();
        connection.socket = socket;
        connection.thread = std::thread([this, &connection, number] {
            ServeConnection(connection.socket, number);
            shutdown(connection.socket, SHUT_RDWR);
            connection.ended = true;
        });
    }
}

void WebServer::ServeConnection(int socket, int number) {
    try {
        RequestReader reader(socket);
        while (auto request = reader.Read()) {
            request->connection = number;
            if (!SendAnswer(socket, *request, GetAnswer(*request))) return;
        }
    } catch (const std::exception& error) {
        SendAnswer(socket, {}, {.status = 500, .body = error.what()});
    }
}

WebAnswer WebServer::GetAnswer(const WebRequest& request) {
    Handler handler = [](const WebRequest&) { return WebAnswer::Status(404); };
    std::vector<std::function<void(WebAnswer&)>> changes;
    {
        Lock lock(lock_);
        requests_.push_back(request);
        for (const auto& [pattern, candidate] : handlers_) {
            if (Matches(pattern, request)) handler = candidate;
        }
        for (Alteration& alteration : alterations_) {
            if (alteration.times == 0 || !Matches(alteration.pattern, request)) continue;
            if (alteration.times != ALWAYS) --alteration.times;
            changes.push_back(alteration.change);
        }
    }
    WebAnswer answer = handler(request);
    for (const auto& change : changes) change(answer);
    return answer;
}

bool WebServer::SendAnswer(int socket, const WebRequest& request, WebAnswer answer) {
    if (stopping_.Wait(answer.delay)) return false;
    if (answer.raw) {
        Send(socket, *answer.raw);
        return false;
    }
    if (answer.gzip) answer.body = Gzip(answer.body);
    if (!Send(socket, MakeHead(answer))) return false;
    if (request.method == "HEAD") return true;

    size_t sent = 0;
    for (int64_t i = 0; i < answer.repeat; ++i) {
        for (std::string_view left = answer.body; !left.empty();) {
            if (answer.stall_after == sent) released_.Wait(3600);
            if (answer.cut_after == sent) return false;
            size_t size = answer.piece_size > 0 ? std::min(answer.piece_size, left.size()) : left.size();
            for (auto stop : {answer.stall_after, answer.cut_after}) {
                if (stop && *stop > sent) size = std::min(size, *stop - sent);
            }
            std::string_view piece = left.substr(0, size);
            bool ok = answer.chunked ? Send(socket, fmt::format("{:x}\r\n{}\r\n", size, piece)) : Send(socket, piece);
            if (!ok || stopping_.Wait(answer.piece_delay)) return false;
            left.remove_prefix(size);
            sent += size;
        }
    }
    if (answer.cut_after || (answer.chunked && !Send(socket, "0\r\n\r\n"))) return false;
    // A peer that was told a wrong length must not wait for more.
    return !FindHeader(answer.headers, "Content-Length") && request.GetHeader("Connection") != "close";
}

}  // namespace tarvel::test
