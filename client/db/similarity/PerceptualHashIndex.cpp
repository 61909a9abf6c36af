#include "client/db/similarity/PerceptualHashIndex.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <span>

namespace tarvel::client {

namespace {

constexpr int BITS_OF_PART = 13;  // the last part has 12
constexpr uint32_t NUM_VALUES = 1 << BITS_OF_PART;
constexpr int MAX_CHANGED_BITS = 2;  // with more, looking through all hashes is as quick

uint32_t GetPart(uint64_t bits, int part) {
    return (bits >> (part * BITS_OF_PART)) % NUM_VALUES;
}

// What turns one value of a part into those that differ in few bits, the fewest first.
std::vector<uint32_t> MakeChanges() {
    std::vector<uint32_t> changes;
    for (int num_bits = 0; num_bits <= MAX_CHANGED_BITS; ++num_bits) {
        for (uint32_t change = 0; change < NUM_VALUES; ++change) {
            if (std::popcount(change) == num_bits) changes.push_back(change);
        }
    }
    return changes;
}

}  // namespace

PerceptualHashIndex::PerceptualHashIndex(const std::vector<PerceptualHash>& hashes) : ids_(hashes.size()) {
    for (int i = 0; i < NUM_PARTS; ++i) {
        Part& part = parts_[i];
        part.starts.resize(NUM_VALUES + 1);
        for (const PerceptualHash& hash : hashes) ++part.starts[GetPart(hash.bits, i) + 1];
        std::partial_sum(part.starts.begin(), part.starts.end(), part.starts.begin());

        part.hashes.resize(hashes.size());
        std::vector<uint32_t> next = part.starts;
        for (const PerceptualHash& hash : hashes) {
            const uint32_t place = next[GetPart(hash.bits, i)]++;
            part.hashes[place] = hash.bits;
            if (i == 0) ids_[place] = hash.id;
        }
    }
}

int64_t PerceptualHashIndex::GetId(uint64_t bits) const {
    const Part& first = parts_.front();
    const auto found = std::find(first.hashes.begin() + first.starts[GetPart(bits, 0)], first.hashes.end(), bits);
    return ids_[found - first.hashes.begin()];
}

std::vector<std::pair<int64_t, int>> PerceptualHashIndex::Search(uint64_t bits, int max_distance) const {
    std::vector<std::pair<int64_t, int>> found;
    const auto compare = [&](std::span<const uint64_t> hashes) {
        for (uint64_t hash : hashes) {
            if (const int distance = GetDistance(hash, bits); distance <= max_distance) {
                found.emplace_back(GetId(hash), distance);
            }
        }
    };
    const int max_changed_bits = max_distance / NUM_PARTS;
    if (max_changed_bits > MAX_CHANGED_BITS) {
        compare(parts_.front().hashes);
    } else {
        static const std::vector<uint32_t> changes = MakeChanges();
        for (int i = 0; i < NUM_PARTS; ++i) {
            const auto& [starts, hashes] = parts_[i];
            for (uint32_t change : changes) {
                if (std::popcount(change) > max_changed_bits) break;
                const uint32_t value = GetPart(bits, i) ^ change;
                compare({hashes.begin() + starts[value], hashes.begin() + starts[value + 1]});
            }
        }
    }
    for (const PerceptualHash& hash : added_) {
        if (const int distance = GetDistance(hash.bits, bits); distance <= max_distance) {
            found.emplace_back(hash.id, distance);
        }
    }
    return found;
}

}  // namespace tarvel::client
