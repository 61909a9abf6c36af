#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "client/db/common/LongJobMessage.h"
#include "client/db/similarity/SimilarityTree.h"
#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::client {

// All distinct perceptual hashes, each once, as a tree in the database. Owned by PerceptualHashes.
//
// A new hash is a new leaf. A branch that grows lopsided, or has a hash that no file uses any more, waits in
// "shape_maintenance_branch_regen" until it is made anew.
class PerceptualHashTree {
public:
    explicit PerceptualHashTree(Sqlite& db) : db_(db) {}

    void ForgetCached();  // after a rollback

    int64_t GetId(const Bytes& perceptual_hash);       // a new one comes into the tree
    void DropUnused(const std::vector<int64_t>& ids);  // those of them that no file has; soon

    // The ids of all hashes within the distance of one of the given ones, with the smallest distance of each.
    std::map<int64_t, int> Search(const std::vector<uint64_t>& hashes, int max_distance);

    void MendBranches(LongJobMessage& message);  // that wait for it, the biggest first
    void MakeAnew(LongJobMessage& message);

private:
    void AddLeaf(int64_t id, uint64_t bits);
    bool SearchTree(uint64_t bits, int max_distance, std::map<int64_t, int>& distances);
    void SearchCopy(uint64_t bits, int max_distance, std::map<int64_t, int>& distances) const;
    void MakeCopy();
    void MendBranch(int64_t top_id, LongJobMessage& message);
    void ReplaceBranch(std::optional<int64_t> parent_id, int64_t old_top_id, std::optional<int64_t> new_top_id,
                       int64_t growth);
    std::optional<int64_t> GetParentId(int64_t id);
    int64_t InsertBranch(std::optional<int64_t> parent_id, std::vector<PerceptualHash> hashes, LongJobMessage& message);

    Sqlite& db_;

    // To look at every hash in memory is quicker than to read a good part of the tree, once they are there. So they are
    // copied when about as much time has gone into reading the tree.
    struct Copy {
        std::vector<uint64_t> bits;
        std::vector<int64_t> ids;
    };
    std::optional<Copy> copy_;
    int64_t num_nodes_read_ = 0;
};

}  // namespace tarvel::client
