#include "client/db/similarity/SimilarityTree.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <deque>
#include <numeric>
#include <random>
#include <tuple>
#include <utility>

#include "foundation/base/Exceptions.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_VIEWPOINTS = 256;
constexpr size_t MAX_SAMPLE = 64;
constexpr int64_t NODES_BETWEEN_PROGRESS = 10000;

// How many hashes there are at each distance from one of them.
class Distances {
public:
    void Add(int distance) { ++numbers_[static_cast<size_t>(distance)]; }

    // The middle distance of the sorted list; of an even number the upper one.
    int GetMedian() const {
        int64_t left = std::accumulate(numbers_.begin(), numbers_.end(), int64_t{0}) / 2;
        size_t distance = 0;
        while (left >= numbers_[distance]) left -= numbers_[distance++];
        return static_cast<int>(distance);
    }

    // Inside and outside of a radius around the median: those at the median go where there are fewer.
    struct Split {
        int radius;
        int64_t inner;
        int64_t outer;
    };
    Split GetSplit() const {
        const int median = GetMedian();
        auto middle = numbers_.begin() + median;
        int64_t below = std::accumulate(numbers_.begin(), middle, int64_t{0});
        int64_t above = std::accumulate(middle + 1, numbers_.end(), int64_t{0});
        if (below <= above) return {median, below + *middle, above};
        return {median - 1, below, above + *middle};
    }

    double GetVariance() const {
        double count = 0, sum = 0, squares = 0;
        for (size_t distance = 0; distance < numbers_.size(); ++distance) {
            auto number = static_cast<double>(numbers_[distance]);
            count += number;
            sum += number * static_cast<double>(distance);
            squares += number * static_cast<double>(distance * distance);
        }
        return count > 0 ? squares / count - (sum / count) * (sum / count) : 0;
    }

private:
    std::array<int64_t, 65> numbers_{};
};

std::mt19937& GetRandom() {
    thread_local std::mt19937 random{std::random_device()()};
    return random;
}

// Takes out the hash that splits the others best into near and far ones, as far as a sample tells.
PerceptualHash TakeRoot(std::vector<PerceptualHash>& hashes) {
    size_t best = 0;
    if (hashes.size() > 1) {
        // The first ones are then a random choice.
        const size_t num_viewpoints = std::min(hashes.size(), MAX_VIEWPOINTS);
        for (size_t i = 0; i < num_viewpoints; ++i) {
            std::swap(hashes[i], hashes[std::uniform_int_distribution<size_t>(i, hashes.size() - 1)(GetRandom())]);
        }
        std::vector<PerceptualHash> sample;
        std::ranges::sample(hashes, std::back_inserter(sample), MAX_SAMPLE, GetRandom());

        std::tuple<int64_t, double, int64_t> best_score{-1, 0, 0};
        for (size_t i = 0; i < num_viewpoints; ++i) {
            Distances distances;
            for (const PerceptualHash& other : sample) {
                if (other.id != hashes[i].id) distances.Add(GetDistance(hashes[i].bits, other.bits));
            }
            auto [radius, inner, outer] = distances.GetSplit();
            int64_t balance = std::min(inner, outer) * 32 / std::max<int64_t>(std::max(inner, outer), 1);
            std::tuple score{balance, distances.GetVariance(), hashes[i].id};
            if (score > best_score) {
                best_score = score;
                best = i;
            }
        }
    }
    PerceptualHash root = hashes[best];
    hashes[best] = hashes.back();
    hashes.pop_back();
    return root;
}

}  // namespace

uint64_t ToBits(const Bytes& perceptual_hash) {
    uint64_t bits = 0;
    if (perceptual_hash.size() != sizeof(bits)) throw DataMissing("A perceptual hash has 8 bytes!");
    std::memcpy(&bits, perceptual_hash.data(), sizeof(bits));
    return bits;
}

std::vector<SimilarityNode> MakeSimilarityTree(std::optional<int64_t> parent_id, std::vector<PerceptualHash> hashes,
                                               const std::function<void(int64_t)>& progress) {
    struct Branch {
        std::optional<int64_t> parent_id;
        PerceptualHash root;
        std::vector<PerceptualHash> others;
    };
    std::vector<SimilarityNode> nodes;
    if (hashes.empty()) return nodes;
    nodes.reserve(hashes.size());
    std::deque<Branch> branches;
    PerceptualHash root = TakeRoot(hashes);
    branches.push_back({parent_id, root, std::move(hashes)});
    while (!branches.empty()) {
        Branch branch = std::move(branches.front());
        branches.pop_front();
        SimilarityNode node{.id = branch.root.id, .parent_id = branch.parent_id};
        if (!branch.others.empty()) {
            Distances distances;
            for (const PerceptualHash& other : branch.others) {
                distances.Add(GetDistance(branch.root.bits, other.bits));
            }
            auto [radius, inner, outer] = distances.GetSplit();
            node.radius = radius;
            node.inner_population = inner;
            node.outer_population = outer;
            auto first_outer = std::ranges::partition(branch.others, [&, most = radius](const PerceptualHash& other) {
                                   return GetDistance(branch.root.bits, other.bits) <= most;
                               }).begin();
            auto add_branch = [&](std::vector<PerceptualHash> part, std::optional<int64_t>& id) {
                if (part.empty()) return;
                PerceptualHash part_root = TakeRoot(part);
                id = part_root.id;
                branches.push_back({node.id, part_root, std::move(part)});
            };
            add_branch({branch.others.begin(), first_outer}, node.inner_id);
            add_branch({first_outer, branch.others.end()}, node.outer_id);
        }
        nodes.push_back(node);
        auto done = static_cast<int64_t>(nodes.size());
        if (progress && done % NODES_BETWEEN_PROGRESS == 0) progress(done);
    }
    return nodes;
}

}  // namespace tarvel::client
