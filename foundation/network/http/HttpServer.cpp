#include "foundation/network/http/HttpServer.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/text/Print.h"
#include "foundation/network/http/HttpConnection.h"
#include "foundation/network/http/HttpNetwork.h"
#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel {

namespace {

template <class Stream, class... Arguments>
void StartConnection(const std::shared_ptr<HttpPort>& port, Arguments&&... stream) {
    auto connection = std::make_shared<HttpConnection<Stream>>(port, std::forward<Arguments>(stream)...);
    {
        Lock lock(port->lock);
        if (port->closed) return;
        port->connections[connection.get()] = connection;
    }
    HttpAnyConnection::Register(connection);
    auto executor = connection->GetExecutor();
    asio::co_spawn(executor, connection->Serve(), [connection](std::exception_ptr error) {
        try {
            if (error) std::rethrow_exception(error);
        } catch (const boost::system::system_error&) {  // the peer is gone
        } catch (const ShutdownException&) {
        } catch (...) {
            PrintException();
        }
    });
}

asio::awaitable<void> Accept(std::shared_ptr<HttpPort> port, std::shared_ptr<tcp::acceptor> acceptor) {
    while (acceptor->is_open()) {
        auto [error, accepted] = co_await acceptor->async_accept(HTTP_USE_ERROR);
        if (error == asio::error::operation_aborted) co_return;
        if (error) {
            // Out of open files, say. Connections that wait are taken when some have ended.
            asio::steady_timer pause(co_await asio::this_coro::executor, std::chrono::milliseconds(100));
            co_await pause.async_wait(HTTP_USE_ERROR);
            continue;
        }
        while (!HttpAnyConnection::MakeRoom() && acceptor->is_open()) {
            asio::steady_timer pause(co_await asio::this_coro::executor, std::chrono::microseconds(200));
            co_await pause.async_wait(HTTP_USE_ERROR);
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
    Listener(std::shared_ptr<HttpNetwork> network, std::shared_ptr<HttpPort> port,
             std::shared_ptr<tcp::acceptor> acceptor)
        : network_(std::move(network)), port_(std::move(port)), acceptor_(std::move(acceptor)) {}

    ~Listener() override {
        std::vector<std::shared_ptr<HttpAnyConnection>> connections;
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
    const std::shared_ptr<HttpPort> port_;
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
    auto port = std::make_shared<HttpPort>(*network_, std::move(handler));
    if (certificate) port->tls = MakeTlsContext(*certificate);
    auto acceptor = std::make_shared<tcp::acceptor>(network_->GetNextExecutor(),
                                                    tcp::endpoint(tcp::v4(), static_cast<uint16_t>(number)));
    port->number = acceptor->local_endpoint().port();
    asio::co_spawn(acceptor->get_executor(), Accept(port, acceptor), asio::detached);
    return std::make_unique<Listener>(network_, port, acceptor);
}

void CheckCanListen(int port) {
    try {
        // It must not listen: whoever connected just then would take the server for ready, and be cut off.
        asio::io_context context;
        tcp::acceptor acceptor(context, tcp::v4());
        acceptor.set_option(tcp::acceptor::reuse_address(true));
        acceptor.bind({tcp::v4(), static_cast<uint16_t>(port)});
    } catch (const boost::system::system_error& error) {
        throw std::system_error(error.code());
    }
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
