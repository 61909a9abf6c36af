#pragma once

#include <map>
#include <string>

#include "foundation/base/Mutex.h"

namespace tarvel::client {

// What keeps recurring jobs, such as export folders, from their work, so that each tells the user once while a cause
// lasts. Thread-safe.
class KnownTroubles {
public:
    // Whether the job has this trouble now, and had none or another one the last time. An empty cause: it has none.
    bool IsNew(const std::string& job, const std::string& cause) {
        Lock lock(lock_);
        std::string& last = last_causes_[job];
        const bool is_new = last != cause;
        last = cause;
        return is_new && !cause.empty();
    }

private:
    Mutex lock_;
    std::map<std::string, std::string> last_causes_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client
