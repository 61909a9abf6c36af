#pragma once

#include <functional>
#include <thread>

#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

// While it lives, Ctrl+C, a closed terminal and the system's request to end the program call a function instead of
// killing the process, on a thread of this object. Afterwards they do nothing. One at a time.
// `session_ends` is true for all but Ctrl+C: the desktop session or the machine is going down, and nobody waits long.
class Interrupts {
public:
    explicit Interrupts(std::function<void(bool session_ends)> function);
    ~Interrupts();
    Interrupts(const Interrupts&) = delete;
    Interrupts& operator=(const Interrupts&) = delete;

private:
    ThreadRecord record_{.ends_with_view = false};
    std::thread thread_;
};

}  // namespace tarvel::client
