#include "client/core/jobs/FileRWLock.h"

#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

constexpr double SHUTDOWN_CHECK_PERIOD = 0.5;  // seconds

}  // namespace

void FileRWLock::LockShared() NO_THREAD_SAFETY_ANALYSIS {
    Lock lock(lock_);
    while (writing_ || waiting_writers_ > 0) {
        CheckIfThreadShuttingDown();
        changed_.WaitFor(lock_, SHUTDOWN_CHECK_PERIOD);
    }
    ++readers_;
}

void FileRWLock::UnlockShared() NO_THREAD_SAFETY_ANALYSIS {
    Lock lock(lock_);
    if (--readers_ == 0) changed_.NotifyAll();
}

void FileRWLock::LockExclusive() NO_THREAD_SAFETY_ANALYSIS {
    Lock lock(lock_);
    ++waiting_writers_;
    try {
        while (writing_ || readers_ > 0) {
            CheckIfThreadShuttingDown();
            changed_.WaitFor(lock_, SHUTDOWN_CHECK_PERIOD);
        }
    } catch (...) {
        --waiting_writers_;
        changed_.NotifyAll();
        throw;
    }
    --waiting_writers_;
    writing_ = true;
}

void FileRWLock::UnlockExclusive() NO_THREAD_SAFETY_ANALYSIS {
    Lock lock(lock_);
    writing_ = false;
    changed_.NotifyAll();
}

}  // namespace tarvel::client
