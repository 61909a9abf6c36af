#pragma once

#include <cstdint>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/runtime/database/Sqlite.h"
#include "server/db/FileStore.h"
#include "server/db/RepositoryTables.h"

namespace tarvel::server {

struct UpdateFiles {
    std::vector<Hash> hashes;  // definitions first
    size_t num_definition_rows = 0;
    size_t num_content_rows = 0;
};

// Writes what a repository's clients must know of the changes stamped within begin and end, both included, into the
// file store: first the hashes and tags behind the new ids, then the content. Holds one update in memory at a time.
UpdateFiles WriteUpdateFiles(Sqlite& db, const RepositoryTables& tables, const FileStore& files, int64_t begin,
                             int64_t end);

}  // namespace tarvel::server
