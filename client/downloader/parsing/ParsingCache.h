#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>

#include "foundation/base/Clock.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

// Texts that were parsed in the last seconds. Parsers look at the same page many times, once for each thing that they
// want of it. Owned by the controller, which cleans it each minute. Any thread may call it.
class ParsingCache {
public:
    using JsonPtr = std::shared_ptr<const JsonValue>;

    // Throws SerialisationException for a text that is no JSON.
    JsonPtr GetJSON(const std::string& text);

    // Forgets what nobody asked for in the last ten seconds.
    void CleanCache();

private:
    struct Entry {
        int64_t last_access;
        JsonPtr parsed;
    };

    void Clean() REQUIRES(lock_);

    Mutex lock_;
    std::unordered_map<std::string, Entry> json_ GUARDED_BY(lock_);
    int64_t next_clean_time_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client
