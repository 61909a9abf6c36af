#include "tests/support/FreePort.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace tarvel::test {

int FindFreePort() {
    int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    socklen_t size = sizeof address;
    bind(socket, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    close(socket);
    return ntohs(address.sin_port);
}

}  // namespace tarvel::test
