#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "foundation/base/Bytes.h"
#include "foundation/base/Collections.h"
#include "foundation/network/repository/ContentUpdate.h"
#include "foundation/network/repository/DefinitionsUpdate.h"

namespace tarvel::client {

// The rows of one update file of a repository, which the database takes in pieces over several calls. It goes through
// them in the order of the fields, and each keeps its place. Ids are those of the repository's server. Copies share the
// rows.
//
// Whoever made it keeps it, and leaves it alone while a call runs. A call that fails leaves it as it was.
class RepositoryUpdateRows {
public:
    using Update = repository::ContentUpdate;

    explicit RepositoryUpdateRows(const repository::DefinitionsUpdate& update)
        : hashes({update.GetHashIdsToHashes().begin(), update.GetHashIdsToHashes().end()}),
          tags({update.GetTagIdsToTags().begin(), update.GetTagIdsToTags().end()}) {}
    explicit RepositoryUpdateRows(const Update& update)
        : new_files(update.GetNewFiles()),
          deleted_files(update.GetDeletedFiles()),
          new_mappings(update.GetNewMappings()),
          deleted_mappings(update.GetDeletedMappings()),
          new_parents(update.GetNewTagParents()),
          deleted_parents(update.GetDeletedTagParents()),
          new_siblings(update.GetNewTagSiblings()),
          deleted_siblings(update.GetDeletedTagSiblings()) {}

    // An update without rows is finished from the start, but only a call marks it as processed.
    bool IsFinished() const {
        return hashes.IsFinished() && tags.IsFinished() && new_files.IsFinished() && deleted_files.IsFinished() &&
               new_mappings.IsFinished() && deleted_mappings.IsFinished() && new_parents.IsFinished() &&
               deleted_parents.IsFinished() && new_siblings.IsFinished() && deleted_siblings.IsFinished();
    }

    ItemSource<std::pair<int64_t, Hash>> hashes{{}};
    ItemSource<std::pair<int64_t, std::string>> tags{{}};

    ItemSource<Update::FileRow> new_files{{}};
    ItemSource<Update::HashId> deleted_files{{}};
    MappingSource<Update::TagId, Update::HashId> new_mappings{{}};
    MappingSource<Update::TagId, Update::HashId> deleted_mappings{{}};
    ItemSource<Update::TagPairRow> new_parents{{}};
    ItemSource<Update::TagPairRow> deleted_parents{{}};
    ItemSource<Update::TagPairRow> new_siblings{{}};
    ItemSource<Update::TagPairRow> deleted_siblings{{}};
};

}  // namespace tarvel::client
