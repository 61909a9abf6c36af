#pragma once

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "client/db/similarity/SimilarityTree.h"

namespace tarvel::client {

// Perceptual hashes in memory, each of which is there once.
//
// When two hashes differ in at most d bits, one of their five parts differs in at most d / 5. So a search for a small
// distance compares only the hashes that have such a part: one in 1,600 for up to 4 bits, one in 120 for up to 9. Not
// thread-safe.
class PerceptualHashIndex {
public:
    explicit PerceptualHashIndex(const std::vector<PerceptualHash>& hashes);

    // Each search compares all added hashes, so make a new index once there are many.
    void Add(PerceptualHash hash) { added_.push_back(hash); }
    size_t GetNumAdded() const { return added_.size(); }

    // Returns the ids of the hashes within the distance, some of them more than once, each with its distance.
    std::vector<std::pair<int64_t, int>> Search(uint64_t bits, int max_distance) const;

private:
    static constexpr int NUM_PARTS = 5;
    struct Part {
        std::vector<uint32_t> starts;  // where the hashes with each value of this part begin
        std::vector<uint64_t> hashes;  // all, sorted by this part
    };

    int64_t GetId(uint64_t bits) const;

    std::array<Part, NUM_PARTS> parts_;
    std::vector<int64_t> ids_;  // in the order of the first part
    std::vector<PerceptualHash> added_;
};

}  // namespace tarvel::client
