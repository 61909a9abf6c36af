#pragma once

#include <map>
#include <memory>
#include <optional>
#include <poll.h>
#include <string>
#include <sys/uio.h>
#include <vector>

#include <boost/asio.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Constants.h"
#include "foundation/network/http/HttpAnyConnection.h"
#include "foundation/network/http/HttpHeadScanner.h"
#include "foundation/network/http/HttpNetwork.h"
#include "foundation/network/http/HttpServer.h"

// Only for HttpServer.cpp: the libraries behind it take seconds to compile.

namespace tarvel {

namespace http = boost::beast::http;
using asio::ip::tcp;
using boost::beast::error_code;
using TlsStream = asio::ssl::stream<tcp::socket>;

// This completion token makes an asynchronous operation return its error instead of throwing it.
inline constexpr auto HTTP_USE_ERROR = asio::as_tuple(asio::use_awaitable);

// What the connections of one port share. They may outlive its listener.
struct HttpPort {
    HttpPort(HttpNetwork& network, std::shared_ptr<HttpHandler> handler)
        : network(network), handler(std::move(handler)) {}

    HttpNetwork& network;
    const std::shared_ptr<HttpHandler> handler;
    std::optional<asio::ssl::context> tls;
    int number = 0;

    Mutex lock;
    bool closed GUARDED_BY(lock) = false;
    std::map<HttpAnyConnection*, std::weak_ptr<HttpAnyConnection>> connections GUARDED_BY(lock);
};

inline bool HasHungUp(int socket) {
    pollfd poll_socket = {socket, POLLRDHUP, 0};
    return poll(&poll_socket, 1, 0) > 0;
}

inline std::string_view GetReason(int status) {
    if (status == 419) return "Session Expired";
    if (status == 509) return "Bandwidth Limit Exceeded";
    return http::obsolete_reason(static_cast<http::status>(status));
}

inline std::string MakeHead(const HttpAnswer& answer, bool keep_alive) {
    std::string head = fmt::format("HTTP/1.1 {} {}\r\n", answer.status, GetReason(answer.status));
    auto add = [&head](std::string_view name, std::string_view value) {
        head.append(name).append(": ");
        std::ranges::copy_if(value, std::back_inserter(head), [](char letter) { return !strchr("\r\n", letter); });
        head += "\r\n";
    };
    for (const auto& [name, value] : answer.headers) add(name, value);
    add("Date", ToHttpDate(GetNow()));
    add("Connection", keep_alive ? "keep-alive" : "close");
    return head += "\r\n";
}

// Prepares a lot of data to be sent over the bare socket, until this object goes. The TLS stream itself would make a
// call to the system for every 16 KB.
template <class Stream>
class HttpBulkWriter {
public:
    explicit HttpBulkWriter(Stream&) {}
    asio::const_buffer Prepare(asio::const_buffer data) { return data; }
};

template <>
class HttpBulkWriter<TlsStream> {
public:
    explicit HttpBulkWriter(TlsStream& stream)
        : tls_(stream.native_handle()), target_(BIO_new(BIO_s_mem())), stream_target_(SSL_get_wbio(tls_)) {
        BIO_up_ref(stream_target_);
        SSL_set0_wbio(tls_, target_);
    }
    ~HttpBulkWriter() { SSL_set0_wbio(tls_, stream_target_); }
    HttpBulkWriter(const HttpBulkWriter&) = delete;
    HttpBulkWriter& operator=(const HttpBulkWriter&) = delete;

    // Valid until the next call.
    asio::const_buffer Prepare(asio::const_buffer data) {
        BIO_reset(target_);
        while (data.size() > 0) {
            int count = SSL_write(tls_, data.data(), static_cast<int>(data.size()));
            if (count <= 0) throw TarvelException("A file could not be encrypted.");
            data += static_cast<size_t>(count);
        }
        char* encrypted = nullptr;
        auto size = BIO_get_mem_data(target_, &encrypted);
        return {encrypted, static_cast<size_t>(size)};
    }

private:
    SSL* tls_;
    BIO* target_;
    BIO* stream_target_;
};

// A connection lives as long as the coroutine that serves it. All but the constructor runs on its thread.
template <class Stream>
class HttpConnection : public HttpAnyConnection, public std::enable_shared_from_this<HttpConnection<Stream>> {
public:
    template <class... Arguments>
    explicit HttpConnection(std::shared_ptr<HttpPort> port, Arguments&&... stream)
        : port_(std::move(port)), stream_(std::forward<Arguments>(stream)...), timer_(stream_.get_executor()) {}

    ~HttpConnection() override {
        Lock lock(port_->lock);
        port_->connections.erase(this);
    }

    void Stop() override {
        asio::post(stream_.get_executor(), [self = this->shared_from_this()] {
            self->stopping_ = true;
            if (self->idle_) self->socket().cancel();
        });
    }

    void Drop() override {
        asio::post(stream_.get_executor(), [self = this->shared_from_this()] {
            if (!self->GetSilentSince()) return;  // a request has arrived meanwhile
            error_code ignored;
            self->socket().shutdown(tcp::socket::shutdown_both, ignored);
            self->socket().cancel(ignored);
        });
    }

    asio::any_io_executor GetExecutor() { return stream_.get_executor(); }

    asio::awaitable<void> Serve() {
        auto self = this->shared_from_this();
        socket().set_option(tcp::no_delay(true));
        client_address_ = socket().remote_endpoint().address().to_string();
        if constexpr (HAS_TLS) {
            SetDeadline(patience().handshake);
            co_await stream_.async_handshake(asio::ssl::stream_base::server, asio::use_awaitable);
        }
        std::optional<HttpBadRequest> bad_request;
        try {
            while (co_await ServeRequest()) {
            }
        } catch (const HttpBadRequest& error) {
            bad_request = error;
        }
        if (bad_request) {
            HttpAnswer answer = port_->handler->AnswerError(bad_request->status, bad_request->text);
            co_await Send(answer, false);
            co_await Linger();
        }
        co_await Close();
    }

private:
    using Timer = asio::steady_timer;
    static constexpr uint32_t MAX_HEADER_SIZE = HttpHeadScanner::MAX_SIZE;
    static constexpr size_t FILE_BLOCK_SIZE = 131072;     // stays in the processor's cache
    static constexpr size_t SMALL_BLOCK_SIZE = 16384;     // as large as a piece of TLS gets
    static constexpr double SLOWEST_TRANSFER = 2048;      // bytes a second
    static constexpr uint64_t MAX_SEND_BUFFER = 8 << 20;  // of a socket
    static constexpr bool HAS_TLS = !std::is_same_v<Stream, tcp::socket>;

    tcp::socket& socket() {
        if constexpr (HAS_TLS) {
            return stream_.next_layer();
        } else {
            return stream_;
        }
    }

    const HttpServer::Patience& patience() const { return port_->network.patience; }

    // Cancels the pending I/O when the time is up. Calling it often is cheap: the timer reads the deadline only when it
    // fires.
    void SetDeadline(double seconds) {
        SetWaitingForPeer(true);
        expired_ = false;
        deadline_ = Timer::clock_type::now() + std::chrono::milliseconds(static_cast<int64_t>(seconds * 1000));
        if (deadline_ < timer_.expiry() || !timer_runs_) StartTimer();
    }

    void StartTimer() {
        timer_runs_ = true;
        timer_.expires_at(deadline_);
        timer_.async_wait([weak = this->weak_from_this()](error_code error) {
            auto self = weak.lock();
            if (error || !self) return;
            self->timer_runs_ = false;
            if (self->deadline_ > Timer::clock_type::now()) return self->StartTimer();
            self->expired_ = true;
            self->socket().cancel();
        });
    }

    double GetTransferTime(uint64_t bytes) const {
        return patience().transfer + static_cast<double>(bytes) / SLOWEST_TRANSFER;
    }

    // For the next step of a long transfer. Whoever was fast may not pause for all the time gained, only for as long as
    // the given number of bytes may take, which the system holds between the peer and us.
    void SetStepDeadline(double started, uint64_t bytes_so_far, uint64_t bytes_held = 0) {
        double left = started + GetTransferTime(bytes_so_far) - GetNowPrecise();
        SetDeadline(std::clamp(left, 0.0, GetTransferTime(bytes_held)));
    }

    asio::awaitable<void> OnWorker(std::function<void()> function) {
        SetWaitingForPeer(false);
        return port_->network.OnWorker(std::move(function));
    }

    // False when the connection should end.
    asio::awaitable<bool> ServeRequest() {
        if (buffer_.size() == 0 && !co_await WaitForRequest()) co_return false;

        http::request_parser<http::buffer_body> parser;
        parser.header_limit(MAX_HEADER_SIZE);
        parser.body_limit(boost::none);
        HttpHeadScanner head;
        SetDeadline(patience().header);
        while (!head.IsComplete({static_cast<const char*>(buffer_.data().data()), buffer_.size()})) {
            auto [error, size] = co_await stream_.async_read_some(buffer_.prepare(SMALL_BLOCK_SIZE), HTTP_USE_ERROR);
            if (error) ThrowReadError(error);
            buffer_.commit(size);
        }
        ParseHead(parser);

        auto exchange = port_->handler->Begin(MakeRequest(parser.get()));
        HttpBody body;
        HttpAnswer answer;
        if (!parser.is_done() && !co_await ReceiveBody(parser, *exchange, body, answer)) {
            co_await Finish(answer, false);
            co_await Linger();
            co_return false;
        }
        co_await OnWorker([&] {
            answer = exchange->Answer(std::move(body));
            exchange.reset();  // with a large upload, which takes its time to be deleted
        });
        if (answer.status == 0) co_return false;
        if (parser.get().method() == http::verb::head) {
            answer.body.clear();
            answer.file_size = 0;
        }
        bool keep_alive = parser.keep_alive() && !stopping_;
        co_return co_await Finish(answer, keep_alive) && keep_alive;
    }

    void ParseHead(http::request_parser<http::buffer_body>& parser) {
        error_code error;
        buffer_.consume(parser.put(buffer_.data(), error));
        if (error) ThrowReadError(error);
    }

    asio::awaitable<bool> WaitForRequest() {
        if (stopping_) co_return false;
        buffer_ = Buffer(MAX_HEADER_SIZE + READ_BLOCK_SIZE);  // an idle connection holds no memory for it
        SetDeadline(patience().idle);
        idle_ = true;
        auto [error, size] = co_await stream_.async_read_some(buffer_.prepare(4096), HTTP_USE_ERROR);
        idle_ = false;
        buffer_.commit(size);
        co_return !error && !stopping_;
    }

    HttpRequest MakeRequest(const http::request<http::buffer_body>& message) {
        HttpRequest request;
        request.method = message.method_string();
        std::string_view target = message.target();
        size_t path_end = std::min(target.find('?'), target.size());
        request.path = target.substr(0, path_end);
        request.query = target.substr(std::min(path_end + 1, target.size()));
        for (const auto& field : message) request.headers.emplace_back(field.name_string(), field.value());
        request.client_address = client_address_;
        request.local_port = port_->number;
        request.is_disconnected = [socket = socket().native_handle()] { return HasHungUp(socket); };
        return request;
    }

    // False with an answer when the request is refused before it is all there.
    asio::awaitable<bool> ReceiveBody(http::request_parser<http::buffer_body>& parser, HttpExchange& exchange,
                                      HttpBody& body, HttpAnswer& refusal) {
        bool awaits_permission = boost::beast::iequals(parser.get()[http::field::expect], "100-continue");
        if (awaits_permission || parser.content_length().value_or(UINT64_MAX) > READ_BLOCK_SIZE) {
            std::optional<HttpAnswer> answer;
            co_await OnWorker([&] { answer = exchange.Check(); });
            if (answer) {
                refusal = std::move(*answer);
                co_return false;
            }
            uint64_t max_size = exchange.GetMaxBodySize();
            parser.body_limit(max_size);  // for what comes in chunks
            body = HttpBody(exchange.GetBodyFolder());
            if (parser.content_length().value_or(0) > max_size) ThrowReadError(http::error::body_limit);
        }
        if (awaits_permission) {
            constexpr std::string_view permission = "HTTP/1.1 100 Continue\r\n\r\n";
            co_await asio::async_write(stream_, asio::buffer(permission), asio::use_awaitable);
        }

        double started = GetNowPrecise();
        bool is_large = parser.content_length().value_or(UINT64_MAX) > READ_BLOCK_SIZE;
        std::vector<char> block(is_large ? READ_BLOCK_SIZE : SMALL_BLOCK_SIZE);
        buffer_.reserve(buffer_.size() + SMALL_BLOCK_SIZE);  // what one read takes at most
        std::string failure;
        while (!parser.is_done()) {
            auto& room = parser.get().body();
            room.data = block.data();
            room.size = block.size();
            while (!parser.is_done() && room.size > 0) {
                SetStepDeadline(started, body.size() + block.size() - room.size);
                auto [error, size] = co_await http::async_read_some(stream_, buffer_, parser, HTTP_USE_ERROR);
                if (error && error != http::error::need_buffer) {
                    co_await OnWorker([&] { body = {}; });
                    ThrowReadError(error);
                }
            }
            std::span<const char> received(block.data(), block.size() - room.size);
            if (!exchange.KeepsBody()) {
                body.Skip(received.size());
            } else if (body.WouldUseDisk(received.size())) {
                co_await OnWorker([&] {
                    try {
                        body.Append(received);
                    } catch (const TarvelException& error) {  // no room on the disk, say
                        failure = error.what();
                        body = {};
                    }
                });
            } else {
                body.Append(received);
            }
            if (!failure.empty()) {
                refusal = port_->handler->AnswerError(500, failure);
                co_return false;
            }
        }
        co_return true;
    }

    [[noreturn]] void ThrowReadError(error_code error) {
        if (expired_) throw HttpBadRequest{408, "The request took too long!"};
        if (error == http::error::header_limit || error == http::error::buffer_overflow) {
            throw HttpBadRequest{431, "The request's headers are too large!"};
        }
        if (error == http::error::body_limit) throw HttpBadRequest{413, "The request is too large!"};
        bool is_nonsense = error.category() == make_error_code(http::error::bad_method).category() &&
                           error != http::error::end_of_stream && error != http::error::partial_message;
        if (is_nonsense) throw HttpBadRequest{400, "The request is not HTTP!"};
        throw boost::system::system_error(error);  // the peer is gone
    }

    // Whether all of the answer was sent.
    asio::awaitable<bool> Finish(HttpAnswer& answer, bool keep_alive) {
        bool sent = co_await Send(answer, keep_alive);
        if (answer.when_finished) co_await OnWorker(std::move(answer.when_finished));
        co_return sent;
    }

    asio::awaitable<bool> Send(HttpAnswer& answer, bool keep_alive) {
        double started = GetNowPrecise();
        std::string head = MakeHead(answer, keep_alive);
        SetDeadline(GetTransferTime(head.size() + answer.body.size()));
        std::array<asio::const_buffer, 2> buffers = {asio::buffer(head), asio::buffer(answer.body)};
        auto [error, size] = co_await asio::async_write(stream_, buffers, HTTP_USE_ERROR);
        if (error) co_return false;

        co_return answer.file_size == 0 || co_await SendFile(answer.file.get(), answer.file_size, started);
    }

    asio::awaitable<bool> SendFile(int file, uint64_t size, double started) {
        std::vector<char> block(std::min<uint64_t>(size, FILE_BLOCK_SIZE));
        HttpBulkWriter<Stream> writer(stream_);
        for (uint64_t sent = 0; sent < size;) {
            iovec target = {block.data(), std::min<uint64_t>(size - sent, block.size())};
            // Data in the page cache is read at once; only a read from the disk goes to a worker.
            ssize_t count = preadv2(file, &target, 1, -1, RWF_NOWAIT);
            if (count < 0) co_await OnWorker([&] { count = readv(file, &target, 1); });
            if (count <= 0) co_return false;  // the file got shorter
            sent += static_cast<uint64_t>(count);
            SetStepDeadline(started, sent, MAX_SEND_BUFFER);
            auto piece = writer.Prepare(asio::buffer(block.data(), static_cast<size_t>(count)));
            auto [error, piece_size] = co_await asio::async_write(socket(), piece, HTTP_USE_ERROR);
            if (error) co_return false;
        }
        co_return true;
    }

    // A peer that still sends would lose the answer if the connection ended at once.
    asio::awaitable<void> Linger() {
        error_code error;
        socket().shutdown(tcp::socket::shutdown_send, error);
        SetDeadline(patience().linger);
        std::array<char, 4096> ignored;
        while (!error) {
            std::tie(error, std::ignore) = co_await socket().async_read_some(asio::buffer(ignored), HTTP_USE_ERROR);
        }
    }

    asio::awaitable<void> Close() {
        if constexpr (HAS_TLS) {
            SetDeadline(patience().linger);
            co_await stream_.async_shutdown(HTTP_USE_ERROR);
        }
        timer_.cancel();
    }

    using Buffer = boost::beast::flat_buffer;

    const std::shared_ptr<HttpPort> port_;
    Stream stream_;
    Timer timer_;
    bool timer_runs_ = false;
    Timer::time_point deadline_;
    bool expired_ = false;  // the last deadline
    bool stopping_ = false;
    bool idle_ = false;
    Buffer buffer_;  // received and not yet read
    std::string client_address_;
};

}  // namespace tarvel
