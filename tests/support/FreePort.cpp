#include "tests/support/FreePort.h"

#include <arpa/inet.h>
#include <mutex>
#include <netinet/in.h>
#include <random>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>
#include <vector>

namespace tarvel::test {

namespace {

// Bound to the port, on all addresses if none is given; false when that can't be.
FileDescriptor Bind(int port, const char* host = "0.0.0.0") {
    FileDescriptor result(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    inet_pton(AF_INET, host, &address.sin_addr);
    if (bind(result.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) result.Close();
    return result;
}

// A name that only one process can hold, as the port itself must stay free.
FileDescriptor Claim(int port) {
    FileDescriptor result(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::string name = "tarvel test port " + std::to_string(port);
    name.copy(address.sun_path + 1, name.size());  // after a zero byte: the name of no file
    if (bind(result.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) result.Close();
    return result;
}

}  // namespace

int FindFreePort() {
    static std::mutex mutex;
    static std::vector<FileDescriptor> claims;
    static std::mt19937 random(std::random_device{}());
    const std::lock_guard lock(mutex);
    while (true) {
        // Below the ports from which the system takes those of outgoing connections.
        int port = std::uniform_int_distribution(10'000, 30'000)(random);
        FileDescriptor claim = Claim(port);
        if (!claim || !Bind(port)) continue;
        claims.push_back(std::move(claim));
        return port;
    }
}

TakenPort::TakenPort(int port) : port_(port), socket_(Bind(port_, "127.0.0.2")) {
    listen(socket_.get(), 1);
}

}  // namespace tarvel::test
