#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "client/media/lists/Media.h"

namespace tarvel::client {

struct TagTextHash {
    size_t operator()(const TagText& tag) const { return std::hash<std::string_view>()(tag.view()); }
};
using TagCounts = std::unordered_map<TagText, int64_t, TagTextHash>;

// How many of the files have each tag, by the tag's status on the service. With siblings, the tags of a single service
// count as their ideals; those of "all known tags" always do.
std::array<TagCounts, 4> GetMediasTagCount(const std::vector<MediaPtr>& media,
                                           const ServiceKey& tag_service_key = COMBINED_TAG_SERVICE_KEY,
                                           const TagSiblings* siblings = nullptr);

}  // namespace tarvel::client
