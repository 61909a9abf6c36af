#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "foundation/base/Clock.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/serialisation/Json.h"
#include "foundation/runtime/threads/MemoryLimit.h"

namespace tarvel::client {

class HtmlDocument;

// Documents that were parsed in the last seconds. Parsers look at the same page many times, once for each thing that
// they want of it. Thread-safe.
class ParsingCache {
public:
    using HtmlPtr = std::shared_ptr<const HtmlDocument>;
    using JsonPtr = std::shared_ptr<const JsonValue>;

    // The cache that formulae use: that of the LargePage on which the calling thread works, else one for all threads,
    // which the controller cleans each minute.
    static ParsingCache& Shared();

    // Throws ParseException for a page that takes too much time or memory.
    HtmlPtr GetSoup(const std::string& text);
    // The result of ParseWebJson. Throws SerialisationException for a text that is not JSON.
    JsonPtr GetJSON(const std::string& text);

    // Forgets what nobody asked for in the last ten seconds.
    void CleanCache();

private:
    struct Entry {
        double last_access = LONG_AGO;  // an uptime
        HtmlPtr html;
        JsonPtr json;
    };

    template <class Pointer, class Parse>
    Pointer Get(const std::string& text, Pointer Entry::* field, const Parse& parse);
    void Clean() REQUIRES(lock_);

    Mutex lock_;
    std::unordered_map<std::string, Entry> entries_ GUARDED_BY(lock_);
    double next_clean_time_ GUARDED_BY(lock_) = LONG_AGO;  // an uptime
};

// Parsers keep one while they work on a page. The documents made of a hostile page take a hundred times its size, so
// large pages wait for one another, across the process, and their documents are not kept for later. Does nothing for a
// usual page, nor inside another one's scope.
class LargePage {
public:
    explicit LargePage(const std::string& text);
    ~LargePage();
    LargePage(const LargePage&) = delete;
    LargePage& operator=(const LargePage&) = delete;

private:
    MemoryLimit::Share share_;
    std::optional<ParsingCache> cache_;
};

}  // namespace tarvel::client
