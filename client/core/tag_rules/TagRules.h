#pragma once

#include <set>
#include <string>

#include "foundation/base/Bytes.h"

namespace tarvel::client {

// What importers ask before they write tags to a service: the rules between its tags, and which tags it has. The
// managers of siblings, parents and censorship and the database answer. Never called with a lock held.
class TagRules {
public:
    using Tags = std::set<std::string>;

    virtual ~TagRules() = default;

    virtual Tags CollapseTags(const ServiceKey& service_key, const Tags& tags) const = 0;  // to their ideal siblings
    virtual Tags ExpandTags(const ServiceKey& service_key, const Tags& tags) const = 0;    // with all their parents
    virtual Tags FilterCensoredTags(const ServiceKey& service_key, const Tags& tags) const = 0;
    virtual Tags FilterExistingTags(const ServiceKey& service_key, const Tags& tags) const = 0;  // those some file has
};

}  // namespace tarvel::client
