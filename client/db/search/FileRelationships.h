#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "client/db/search/HashIds.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::client {

// What searches ask about duplicates. Relations are between groups of duplicates; a file has those of its group. Used
// on the database's thread.
class FileRelationships {
public:
    explicit FileRelationships(Sqlite& db) : db_(db) {}

    // Returns the files that have relations of this type within the file service (std::nullopt: anywhere), each with
    // the number of related groups, or of other group members for DUPLICATE_MEMBER.
    std::vector<std::pair<HashId, int64_t>> Count(DuplicateType type, std::optional<ServiceId> file_service_id);

    // Returns the files that belong to a duplicate group but are not its king.
    HashIds GetNotBest();

private:
    struct Groups;
    Groups GetGroups(std::optional<ServiceId> file_service_id);

    Sqlite& db_;
};

}  // namespace tarvel::client
