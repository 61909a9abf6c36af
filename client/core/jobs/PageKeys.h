#pragma once

#include <set>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Keys.h"

namespace tarvel::client {

// Which pages of the main window live. A closed page can be opened again for a while; its downloads pause until then.
// Any thread may call it.
class PageKeys {
public:
    Bytes AcquirePageKey() {
        Bytes key = GenerateKey();
        Lock lock(lock_);
        alive_.insert(key);
        return key;
    }
    void ReleasePageKey(const Bytes& key) {
        Lock lock(lock_);
        alive_.erase(key);
        closed_.erase(key);
    }

    void ClosePageKeys(const std::vector<Bytes>& keys) {
        Lock lock(lock_);
        closed_.insert(keys.begin(), keys.end());
    }
    void UnclosePageKeys(const std::vector<Bytes>& keys) {
        Lock lock(lock_);
        for (const Bytes& key : keys) closed_.erase(key);
    }

    bool PageAlive(const Bytes& key) const {
        Lock lock(lock_);
        return alive_.contains(key);
    }
    bool PageClosedButNotDestroyed(const Bytes& key) const {
        Lock lock(lock_);
        return closed_.contains(key);
    }

private:
    mutable Mutex lock_;
    std::set<Bytes> alive_ GUARDED_BY(lock_);
    std::set<Bytes> closed_ GUARDED_BY(lock_);  // some of the living
};

}  // namespace tarvel::client
