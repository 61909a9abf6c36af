#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "client/core/db_actions/TagActions.h"
#include "client/core/tag_rules/SiblingMaps.h"
#include "client/core/tags/TagIndex.h"

namespace tarvel::client {

// The parents of the tags of one service, as a graph without cycles.
class ParentGraph {
public:
    // The tag's parents, each followed by its own parents, and so on; every tag once.
    std::vector<TagText> GetAncestors(std::string_view tag) const;

private:
    friend class ParentMaps;
    using NumberPairs = std::vector<std::pair<uint32_t, uint32_t>>;  // child and parent
    struct Range {
        uint32_t begin = 0;
        uint32_t end = 0;
    };

    ParentGraph() = default;
    ParentGraph(const TagIndex& tags, const NumberPairs& pairs);
    void DropCycles(const NumberPairs& pairs);

    const TagIndex* tags_ = nullptr;
    std::vector<Range> ranges_;      // of the list below, by the child's number
    std::vector<uint32_t> parents_;  // NONE for a pair that was dropped
};

// The parents of all tag services, and those of all of them together under "all known tags". Never changes once made.
//
// Tags are replaced by their ideal siblings first. Of stored pairs that form a cycle, one is left out:
// the same one at every start.
class ParentMaps {
public:
    using GetSiblings = std::function<std::shared_ptr<const SiblingGroups>(const ServiceKey&)>;

    ParentMaps() = default;
    ParentMaps(const ServiceKeysToStatusesToPairs& rows, const GetSiblings& get_siblings);
    ParentMaps(const ParentMaps&) = delete;
    ParentMaps& operator=(const ParentMaps&) = delete;

    const ParentGraph& Get(const ServiceKey& service_key) const;  // without any parents for an unknown key

private:
    ParentGraph::NumberPairs CollapsePairs(const StatusesToPairs& statuses_to_pairs, const SiblingGroups& siblings);
    bool IsBefore(const std::pair<uint32_t, uint32_t>& a, const std::pair<uint32_t, uint32_t>& b) const;  // by text

    TagIndex tags_;
    std::map<ServiceKey, ParentGraph> services_;
    ParentGraph none_;
};

}  // namespace tarvel::client
