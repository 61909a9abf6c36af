#include "foundation/runtime/threads/MemoryLimit.h"

#include <algorithm>

#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel {

MemoryLimit::Share MemoryLimit::Take(int64_t amount) {
    amount = std::min(amount, total_);
    {
        Lock lock(lock_);
        const uint64_t place = num_callers_++;
        while (place != num_served_ || amount > free_) changed_.Wait(lock_);
        ++num_served_;
        free_ -= amount;
        changed_.NotifyAll();
    }
    Share share(this, [this, amount](const void*) {
        Lock lock(lock_);
        free_ += amount;
        changed_.NotifyAll();
    });
    CheckIfThreadShuttingDown();  // here, so that the callers behind this one end as well
    return share;
}

}  // namespace tarvel
