#pragma once

#include "foundation/base/Mutex.h"

namespace tarvel::client {

// Guards the bytes of the file store: many readers or one writer, and a waiting writer goes before new readers.
//
// Not re-entrant: a second read lock in the same thread waits for ever once a writer waits. A thread that is shutting
// down gets a ShutdownException instead of the lock. The database's thread never takes it.
class CAPABILITY("file lock") FileRWLock {
public:
    class SCOPED_CAPABILITY Read {
    public:
        explicit Read(FileRWLock& lock) ACQUIRE_SHARED(lock) : lock_(lock) { lock_.LockShared(); }
        ~Read() RELEASE() { lock_.UnlockShared(); }
        Read(const Read&) = delete;
        Read& operator=(const Read&) = delete;

    private:
        FileRWLock& lock_;
    };

    class SCOPED_CAPABILITY Write {
    public:
        explicit Write(FileRWLock& lock) ACQUIRE(lock) : lock_(lock) { lock_.LockExclusive(); }
        ~Write() RELEASE() { lock_.UnlockExclusive(); }
        Write(const Write&) = delete;
        Write& operator=(const Write&) = delete;

    private:
        FileRWLock& lock_;
    };

private:
    void LockShared() ACQUIRE_SHARED();
    void UnlockShared() RELEASE_SHARED();
    void LockExclusive() ACQUIRE();
    void UnlockExclusive() RELEASE();

    Mutex lock_;
    Condition changed_;
    int readers_ GUARDED_BY(lock_) = 0;
    int waiting_writers_ GUARDED_BY(lock_) = 0;
    bool writing_ GUARDED_BY(lock_) = false;
};

}  // namespace tarvel::client
