#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "foundation/base/model/Mimes.h"
#include "foundation/runtime/database/Sqlite.h"
#include "server/db/MasterDefinitions.h"

namespace tarvel::server {

// The tables of one repository, and the ids under which it names its hashes and tags to its clients: its service ids.
// An id is made when the repository first touches a hash or tag; its timestamp decides which update tells the clients.
// Cheap to make for each action. Used on the database's thread.
//
// Current and deleted rows hold service ids. Pending rows (proposals to add) hold master ids, as the repository may not
// know the tag yet; petitioned rows (proposals to delete) hold the service ids of rows that are current.
class RepositoryTables {
public:
    RepositoryTables(Sqlite& db, MasterDefinitions& definitions, int64_t service_id);

    void Create();
    void Drop();
    // Older servers kept one deleted pair of a bad tag.
    void KeepAllDeletedTagSiblings();

    // These create an id with the timestamp if there is none.
    int64_t GetServiceHashId(int64_t master_hash_id, int64_t timestamp);
    int64_t GetServiceTagId(int64_t master_tag_id, int64_t timestamp);

    std::optional<int64_t> FindServiceHashId(int64_t master_hash_id);
    std::optional<int64_t> FindServiceTagId(int64_t master_tag_id);

    // Throw DataMissing when one has no master id.
    std::vector<int64_t> GetMasterHashIds(const std::vector<int64_t>& service_hash_ids);
    int64_t GetMasterTagId(int64_t service_tag_id);

    // The type of a file that the repository has now.
    std::optional<Mime> GetCurrentFileMime(const Hash& hash);
    // Whether the file store should have the file: one that the repository has, one that is proposed, or an update.
    bool NeedsStoredFile(const Hash& hash);

    const std::string hash_id_map, tag_id_map;
    const std::string current_files, deleted_files, pending_files, petitioned_files, ip_addresses;
    const std::string current_mappings, deleted_mappings, pending_mappings, petitioned_mappings;
    const std::string current_tag_parents, deleted_tag_parents, pending_tag_parents, petitioned_tag_parents;
    const std::string current_tag_siblings, deleted_tag_siblings, pending_tag_siblings, petitioned_tag_siblings;
    const std::string updates;

private:
    void CreateDeletedTagSiblings();

    Sqlite& db_;
    MasterDefinitions& definitions_;
};

}  // namespace tarvel::server
