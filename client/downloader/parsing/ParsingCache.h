#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>

#include "foundation/base/Mutex.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

class HtmlDocument;

// Documents that were parsed in the last seconds. Parsers look at the same page many times, once for each thing that
// they want of it. Thread-safe.
class ParsingCache {
public:
    using HtmlPtr = std::shared_ptr<const HtmlDocument>;
    using JsonPtr = std::shared_ptr<const JsonValue>;

    // The cache that all formulae use. The controller cleans it each minute.
    static ParsingCache& Shared();

    // Throws ParseException for a page that takes too much time or memory.
    HtmlPtr GetSoup(const std::string& text);
    // The result of ParseWebJson. Throws SerialisationException for a text that is not JSON.
    JsonPtr GetJSON(const std::string& text);

    // Forgets what nobody asked for in the last ten seconds.
    void CleanCache();

private:
    struct Entry {
        int64_t last_access = 0;
        HtmlPtr html;
        JsonPtr json;
    };

    template <class Pointer, class Parse>
    Pointer Get(const std::string& text, Pointer Entry::* field, const Parse& parse);
    void Clean() REQUIRES(lock_);

    Mutex lock_;
    std::unordered_map<std::string, Entry> entries_ GUARDED_BY(lock_);
    int64_t next_clean_time_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client
