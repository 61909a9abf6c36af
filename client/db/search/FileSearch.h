#pragma once

#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/search/FileRelationships.h"
#include "client/db/search/FilesByTag.h"
#include "client/db/search/HashIds.h"
#include "client/db/similarity/PerceptualHashes.h"
#include "client/media/db_actions/SearchActions.h"
#include "foundation/runtime/database/ActionHandlers.h"

namespace tarvel::client {

// Answers which files a search finds. Owned by the database and used on its thread.
//
// It applies one predicate after another, the cheap and selective ones first, so that the later ones have few files
// left to test.
class FileSearch : FamilyTools {
public:
    FileSearch(const FamilyTools& tools, FilesByTag& tags, PerceptualHashes& perceptual_hashes)
        : FamilyTools(tools), tags_(tags), perceptual_hashes_(perceptual_hashes), relationships_(db_) {}

    void ServeActions(ActionHandlers& actions);

    // Returns nothing when the job is cancelled. A limit without a sort gives a random choice in random order.
    // Otherwise the files are sorted by id, or by their import time in "my files" if the query asks for that.
    std::vector<HashId> Find(const FileQuery& query);

private:
    class Run;
    void SortByArrival(std::vector<HashId>& hash_ids, const MediaSort& sort);

    FilesByTag& tags_;
    PerceptualHashes& perceptual_hashes_;
    FileRelationships relationships_;
};

}  // namespace tarvel::client
