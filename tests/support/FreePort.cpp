#include "tests/support/FreePort.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace tarvel::test {

TakenPort::TakenPort() : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    socklen_t size = sizeof address;
    bind(socket_, reinterpret_cast<sockaddr*>(&address), size);
    listen(socket_, 1);
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
}

TakenPort::~TakenPort() {
    close(socket_);
}

int FindFreePort() {
    // The kernel may offer a port again while the caller that got it first has not bound it yet.
    static std::mutex mutex;
    static std::deque<int> recent;
    const std::lock_guard lock(mutex);
    int port = TakenPort().Get();
    while (port != 0 && std::find(recent.begin(), recent.end(), port) != recent.end()) port = TakenPort().Get();
    recent.push_back(port);
    if (recent.size() > 64) recent.pop_front();
    return port;
}

}  // namespace tarvel::test
