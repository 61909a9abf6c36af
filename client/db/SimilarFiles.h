#pragma once

#include <utility>
#include <vector>

#include "client/core/Ids.h"
#include "foundation/runtime/Sqlite.h"

namespace tarvel::client {

// Finds pictures that look alike: those whose perceptual hashes, of 64 bits, differ in few bits. Owned by the database
// and used on its thread.
class SimilarFiles {
public:
    explicit SimilarFiles(Sqlite& db) : db_(db) {}

    // The files within the distance, each with its smallest one; the file itself too. None for a file without hashes.
    std::vector<std::pair<HashId, int>> Search(HashId hash_id, int max_distance);

private:
    Sqlite& db_;
};

}  // namespace tarvel::client
