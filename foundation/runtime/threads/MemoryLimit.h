#pragma once

#include <cstdint>
#include <memory>

#include "foundation/base/Mutex.h"

namespace tarvel {

// Keeps many threads from exhausting the memory when each does work that takes much of it: they wait for one another.
// The amounts are in any unit that memory grows with, such as pixels. Thread-safe.
//
//     static auto* const limit = new MemoryLimit(MAX_PIXELS_AT_ONCE);  // never destroyed: threads may outlive main
//     const MemoryLimit::Share share = limit->Take(num_pixels);
class MemoryLimit {
public:
    using Share = std::shared_ptr<const void>;  // given back when the last copy goes

    explicit MemoryLimit(int64_t total) : total_(total), free_(total) {}

    // Waits until so much is free, first come, first served. What exceeds the total gets all of it, so nothing is ever
    // refused. A thread that holds a share must not take a second one. Throws ShutdownException when the calling thread
    // is shutting down.
    [[nodiscard]] Share Take(int64_t amount);

private:
    const int64_t total_;
    Mutex lock_;
    Condition changed_;
    int64_t free_ GUARDED_BY(lock_);
    uint64_t num_callers_ GUARDED_BY(lock_) = 0;
    uint64_t num_served_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel
