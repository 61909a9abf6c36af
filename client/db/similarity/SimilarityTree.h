#pragma once

#include <bit>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "foundation/base/Bytes.h"

namespace tarvel::client {

// What a picture looks like, in 64 bits. Similar pictures differ in few of them.
struct PerceptualHash {
    int64_t id = 0;
    uint64_t bits = 0;
};

uint64_t ToBits(const Bytes& perceptual_hash);  // throws DataMissing unless it has 8 bytes
inline int GetDistance(uint64_t a, uint64_t b) {
    return std::popcount(a ^ b);
}

// A node of a vantage-point tree over the Hamming distance of perceptual hashes. The hashes of the inner branch
// differ from the node's own hash in at most `radius` bits, those of the outer branch in more.
struct SimilarityNode {
    int64_t id = 0;
    std::optional<int64_t> parent_id = {};
    std::optional<int64_t> radius = {};  // none: no branches yet
    std::optional<int64_t> inner_id = {};
    int64_t inner_population = 0;  // nodes in the whole branch
    std::optional<int64_t> outer_id = {};
    int64_t outer_population = 0;
};

// A balanced tree of these hashes, its root first. The progress is called now and then with the number of nodes made.
std::vector<SimilarityNode> MakeSimilarityTree(std::optional<int64_t> parent_id, std::vector<PerceptualHash> hashes,
                                               const std::function<void(int64_t done)>& progress = {});

}  // namespace tarvel::client
