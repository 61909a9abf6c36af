#pragma once

#include <chrono>
#include <thread>

namespace tarvel {

// Looks for something that another thread is about to do, for as long as putting this thread to sleep and waking it
// again would take. False when it did not happen.
template <class Predicate>
bool SpinBriefly(Predicate happened) {
    if (happened()) return true;
    static const bool alone = std::thread::hardware_concurrency() < 2;
    if (alone) return false;
    auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(20);
    do {
        for (int i = 0; i < 32; ++i) {
            if (happened()) return true;
#if defined(__x86_64__) || defined(__i386__)
            __builtin_ia32_pause();
#endif
        }
    } while (std::chrono::steady_clock::now() < end);
    return false;
}

}  // namespace tarvel
