#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <shared_mutex>

// Locks that Clang checks at each build: a guarded field says GUARDED_BY(lock_), a private helper that expects the
// lock says REQUIRES(lock_). None is recursive: a public operation takes the lock, a private one requires it.
#if defined(__clang__)
#define TARVEL_THREAD_ANNOTATION(x) __attribute__((x))
#else
#define TARVEL_THREAD_ANNOTATION(x)
#endif

#define CAPABILITY(x) TARVEL_THREAD_ANNOTATION(capability(x))
#define SCOPED_CAPABILITY TARVEL_THREAD_ANNOTATION(scoped_lockable)
#define GUARDED_BY(x) TARVEL_THREAD_ANNOTATION(guarded_by(x))
#define PT_GUARDED_BY(x) TARVEL_THREAD_ANNOTATION(pt_guarded_by(x))
#define ACQUIRED_BEFORE(...) TARVEL_THREAD_ANNOTATION(acquired_before(__VA_ARGS__))
#define ACQUIRED_AFTER(...) TARVEL_THREAD_ANNOTATION(acquired_after(__VA_ARGS__))
#define REQUIRES(...) TARVEL_THREAD_ANNOTATION(requires_capability(__VA_ARGS__))
#define REQUIRES_SHARED(...) TARVEL_THREAD_ANNOTATION(requires_shared_capability(__VA_ARGS__))
#define ACQUIRE(...) TARVEL_THREAD_ANNOTATION(acquire_capability(__VA_ARGS__))
#define ACQUIRE_SHARED(...) TARVEL_THREAD_ANNOTATION(acquire_shared_capability(__VA_ARGS__))
#define RELEASE(...) TARVEL_THREAD_ANNOTATION(release_capability(__VA_ARGS__))
#define RELEASE_SHARED(...) TARVEL_THREAD_ANNOTATION(release_shared_capability(__VA_ARGS__))
#define TRY_ACQUIRE(...) TARVEL_THREAD_ANNOTATION(try_acquire_capability(__VA_ARGS__))
#define EXCLUDES(...) TARVEL_THREAD_ANNOTATION(locks_excluded(__VA_ARGS__))
#define RETURN_CAPABILITY(x) TARVEL_THREAD_ANNOTATION(lock_returned(x))
#define NO_THREAD_SAFETY_ANALYSIS TARVEL_THREAD_ANNOTATION(no_thread_safety_analysis)

namespace tarvel {

class CAPABILITY("mutex") Mutex {
public:
    void lock() ACQUIRE() { mutex_.lock(); }
    void unlock() RELEASE() { mutex_.unlock(); }
    bool try_lock() TRY_ACQUIRE(true) { return mutex_.try_lock(); }

private:
    friend class Condition;
    std::mutex mutex_;
};

class SCOPED_CAPABILITY Lock {
public:
    explicit Lock(Mutex& mutex) ACQUIRE(mutex) : mutex_(mutex) { mutex_.lock(); }
    ~Lock() RELEASE() { mutex_.unlock(); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

private:
    Mutex& mutex_;
};

// Many readers or one writer.
class CAPABILITY("shared_mutex") SharedMutex {
public:
    void lock() ACQUIRE() { mutex_.lock(); }
    void unlock() RELEASE() { mutex_.unlock(); }
    void lock_shared() ACQUIRE_SHARED() { mutex_.lock_shared(); }
    void unlock_shared() RELEASE_SHARED() { mutex_.unlock_shared(); }

private:
    std::shared_mutex mutex_;
};

class SCOPED_CAPABILITY WriteLock {
public:
    explicit WriteLock(SharedMutex& mutex) ACQUIRE(mutex) : mutex_(mutex) { mutex_.lock(); }
    ~WriteLock() RELEASE() { mutex_.unlock(); }
    WriteLock(const WriteLock&) = delete;
    WriteLock& operator=(const WriteLock&) = delete;

private:
    SharedMutex& mutex_;
};

class SCOPED_CAPABILITY ReadLock {
public:
    explicit ReadLock(SharedMutex& mutex) ACQUIRE_SHARED(mutex) : mutex_(mutex) { mutex_.lock_shared(); }
    ~ReadLock() RELEASE() { mutex_.unlock_shared(); }
    ReadLock(const ReadLock&) = delete;
    ReadLock& operator=(const ReadLock&) = delete;

private:
    SharedMutex& mutex_;
};

// Waits for a change of what a Mutex guards. Test the condition in a loop around Wait: wake-ups may be spurious.
class Condition {
public:
    void Wait(Mutex& mutex) REQUIRES(mutex) {
        std::unique_lock<std::mutex> held(mutex.mutex_, std::adopt_lock);
        condition_.wait(held);
        held.release();
    }

    // False when the time is up.
    bool WaitFor(Mutex& mutex, double seconds) REQUIRES(mutex) {
        std::unique_lock<std::mutex> held(mutex.mutex_, std::adopt_lock);
        auto status = condition_.wait_for(held, std::chrono::duration<double>(seconds));
        held.release();
        return status == std::cv_status::no_timeout;
    }

    void NotifyOne() { condition_.notify_one(); }
    void NotifyAll() { condition_.notify_all(); }

private:
    std::condition_variable condition_;
};

// A flag that threads can wait for. Stays set until cleared.
class Event {
public:
    void Set() {
        Lock lock(lock_);
        set_ = true;
        condition_.NotifyAll();  // under the lock: whoever waited may destroy the event at once
    }

    void Clear() {
        Lock lock(lock_);
        set_ = false;
    }

    bool IsSet() const {
        Lock lock(lock_);
        return set_;
    }

    // Returns whether the event was set; at once when it already is.
    bool Wait(double seconds) {
        Lock lock(lock_);
        auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds);
        while (!set_) {
            double left = std::chrono::duration<double>(end - std::chrono::steady_clock::now()).count();
            if (left <= 0) return false;
            condition_.WaitFor(lock_, left);
        }
        return true;
    }

private:
    mutable Mutex lock_;
    bool set_ GUARDED_BY(lock_) = false;
    Condition condition_;
};

}  // namespace tarvel
