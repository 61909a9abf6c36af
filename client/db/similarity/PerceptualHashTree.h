#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "client/db/common/LongJobMessage.h"
#include "client/db/similarity/PerceptualHashIndex.h"
#include "client/db/similarity/SimilarityTree.h"
#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::client {

// A vantage-point tree in the database that holds each distinct perceptual hash once. Owned by PerceptualHashes.
//
// A new hash becomes a leaf. A branch that is unbalanced, or contains a hash that no file uses any more, is queued in
// "shape_maintenance_branch_regen" for MendBranches.
class PerceptualHashTree {
public:
    explicit PerceptualHashTree(Sqlite& db) : db_(db) {}

    void ForgetCached();  // after a rollback

    int64_t GetId(const Bytes& perceptual_hash);       // adds a new hash to the tree
    void DropUnused(const std::vector<int64_t>& ids);  // queues those that no file uses for removal

    // Returns the ids of all hashes within the distance of any given one, each with its smallest distance.
    std::map<int64_t, int> Search(const std::vector<uint64_t>& hashes, int max_distance);

    void MendBranches(LongJobMessage& message);  // rebuilds the queued branches, the biggest first
    void MakeAnew(LongJobMessage& message);      // rebuilds the whole tree

private:
    void AddLeaf(int64_t id, uint64_t bits);
    bool SearchTree(uint64_t bits, int max_distance, std::map<int64_t, int>& distances);
    void MakeIndex();
    std::vector<PerceptualHash> ReadHashes();
    void MendBranch(int64_t top_id, LongJobMessage& message);
    void ReplaceBranch(std::optional<int64_t> parent_id, int64_t old_top_id, std::optional<int64_t> new_top_id,
                       int64_t growth);
    std::optional<int64_t> GetParentId(int64_t id);
    int64_t InsertBranch(std::optional<int64_t> parent_id, std::vector<PerceptualHash> hashes, LongJobMessage& message);

    Sqlite& db_;

    // Searching an index in memory is faster than reading a large part of the tree from the database. It is made once
    // reading the tree has taken about as long as reading all hashes will.
    std::optional<PerceptualHashIndex> index_;
    int64_t num_nodes_read_ = 0;
};

}  // namespace tarvel::client
