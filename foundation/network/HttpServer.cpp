#include "foundation/network/HttpServer.h"

#include <future>
#include <poll.h>
#include <sys/resource.h>
#include <sys/uio.h>
#include <thread>
#include <unistd.h>

#include <boost/asio.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>

#include "foundation/base/Clock.h"
#include "foundation/base/Constants.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/Print.h"
#include "foundation/runtime/ThreadShutdown.h"
#include "foundation/runtime/Workers.h"

namespace tarvel {

namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::ip::tcp;
using boost::beast::error_code;
using TlsStream = asio::ssl::stream<tcp::socket>;
template <class T = void>
using Task = asio::awaitable<T, asio::any_io_executor>;

namespace {

constexpr int NETWORK_THREADS = 4;
constexpr uint32_t MAX_HEADER_SIZE = 1048576;
constexpr size_t FILE_BLOCK_SIZE = 131072;  // stays in the processor's cache
constexpr size_t SMALL_BLOCK_SIZE = 16384;  // as large as a piece of TLS gets

constexpr double SLOWEST_TRANSFER = 2048;  // bytes a second

const auto use_error = asio::as_tuple(asio::use_awaitable);

}  // namespace

// The threads that move bytes. Calls on workers share it, since they may end after the server. What the network itself
// keeps alive, such as connections, must not.
class HttpNetwork : public std::enable_shared_from_this<HttpNetwork> {
public:
    HttpNetwork(Workers& workers, const HttpServer::Patience& patience) : patience(patience), workers_(workers) {}

    const HttpServer::Patience patience;

    void Start() {
        for (Loop& loop : loops_) loop.thread = StartThread("HTTP", record_, [&loop] { loop.Run(); });
    }

    void Stop() {
        for (Loop& loop : loops_) loop.io.stop();
        for (Loop& loop : loops_) loop.thread.join();
    }

    bool IsStopped() const { return loops_.front().io.stopped(); }

    // Each connection stays on one thread, which so needs no lock and no help of another to serve it.
    asio::any_io_executor GetNextExecutor() { return loops_[next_loop_++ % loops_.size()].io.get_executor(); }

    // Runs a function on a worker and goes on where it was called. What the function throws comes out here; so does a
    // ShutdownException when the workers take no more calls or drop this one.
    Task<> OnWorker(std::function<void()> function) {
        auto executor = co_await asio::this_coro::executor;
        co_await asio::async_initiate<const asio::use_awaitable_t<>, void(std::exception_ptr)>(
            [&](auto done) {
                auto call = std::make_shared<Call<decltype(done)>>(std::move(done), executor, shared_from_this());
                auto run = [call, function = std::move(function)] {
                    try {
                        function();
                        call->error = nullptr;
                    } catch (...) {
                        call->error = std::current_exception();
                    }
                };
                try {
                    workers_.CallToThread("HTTP request", std::move(run));
                } catch (...) {
                    call->error = std::current_exception();
                }
            },
            asio::use_awaitable);
    }

private:
    struct Loop {
        asio::io_context io{1};
        asio::executor_work_guard<asio::io_context::executor_type> work{io.get_executor()};
        std::thread thread;

        void Run() {
            while (!io.stopped()) {
                try {
                    io.run();
                } catch (...) {
                    PrintException(std::current_exception(), false);
                }
            }
        }
    };

    // Reports its end however it comes.
    template <class Done>
    struct Call {
        Done done;
        asio::any_io_executor executor;
        std::shared_ptr<HttpNetwork> network;
        std::exception_ptr error = std::make_exception_ptr(ShutdownException());

        Call(Done&& done, asio::any_io_executor executor, std::shared_ptr<HttpNetwork> network)
            : done(std::move(done)), executor(std::move(executor)), network(std::move(network)) {}
        ~Call() {
            asio::post(executor, [done = std::move(done), error = error]() mutable { done(error); });
        }
    };

    Workers& workers_;
    ThreadRecord record_{.ends_with_view = false};
    std::array<Loop, NETWORK_THREADS> loops_;
    std::atomic<size_t> next_loop_{0};
};

namespace {

class AnyConnection {
public:
    virtual ~AnyConnection() = default;
    virtual void Stop() = 0;  // as soon as its running request is answered
};

// What the connections of one port share. They may outlive its listener.
struct Port {
    Port(HttpNetwork& network, std::shared_ptr<HttpHandler> handler) : network(network), handler(std::move(handler)) {}

    HttpNetwork& network;
    const std::shared_ptr<HttpHandler> handler;
    std::optional<asio::ssl::context> tls;
    int number = 0;

    Mutex lock;
    bool closed GUARDED_BY(lock) = false;
    std::map<AnyConnection*, std::weak_ptr<AnyConnection>> connections GUARDED_BY(lock);
};

// What went wrong with a request before a handler saw it; ends the connection.
struct BadRequest {
    int status;
    const char* text;
};

bool HasHungUp(int socket) {
    pollfd poll_socket = {socket, POLLRDHUP, 0};
    return poll(&poll_socket, 1, 0) > 0;
}

std::string MakeHead(const HttpAnswer& answer, bool keep_alive) {
    auto reason = http::obsolete_reason(static_cast<http::status>(answer.status));
    std::string head = "HTTP/1.1 " + std::to_string(answer.status) + " " + std::string(reason) + "\r\n";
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
class BulkWriter {
public:
    explicit BulkWriter(Stream&) {}
    asio::const_buffer Prepare(asio::const_buffer data) { return data; }
};

template <>
class BulkWriter<TlsStream> {
public:
    explicit BulkWriter(TlsStream& stream)
        : tls_(stream.native_handle()), target_(BIO_new(BIO_s_mem())), stream_target_(SSL_get_wbio(tls_)) {
        BIO_up_ref(stream_target_);
        SSL_set0_wbio(tls_, target_);
    }
    ~BulkWriter() { SSL_set0_wbio(tls_, stream_target_); }
    BulkWriter(const BulkWriter&) = delete;
    BulkWriter& operator=(const BulkWriter&) = delete;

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
class Connection : public AnyConnection, public std::enable_shared_from_this<Connection<Stream>> {
public:
    template <class... Arguments>
    explicit Connection(std::shared_ptr<Port> port, Arguments&&... stream)
        : port_(std::move(port)), stream_(std::forward<Arguments>(stream)...), timer_(stream_.get_executor()) {}

    ~Connection() override {
        Lock lock(port_->lock);
        port_->connections.erase(this);
    }

    void Stop() override {
        asio::post(stream_.get_executor(), [self = this->shared_from_this()] {
            self->stopping_ = true;
            if (self->idle_) self->socket().cancel();
        });
    }

    asio::any_io_executor GetExecutor() { return stream_.get_executor(); }

    Task<> Serve() {
        auto self = this->shared_from_this();
        socket().set_option(tcp::no_delay(true));
        client_address_ = socket().remote_endpoint().address().to_string();
        if constexpr (HAS_TLS) {
            SetDeadline(patience().handshake);
            co_await stream_.async_handshake(asio::ssl::stream_base::server, asio::use_awaitable);
        }
        std::optional<BadRequest> bad_request;
        try {
            while (co_await ServeRequest()) {
            }
        } catch (const BadRequest& error) {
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
    static constexpr bool HAS_TLS = !std::is_same_v<Stream, tcp::socket>;

    tcp::socket& socket() {
        if constexpr (HAS_TLS) {
            return stream_.next_layer();
        } else {
            return stream_;
        }
    }

    const HttpServer::Patience& patience() const { return port_->network.patience; }

    // Ends what the connection waits for when the time is up. Setting it often costs nothing: the timer looks at it
    // only when it fires.
    void SetDeadline(double seconds) {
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

    void SetTransferDeadline(double started, uint64_t bytes) {
        double allowed = patience().transfer + static_cast<double>(bytes) / SLOWEST_TRANSFER;
        SetDeadline(std::max(started + allowed - GetNowPrecise(), 0.0));
    }

    Task<> OnWorker(std::function<void()> function) { return port_->network.OnWorker(std::move(function)); }

    // False when the connection should end.
    Task<bool> ServeRequest() {
        if (buffer_.size() == 0 && !co_await WaitForRequest()) co_return false;

        http::request_parser<http::buffer_body> parser;
        parser.header_limit(MAX_HEADER_SIZE);
        parser.body_limit(boost::none);
        SetDeadline(patience().header);
        auto [error, size] = co_await http::async_read_header(stream_, buffer_, parser, use_error);
        if (error) ThrowReadError(error);

        auto exchange = port_->handler->Begin(MakeRequest(parser.get()));
        HttpBody body;
        HttpAnswer answer;
        if (!parser.is_done() && !co_await ReceiveBody(parser, *exchange, body, answer)) {
            co_await Send(answer, false);
            co_await Linger();
            co_return false;
        }
        co_await OnWorker([&] { answer = exchange->Answer(std::move(body)); });
        if (parser.get().method() == http::verb::head) {
            answer.body.clear();
            answer.file_size = 0;
        }
        bool keep_alive = parser.keep_alive() && !stopping_;
        bool sent = co_await Send(answer, keep_alive);
        if (answer.when_finished) co_await OnWorker(std::move(answer.when_finished));
        co_return sent&& keep_alive;
    }

    Task<bool> WaitForRequest() {
        if (stopping_) co_return false;
        buffer_ = Buffer(MAX_HEADER_SIZE + READ_BLOCK_SIZE);  // an idle connection holds no memory for it
        SetDeadline(patience().idle);
        idle_ = true;
        auto [error, size] = co_await stream_.async_read_some(buffer_.prepare(4096), use_error);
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
    Task<bool> ReceiveBody(http::request_parser<http::buffer_body>& parser, HttpExchange& exchange, HttpBody& body,
                           HttpAnswer& refusal) {
        bool awaits_permission = boost::beast::iequals(parser.get()[http::field::expect], "100-continue");
        if (awaits_permission || parser.content_length().value_or(UINT64_MAX) > READ_BLOCK_SIZE) {
            std::optional<HttpAnswer> answer;
            co_await OnWorker([&] { answer = exchange.Check(); });
            if (answer) {
                refusal = std::move(*answer);
                co_return false;
            }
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
                SetTransferDeadline(started, body.size() + block.size() - room.size);
                auto [error, size] = co_await http::async_read_some(stream_, buffer_, parser, use_error);
                if (error && error != http::error::need_buffer) ThrowReadError(error);
            }
            std::span<const char> received(block.data(), block.size() - room.size);
            if (body.WouldUseDisk(received.size())) {
                co_await OnWorker([&] {
                    try {
                        body.Append(received);
                    } catch (const ServerException& error) {
                        failure = error.what();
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
        if (expired_) throw BadRequest{408, "The request took too long!"};
        if (error == http::error::header_limit || error == http::error::buffer_overflow) {
            throw BadRequest{431, "The request's headers are too large!"};
        }
        bool is_nonsense = error.category() == make_error_code(http::error::bad_method).category() &&
                           error != http::error::end_of_stream && error != http::error::partial_message;
        if (is_nonsense) throw BadRequest{400, "The request is not HTTP!"};
        throw boost::system::system_error(error);  // the peer is gone
    }

    // Whether all of it was sent.
    Task<bool> Send(HttpAnswer& answer, bool keep_alive) {
        double started = GetNowPrecise();
        std::string head = MakeHead(answer, keep_alive);
        uint64_t sent = head.size() + answer.body.size();
        SetTransferDeadline(started, sent);
        std::array<asio::const_buffer, 2> buffers = {asio::buffer(head), asio::buffer(answer.body)};
        auto [error, size] = co_await asio::async_write(stream_, buffers, use_error);
        if (error) co_return false;

        co_return answer.file_size == 0 || co_await SendFile(answer.file.get(), answer.file_size, started);
    }

    Task<bool> SendFile(int file, uint64_t size, double started) {
        std::vector<char> block(std::min<uint64_t>(size, FILE_BLOCK_SIZE));
        BulkWriter writer(stream_);
        for (uint64_t sent = 0; sent < size;) {
            iovec target = {block.data(), std::min<uint64_t>(size - sent, block.size())};
            // What the system has in memory is there at once; only the disk itself is worth a worker.
            ssize_t count = preadv2(file, &target, 1, -1, RWF_NOWAIT);
            if (count < 0) co_await OnWorker([&] { count = readv(file, &target, 1); });
            if (count <= 0) co_return false;  // the file got shorter
            sent += static_cast<uint64_t>(count);
            SetTransferDeadline(started, sent);
            auto piece = writer.Prepare(asio::buffer(block.data(), static_cast<size_t>(count)));
            auto [error, piece_size] = co_await asio::async_write(socket(), piece, use_error);
            if (error) co_return false;
        }
        co_return true;
    }

    // A peer that still sends would lose the answer if the connection ended at once.
    Task<> Linger() {
        error_code error;
        socket().shutdown(tcp::socket::shutdown_send, error);
        SetDeadline(patience().linger);
        std::array<char, 4096> ignored;
        while (!error) {
            std::tie(error, std::ignore) = co_await socket().async_read_some(asio::buffer(ignored), use_error);
        }
    }

    Task<> Close() {
        if constexpr (HAS_TLS) {
            SetDeadline(patience().linger);
            co_await stream_.async_shutdown(use_error);
        }
        timer_.cancel();
    }

    using Buffer = boost::beast::flat_buffer;

    const std::shared_ptr<Port> port_;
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

template <class Stream, class... Arguments>
void StartConnection(const std::shared_ptr<Port>& port, Arguments&&... stream) {
    auto connection = std::make_shared<Connection<Stream>>(port, std::forward<Arguments>(stream)...);
    {
        Lock lock(port->lock);
        if (port->closed) return;
        port->connections[connection.get()] = connection;
    }
    auto executor = connection->GetExecutor();
    asio::co_spawn(executor, connection->Serve(), [connection](std::exception_ptr error) {
        try {
            if (error) std::rethrow_exception(error);
        } catch (const boost::system::system_error&) {  // the peer is gone
        } catch (const ShutdownException&) {
        } catch (...) {
            PrintException(std::current_exception(), false);
        }
    });
}

Task<> Accept(std::shared_ptr<Port> port, std::shared_ptr<tcp::acceptor> acceptor) {
    while (acceptor->is_open()) {
        auto [error, accepted] = co_await acceptor->async_accept(use_error);
        if (error == asio::error::operation_aborted) co_return;
        if (error) {
            // Out of open files, say. Connections that wait are taken when some have ended.
            asio::steady_timer pause(co_await asio::this_coro::executor, std::chrono::milliseconds(100));
            co_await pause.async_wait(use_error);
            continue;
        }
        // Moved to its own thread.
        tcp::socket socket(port->network.GetNextExecutor(), tcp::v4(), accepted.release());
        if (port->tls) {
            StartConnection<TlsStream>(port, std::move(socket), *port->tls);
        } else {
            StartConnection<tcp::socket>(port, std::move(socket));
        }
    }
}

class Listener : public HttpListener {
public:
    Listener(std::shared_ptr<HttpNetwork> network, std::shared_ptr<Port> port, std::shared_ptr<tcp::acceptor> acceptor)
        : network_(std::move(network)), port_(std::move(port)), acceptor_(std::move(acceptor)) {}

    ~Listener() override {
        std::vector<std::shared_ptr<AnyConnection>> connections;
        {
            Lock lock(port_->lock);
            port_->closed = true;
            for (const auto& [key, connection] : port_->connections) connections.push_back(connection.lock());
        }
        for (const auto& connection : connections) {
            if (connection) connection->Stop();
        }
        auto is_closed = std::make_shared<Event>();
        asio::post(acceptor_->get_executor(), [acceptor = acceptor_, is_closed] {
            error_code ignored;
            acceptor->close(ignored);
            is_closed->Set();
        });
        while (!is_closed->Wait(0.1) && !network_->IsStopped()) {
        }
    }

    int GetPort() const override { return port_->number; }

private:
    const std::shared_ptr<HttpNetwork> network_;
    const std::shared_ptr<Port> port_;
    const std::shared_ptr<tcp::acceptor> acceptor_;
};

asio::ssl::context MakeTlsContext(const HttpServer::Certificate& certificate) {
    asio::ssl::context context(asio::ssl::context::tls_server);
    SSL_CTX_set_min_proto_version(context.native_handle(), TLS1_2_VERSION);
    SSL_CTX_set_mode(context.native_handle(), SSL_MODE_RELEASE_BUFFERS);
    context.use_certificate_chain_file(certificate.certificate);
    context.use_private_key_file(certificate.key, asio::ssl::context::pem);
    return context;
}

// A connection is an open file, and the usual limit is 1024.
void AllowManyOpenFiles() {
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace

HttpServer::HttpServer(Workers& workers, const Patience& patience)
    : network_(std::make_shared<HttpNetwork>(workers, patience)) {
    AllowManyOpenFiles();
    network_->Start();
}

HttpServer::~HttpServer() {
    network_->Stop();
}

std::unique_ptr<HttpListener> HttpServer::Listen(int number, std::shared_ptr<HttpHandler> handler,
                                                 const std::optional<Certificate>& certificate) {
    auto port = std::make_shared<Port>(*network_, std::move(handler));
    if (certificate) port->tls = MakeTlsContext(*certificate);
    auto acceptor = std::make_shared<tcp::acceptor>(network_->GetNextExecutor(),
                                                    tcp::endpoint(tcp::v4(), static_cast<uint16_t>(number)));
    port->number = acceptor->local_endpoint().port();
    asio::co_spawn(acceptor->get_executor(), Accept(port, acceptor), asio::detached);
    return std::make_unique<Listener>(network_, port, acceptor);
}

bool LocalPortInUse(int port) {
    constexpr int PATIENCE = 200;  // milliseconds
    FileDescriptor descriptor(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(descriptor.get(), reinterpret_cast<sockaddr*>(&address), sizeof(address)) == 0) return true;
    pollfd wait = {descriptor.get(), POLLOUT, 0};
    int error = 0;
    socklen_t size = sizeof(error);
    return poll(&wait, 1, PATIENCE) > 0 && getsockopt(descriptor.get(), SOL_SOCKET, SO_ERROR, &error, &size) == 0 &&
           error == 0;
}

}  // namespace tarvel
