#pragma once

#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel::test {

// Returns a port that nobody uses now, and that no other call returns while this process or a child of it lives.
int FindFreePort();

// Something that listens on a port, but not on the usual address of this machine.
class TakenPort {
public:
    explicit TakenPort(int port = FindFreePort());

    int Get() const { return port_; }

private:
    const int port_;
    const FileDescriptor socket_;
};

}  // namespace tarvel::test
