#pragma once

#include <map>
#include <string>
#include <utility>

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
    friend class LentThreadSlot;

    // Each lent slot is a thread that waits, and the pool of workers has a limit.
    static constexpr int MAX_LENT = 100;

    struct Slots {
        int running = 0;
        int maximum = 0;
    };

    bool Lend(const std::string& type) {
        Lock lock(lock_);
        auto found = slots_.find(type);
        if (found == slots_.end() || num_lent_ >= MAX_LENT) return false;
        ++num_lent_;
        --found->second.running;
        return true;
    }

    void TakeBack(const std::string& type) {
        Lock lock(lock_);
        --num_lent_;
        ++slots_[type].running;
    }

    Mutex lock_;
    std::map<std::string, Slots> slots_ GUARDED_BY(lock_);
    int num_lent_ GUARDED_BY(lock_) = 0;
};

// Tells the calling thread which slot it works in, while this object lives. The thread has acquired the slot before,
// and releases it afterwards.
class ThreadSlotScope {
public:
    ThreadSlotScope(ThreadSlots& slots, std::string type)
        : slots_(slots), type_(std::move(type)), outer_(std::exchange(current_, this)) {}
    ~ThreadSlotScope() { current_ = outer_; }
    ThreadSlotScope(const ThreadSlotScope&) = delete;
    ThreadSlotScope& operator=(const ThreadSlotScope&) = delete;

private:
    friend class LentThreadSlot;
    static inline thread_local ThreadSlotScope* current_ = nullptr;

    ThreadSlots& slots_;
    const std::string type_;
    ThreadSlotScope* const outer_;
};

// While it lives, others may have the calling thread's slot: make one before a wait that may take long. Afterwards
// there may be more running than the maximum for a while. Does nothing in a thread without a slot.
class LentThreadSlot {
public:
    LentThreadSlot() : scope_(ThreadSlotScope::current_) {
        if (scope_ && !scope_->slots_.Lend(scope_->type_)) scope_ = nullptr;
    }
    ~LentThreadSlot() {
        if (scope_) scope_->slots_.TakeBack(scope_->type_);
    }
    LentThreadSlot(const LentThreadSlot&) = delete;
    LentThreadSlot& operator=(const LentThreadSlot&) = delete;

private:
    ThreadSlotScope* scope_;
};

}  // namespace tarvel
