#include "client/db/SimilarFiles.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <map>
#include <string_view>

#include "foundation/base/Bytes.h"

namespace tarvel::client {

namespace {

uint64_t ToNumber(const Bytes& phash) {
    uint64_t number = 0;
    std::memcpy(&number, phash.data(), std::min(phash.size(), sizeof(number)));
    return number;
}

}  // namespace

std::vector<std::pair<HashId, int>> SimilarFiles::Search(HashId hash_id, int max_distance) {
    std::vector<uint64_t> own;
    for (const Bytes& phash : db_.QueryList<Bytes>(
             "SELECT phash FROM shape_perceptual_hash_map CROSS JOIN shape_perceptual_hashes USING (phash_id) WHERE "
             "hash_id = ?;",
             hash_id)) {
        own.push_back(ToNumber(phash));
    }
    if (own.empty()) return {};

    std::map<int64_t, int> distances;  // by hash
    for (auto&& [phash_id, phash] : db_.Query<int64_t, Bytes>("SELECT phash_id, phash FROM shape_perceptual_hashes;")) {
        int distance = 64;
        for (uint64_t number : own) distance = std::min(distance, std::popcount(number ^ ToNumber(phash)));
        if (distance <= max_distance) distances[phash_id] = distance;
    }
    std::map<HashId, int> files;
    for (auto [phash_id, distance] : distances) {
        for (HashId similar :
             db_.Query<HashId>("SELECT hash_id FROM shape_perceptual_hash_map WHERE phash_id = ?;", phash_id)) {
            auto [file, is_new] = files.emplace(similar, distance);
            file->second = std::min(file->second, distance);
        }
    }
    return {files.begin(), files.end()};
}

}  // namespace tarvel::client
