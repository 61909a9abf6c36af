#include "client/db/PerceptualHashes.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>

#include "client/db/ScratchFiles.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

namespace {

constexpr int64_t MAX_UNBALANCED_POPULATION = 16;

uint64_t ToNumber(const Bytes& perceptual_hash) {
    uint64_t number = 0;
    if (perceptual_hash.size() != sizeof(number)) throw DataMissing("A perceptual hash has 8 bytes!");
    std::memcpy(&number, perceptual_hash.data(), sizeof(number));
    return number;
}

// Whether the branches of a node differ so much that a search gains from making them anew.
bool IsUnbalanced(int64_t inner, int64_t outer) {
    return inner + outer > MAX_UNBALANCED_POPULATION && std::min(inner, outer) * 2 < std::max(inner, outer);
}

}  // namespace

void PerceptualHashes::AssociateFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes) {
    int64_t new_rows = 0;
    for (const Bytes& perceptual_hash : perceptual_hashes) {
        new_rows += db_.Execute("INSERT OR IGNORE INTO shape_perceptual_hash_map (phash_id, hash_id) VALUES (?, ?);",
                                GetId(perceptual_hash), hash_id);
    }
    if (new_rows > 0) {
        db_.Execute("REPLACE INTO shape_search_cache (hash_id, searched_distance) VALUES (?, NULL);", hash_id);
    }
}

void PerceptualHashes::SetFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes) {
    DeleteFiles({hash_id});
    AssociateFile(hash_id, perceptual_hashes);
}

bool PerceptualHashes::HasFile(HashId hash_id) {
    return db_.QueryOne<int>("SELECT 1 FROM shape_search_cache WHERE hash_id = ?;", hash_id).has_value();
}

int64_t PerceptualHashes::GetId(const Bytes& perceptual_hash) {
    if (auto id =
            db_.QueryOne<int64_t>("SELECT phash_id FROM shape_perceptual_hashes WHERE phash = ?;", perceptual_hash)) {
        return *id;
    }
    ToNumber(perceptual_hash);
    int64_t id = *db_.Insert("INSERT INTO shape_perceptual_hashes (phash) VALUES (?);", perceptual_hash);
    AddLeaf(id, perceptual_hash);
    return id;
}

void PerceptualHashes::AddLeaf(int64_t id, const Bytes& perceptual_hash) {
    const uint64_t number = ToNumber(perceptual_hash);
    std::optional<int64_t> parent_id;
    std::optional<int64_t> next = db_.QueryOne<int64_t>("SELECT phash_id FROM shape_vptree WHERE parent_id IS NULL;");
    bool is_branch_queued = false;
    while (next) {
        int64_t node_id = *next;
        auto row = db_.QueryOne<Bytes, std::optional<int64_t>, std::optional<int64_t>, int64_t, std::optional<int64_t>,
                                int64_t>(
            "SELECT phash, radius, inner_id, inner_population, outer_id, outer_population FROM shape_vptree CROSS JOIN "
            "shape_perceptual_hashes USING (phash_id) WHERE phash_id = ?;",
            node_id);
        if (!row) break;  // a damaged tree: the leaf ends here, and its parent's next rebuild finds it
        auto [phash, radius, inner_id, inner_population, outer_id, outer_population] = *row;
        int64_t distance = std::popcount(ToNumber(phash) ^ number);
        if (!radius || distance <= *radius) {
            next = inner_id;
            ++inner_population;
            if (!inner_id) {
                inner_id = id;
                radius = distance;
            }
        } else {
            next = outer_id;
            ++outer_population;
            if (!outer_id) outer_id = id;
        }
        // The highest such branch includes all below it.
        if (!is_branch_queued && IsUnbalanced(inner_population, outer_population)) {
            db_.Execute("INSERT OR IGNORE INTO shape_maintenance_branch_regen (phash_id) VALUES (?);", node_id);
            is_branch_queued = true;
        }
        db_.Execute(
            "UPDATE shape_vptree SET radius = ?, inner_id = ?, inner_population = ?, outer_id = ?, outer_population = "
            "? "
            "WHERE phash_id = ?;",
            radius, inner_id, inner_population, outer_id, outer_population, node_id);
        parent_id = node_id;
    }
    db_.Execute("INSERT OR REPLACE INTO shape_vptree VALUES (?, ?, NULL, NULL, 0, NULL, 0);", id, parent_id);
}

void PerceptualHashes::DeleteFiles(const std::vector<HashId>& hash_ids) {
    FillScratchFiles(db_, hash_ids);
    std::vector<int64_t> ids = db_.QueryList<int64_t>(
        "SELECT DISTINCT phash_id FROM mem.scratch_files CROSS JOIN shape_perceptual_hash_map USING (hash_id);");
    for (const char* table : {"shape_perceptual_hash_map", "shape_search_cache"}) {
        db_.Execute(std::string("DELETE FROM ") + table + " WHERE hash_id IN (SELECT hash_id FROM mem.scratch_files);");
    }
    // Those that no file has any more leave the tree when it is mended.
    db_.ExecuteMany(
        "INSERT OR IGNORE INTO shape_maintenance_branch_regen (phash_id) SELECT phash_id FROM shape_perceptual_hashes "
        "AS "
        "lost WHERE phash_id = ? AND NOT EXISTS (SELECT 1 FROM shape_perceptual_hash_map AS kept WHERE kept.phash_id = "
        "lost.phash_id);",
        ids);
}

}  // namespace tarvel::client
