#include "tests/server/RepositoryClient.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fmt/format.h>
#include <openssl/ssl.h>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel::test {

struct RepositoryClient::Connection {
    explicit Connection(int port) {
        static SSL_CTX* context = SSL_CTX_new(TLS_client_method());
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        if (connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
            throw ConnectionException("Could not connect!");
        }
        tls.reset(SSL_new(context));
        SSL_set_fd(tls.get(), socket.get());
        if (SSL_connect(tls.get()) != 1) throw ConnectionException("Could not speak TLS!");
    }

    void Send(const std::string& bytes) {
        if (SSL_write(tls.get(), bytes.data(), static_cast<int>(bytes.size())) <= 0) {
            throw ConnectionException("Could not send!");
        }
    }

    void Receive() {
        char buffer[65536];
        int count = SSL_read(tls.get(), buffer, sizeof buffer);
        if (count <= 0) throw ConnectionException("The connection ended!");
        received.append(buffer, static_cast<size_t>(count));
    }

    struct Free {
        void operator()(SSL* tls) const { SSL_free(tls); }
    };
    FileDescriptor socket{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    std::unique_ptr<SSL, Free> tls;
    std::string received;
};

RepositoryClient::RepositoryClient(int port) : port_(port) {}
RepositoryClient::~RepositoryClient() = default;

HttpAnswer RepositoryClient::Exchange(const std::string& request) {
    connection_->Send(request);
    std::string& received = connection_->received;
    size_t head_end;
    while ((head_end = received.find("\r\n\r\n")) == received.npos) connection_->Receive();

    HttpAnswer answer;
    std::istringstream head(received.substr(0, head_end));
    std::string line;
    head >> line >> answer.status;
    std::getline(head, line);
    size_t length = 0;
    while (std::getline(head, line)) {
        if (line.ends_with('\r')) line.pop_back();
        size_t colon = line.find(": ");
        answer.headers.emplace_back(line.substr(0, colon), line.substr(colon + 2));
        if (line.starts_with("Content-Length")) length = std::stoul(line.substr(colon + 2));
    }
    size_t size = head_end + 4 + length;
    while (received.size() < size) connection_->Receive();
    answer.body = received.substr(head_end + 4, length);
    received.erase(0, size);
    return answer;
}

HttpAnswer RepositoryClient::Request(const std::string& method, const std::string& path,
                                     const std::string& content_type, const std::string& body) {
    while (true) {
        std::string request =
            fmt::format("{} /{} HTTP/1.1\r\nHost: 127.0.0.1\r\nUser-Agent: tarvel client/18\r\n", method, path);
        if (!session_key_.empty()) {
            request += "Cookie: session_key=" + session_key_.ToHex() + "\r\n";
        } else if (!access_key_.empty()) {
            request += "Tarvel-Key: " + access_key_.ToHex() + "\r\n";
        }
        if (!content_type.empty()) request += "Content-Type: " + content_type + "\r\n";
        request += "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;

        bool is_new = !connection_;
        try {
            if (is_new) connection_ = std::make_unique<Connection>(port_);
            HttpAnswer answer = Exchange(request);
            if (answer.status == 419) {
                LogIn();
            } else if (answer.status != 503) {
                return answer;
            }
        } catch (const ConnectionException&) {
            connection_.reset();
            if (is_new) throw;  // else the server has ended an idle connection
        }
    }
}

namespace {

std::string Describe(const HttpAnswer& answer) {
    return answer.status == 200 ? "200" : std::to_string(answer.status) + " " + answer.body;
}

ParsedRequestArguments Parse(const HttpAnswer& answer) {
    if (answer.status != 200) throw std::runtime_error(Describe(answer));
    return repository::ParseNetworkBytesToParsedTarvelArgs(Bytes(answer.body));
}

std::string MakePath(const std::string& path, const SerialisableDictionary& arguments) {
    return arguments.empty() ? path : path + "?" + repository::DumpToGETQuery(arguments);
}

}  // namespace

ParsedRequestArguments RepositoryClient::Get(const std::string& path, const SerialisableDictionary& arguments) {
    return Parse(Request("GET", MakePath(path, arguments)));
}

ParsedRequestArguments RepositoryClient::Post(const std::string& path, const SerialisableDictionary& arguments) {
    return Parse(Request("POST", path, "application/json", repository::DumpTarvelArgsToNetworkBytes(arguments).str()));
}

std::string RepositoryClient::TryGet(const std::string& path, const SerialisableDictionary& arguments) {
    return Describe(Request("GET", MakePath(path, arguments)));
}

std::string RepositoryClient::TryPost(const std::string& path, const SerialisableDictionary& arguments) {
    return Describe(
        Request("POST", path, "application/json", repository::DumpTarvelArgsToNetworkBytes(arguments).str()));
}

void RepositoryClient::Register(const Bytes& registration_key) {
    access_key_ = Get("access_key", With("registration_key", registration_key)).Get<Bytes>("access_key");
    if (!Get("access_key_verification").Get<bool>("verified")) throw std::runtime_error("The access key is refused!");
    LogIn();
}

void RepositoryClient::LogIn() {
    session_key_ = {};
    HttpAnswer answer = Request("GET", "session_key");
    if (answer.status != 200) throw std::runtime_error(Describe(answer));
    for (const auto& [name, value] : answer.headers) {
        constexpr std::string_view COOKIE = "session_key=";
        if (name == "Set-Cookie" && value.starts_with(COOKIE)) {
            session_key_ = Bytes::FromHex(value.substr(COOKIE.size(), value.find(';') - COOKIE.size()));
        }
    }
}

}  // namespace tarvel::test
