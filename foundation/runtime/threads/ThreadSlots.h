#pragma once

#include <map>
#include <string>

#include "foundation/base/Mutex.h"

namespace tarvel {

// How many jobs of a kind may run at once. Any thread may call it.
class ThreadSlots {
public:
    void SetMaximum(const std::string& type, int maximum) {
        Lock lock(lock_);
        slots_[type].maximum = maximum;
    }

    // False when all slots of this type are taken. A type without a maximum is always granted.
    bool AcquireThreadSlot(const std::string& type) {
        Lock lock(lock_);
        auto found = slots_.find(type);
        if (found == slots_.end()) return true;
        if (found->second.running >= found->second.maximum) return false;
        ++found->second.running;
        return true;
    }

    void ReleaseThreadSlot(const std::string& type) {
        Lock lock(lock_);
        if (auto found = slots_.find(type); found != slots_.end()) --found->second.running;
    }

private:
    struct Slots {
        int running = 0;
        int maximum = 0;
    };

    Mutex lock_;
    std::map<std::string, Slots> slots_ GUARDED_BY(lock_);
};

}  // namespace tarvel
