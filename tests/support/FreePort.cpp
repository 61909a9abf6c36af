#include "tests/support/FreePort.h"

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

}  // namespace tarvel::test
