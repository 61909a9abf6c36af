#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "client/core/tags/TagSet.h"
#include "foundation/base/Bytes.h"

namespace tarvel::client {

// What records, searches and texts ask about siblings: other names of a tag, of which one is the ideal. The
// TagSiblingsManager answers. Any thread may call; every answer comes from memory.
class TagSiblings {
public:
    virtual ~TagSiblings() = default;

    // This counter rises whenever the siblings change. Results cached under an older number are stale.
    virtual uint64_t GetGeneration() const = 0;

    // The tag's ideal sibling, or the tag itself.
    virtual std::string CollapseTag(const ServiceKey& service_key, std::string_view tag) const = 0;
    virtual StatusesToTags CollapseStatusesToTags(const ServiceKey& service_key, const StatusesToTags& tags) const = 0;
    // The tag and everything that it is a sibling of; under "all known tags", on any service.
    virtual std::vector<std::string> GetAllSiblings(const ServiceKey& service_key, std::string_view tag) const = 0;
};

}  // namespace tarvel::client
