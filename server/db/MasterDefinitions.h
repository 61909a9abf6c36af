#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "foundation/base/Bytes.h"
#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::server {

// The hashes, tags and reasons that any repository of the server has met, each under an id of its own: its master id.
// Owned by the database and used on its thread.
class MasterDefinitions {
public:
    explicit MasterDefinitions(Sqlite& db) : db_(db) {}

    void CreateTables();

    // These create an id if there is none. A tag is cleaned first; an empty result throws SizeException.
    int64_t GetMasterHashId(const Hash& hash);
    int64_t GetMasterTagId(const std::string& tag);
    int64_t GetReasonId(const std::string& reason);

    std::optional<int64_t> FindMasterHashId(const Hash& hash);

    // Throw DataMissing for an unknown id.
    Hash GetHash(int64_t master_hash_id);
    std::string GetTag(int64_t master_tag_id);
    std::string GetReason(int64_t reason_id);

private:
    Sqlite& db_;
};

}  // namespace tarvel::server
