#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client/core/db_actions/TagActions.h"
#include "client/core/tags/TagIndex.h"
#include "client/core/tags/TagSet.h"

namespace tarvel::client {

// Returns the current and pending pairs, sorted and unique. The pointers point into the map.
std::vector<const TagPair*> GetCurrentAndPending(const StatusesToPairs& statuses_to_pairs);

// The siblings of one service: groups of tags that mean the same, each with one ideal tag.
class SiblingGroups {
public:
    // The tag's ideal sibling, which lives as long as the SiblingMaps. Null for an ideal tag and for one without
    // siblings.
    const TagText* FindIdeal(std::string_view tag) const;

    // Every tag in its ideal form.
    TagSet Collapse(const TagSet& tags) const;

    // The tag's whole group, the ideal last; just the tag when it has none.
    std::vector<std::string> GetAll(std::string_view tag) const;

private:
    friend class SiblingMaps;
    enum class Match : uint8_t { UNKNOWN, PASSES, FAILS, HAS_PASSING_SIBLING };
    void FindSiblingsOf(const std::function<bool(std::string_view tag)>& test, std::vector<Match>& matches) const;
    using NumberPairs = std::vector<std::pair<uint32_t, uint32_t>>;  // bad and good tag
    struct Member {
        uint32_t ideal;  // itself for an ideal, and for a tag without siblings
        uint32_t next;   // the next member of the group, in a ring
    };

    SiblingGroups() = default;
    SiblingGroups(const TagIndex& tags, const std::vector<const NumberPairs*>& pairs);
    uint32_t GetIdeal(uint32_t tag);

    const TagIndex* tags_ = nullptr;
    std::vector<Member> members_;  // by the tag's number
};

// The siblings of all tag services, and those of all of them together under "all known tags". Never changes once made.
//
// Stored pairs may contradict each other. Of several pairs for one bad tag, the first in text order counts; a pair that
// would close a cycle does not. Under "all known tags" local services come first, in the given order, and then all
// repositories together.
class SiblingMaps {
public:
    SiblingMaps() = default;
    SiblingMaps(const ServiceKeysToStatusesToPairs& rows, const std::vector<ServiceKey>& local_services,
                const std::vector<ServiceKey>& repositories);
    SiblingMaps(const SiblingMaps&) = delete;
    SiblingMaps& operator=(const SiblingMaps&) = delete;

    const SiblingGroups& Get(const ServiceKey& service_key) const;  // without any siblings for an unknown key
    bool HasPairOf(std::string_view tag) const { return tags_.Find(tag) != TagIndex::NONE; }  // on any service

    // Returns the groups by which searches of a service find tags. "All known tags" shows the tags of each service by
    // the siblings there, which may differ from those of all together, so that searches go by both.
    std::vector<const SiblingGroups*> GetForSearches(const ServiceKey& service_key) const;

    // Returns the tags that fail the test, but have a sibling that passes it in any of the groups. Tests each tag once.
    std::vector<std::string> GetSiblingsOf(const std::vector<const SiblingGroups*>& groups,
                                           const std::function<bool(std::string_view tag)>& test) const;

private:
    TagIndex tags_;
    std::map<ServiceKey, SiblingGroups> services_;
    SiblingGroups none_;
};

}  // namespace tarvel::client
