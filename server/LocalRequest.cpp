#include "server/LocalRequest.h"

#include <arpa/inet.h>
#include <charconv>
#include <cstdio>
#include <sys/socket.h>
#include <sys/time.h>

#include <fmt/format.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel::server {

namespace {

template <class T, void (*free)(T*)>
struct Free {
    void operator()(T* object) const { free(object); }
};
template <class T, void (*free)(T*)>
using Owned = std::unique_ptr<T, Free<T, free>>;

using Certificate = Owned<X509, X509_free>;

[[noreturn]] void Fail(const std::string& what) {
    char text[256] = "";
    if (auto error = ERR_get_error()) ERR_error_string_n(error, text, sizeof text);
    throw ConnectionException(*text ? fmt::format("{} {}", what, text) : what);
}

Certificate ReadCertificate(const std::filesystem::path& path) {
    Owned<BIO, BIO_free_all> file(BIO_new_file(path.c_str(), "r"));
    Certificate certificate(file ? PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr) : nullptr);
    if (!certificate) Fail(fmt::format("Could not read the certificate {}!", path.string()));
    return certificate;
}

FileDescriptor Connect(int port) {
    FileDescriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    timeval timeout{.tv_sec = 10, .tv_usec = 0};
    setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
        throw ConnectionException("Could not connect!");
    }
    return socket;
}

HttpAnswer ParseAnswer(std::string_view text) {
    HttpAnswer answer;
    size_t end = text.find("\r\n\r\n");
    if (!text.starts_with("HTTP/1.") || end == text.npos) throw ConnectionException("That was no HTTP answer!");
    answer.body = text.substr(end + 4);
    text = text.substr(0, end);
    std::from_chars(text.data() + std::min(text.find(' ') + 1, end), text.data() + end, answer.status);
    while (true) {
        size_t line_end = text.find("\r\n");
        if (line_end == text.npos) return answer;
        text.remove_prefix(line_end + 2);
        std::string_view line = text.substr(0, text.find("\r\n"));
        size_t colon = line.find(':');
        if (colon == line.npos) continue;
        size_t value = line.find_first_not_of(' ', colon + 1);
        answer.headers.emplace_back(line.substr(0, colon), value == line.npos ? "" : line.substr(value));
    }
}

}  // namespace

HttpAnswer SendLocalRequest(int port, const std::string& method, const std::string& path,
                            const std::filesystem::path& certificate) {
    Certificate trusted = ReadCertificate(certificate);
    FileDescriptor socket = Connect(port);
    Owned<SSL_CTX, SSL_CTX_free> context(SSL_CTX_new(TLS_client_method()));
    Owned<SSL, SSL_free> tls(SSL_new(context.get()));
    SSL_set_fd(tls.get(), socket.get());
    if (SSL_connect(tls.get()) != 1) Fail("Could not speak TLS!");
    Certificate shown(SSL_get1_peer_certificate(tls.get()));
    if (!shown || X509_cmp(shown.get(), trusted.get()) != 0) {
        throw ConnectionException("The port shows another certificate!");
    }

    std::string request = fmt::format(
        "{} {} HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: close\r\nContent-Length: 0\r\n\r\n", method, path);
    if (SSL_write(tls.get(), request.data(), static_cast<int>(request.size())) <= 0) Fail("Could not send!");
    std::string answer;
    char buffer[4096];
    for (int count; (count = SSL_read(tls.get(), buffer, sizeof buffer)) > 0;) {
        answer.append(buffer, static_cast<size_t>(count));
        if (answer.size() > 1 << 20) throw ConnectionException("The answer is too long!");
    }
    return ParseAnswer(answer);
}

}  // namespace tarvel::server
