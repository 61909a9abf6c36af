#include "tests/support/WaitFor.h"

#include <chrono>
#include <thread>

namespace tarvel::test {

thread_local void (*pass_time)() = [] { std::this_thread::sleep_for(std::chrono::milliseconds(1)); };

bool WaitFor(const std::function<bool()>& condition, double seconds) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        pass_time();
    }
    return true;
}

}  // namespace tarvel::test
