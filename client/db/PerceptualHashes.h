#pragma once

#include <vector>

#include "client/core/Ids.h"
#include "foundation/base/Bytes.h"
#include "foundation/runtime/Sqlite.h"

namespace tarvel::client {

// What files look like: 64-bit hashes, of which similar pictures have similar ones, in a tree that finds those near to
// a given one. Owned by the database and used on its thread.
class PerceptualHashes {
public:
    explicit PerceptualHashes(Sqlite& db) : db_(db) {}

    void AssociateFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes);
    void SetFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes);  // instead of those it has
    bool HasFile(HashId hash_id);                                               // whether similar files are searched
    void DeleteFiles(const std::vector<HashId>& hash_ids);

private:
    int64_t GetId(const Bytes& perceptual_hash);
    void AddLeaf(int64_t id, const Bytes& perceptual_hash);

    Sqlite& db_;
};

}  // namespace tarvel::client
