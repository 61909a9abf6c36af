#include "server/db/RepositoryTables.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/database/DatabaseTables.h"

namespace tarvel::server {

RepositoryTables::RepositoryTables(Sqlite& db, MasterDefinitions& definitions, int64_t service_id)
    : hash_id_map("external_master.repository_hash_id_map_" + std::to_string(service_id)),
      tag_id_map("external_master.repository_tag_id_map_" + std::to_string(service_id)),
      current_files("current_files_" + std::to_string(service_id)),
      deleted_files("deleted_files_" + std::to_string(service_id)),
      pending_files("pending_files_" + std::to_string(service_id)),
      petitioned_files("petitioned_files_" + std::to_string(service_id)),
      ip_addresses("ip_addresses_" + std::to_string(service_id)),
      current_mappings("external_mappings.current_mappings_" + std::to_string(service_id)),
      deleted_mappings("external_mappings.deleted_mappings_" + std::to_string(service_id)),
      pending_mappings("external_mappings.pending_mappings_" + std::to_string(service_id)),
      petitioned_mappings("external_mappings.petitioned_mappings_" + std::to_string(service_id)),
      current_tag_parents("current_tag_parents_" + std::to_string(service_id)),
      deleted_tag_parents("deleted_tag_parents_" + std::to_string(service_id)),
      pending_tag_parents("pending_tag_parents_" + std::to_string(service_id)),
      petitioned_tag_parents("petitioned_tag_parents_" + std::to_string(service_id)),
      current_tag_siblings("current_tag_siblings_" + std::to_string(service_id)),
      deleted_tag_siblings("deleted_tag_siblings_" + std::to_string(service_id)),
      pending_tag_siblings("pending_tag_siblings_" + std::to_string(service_id)),
      petitioned_tag_siblings("petitioned_tag_siblings_" + std::to_string(service_id)),
      updates("updates_" + std::to_string(service_id)),
      db_(db),
      definitions_(definitions) {}

void RepositoryTables::Create() {
    auto create = [this](const std::string& table, const std::string& columns) {
        db_.Execute(fmt::format("CREATE TABLE {} ({});", table, columns));
    };
    auto create_without_rowid = [this](const std::string& table, const std::string& columns) {
        db_.Execute(fmt::format("CREATE TABLE {} ({}) WITHOUT ROWID;", table, columns));
    };

    create(hash_id_map,
           "service_hash_id INTEGER PRIMARY KEY, master_hash_id INTEGER UNIQUE, hash_id_timestamp INTEGER");
    CreateIndex(db_, hash_id_map, {"hash_id_timestamp"});
    create(tag_id_map, "service_tag_id INTEGER PRIMARY KEY, master_tag_id INTEGER UNIQUE, tag_id_timestamp INTEGER");
    CreateIndex(db_, tag_id_map, {"tag_id_timestamp"});

    for (const std::string& table : {current_files, deleted_files}) {
        create(table, "service_hash_id INTEGER PRIMARY KEY, account_id INTEGER, file_timestamp INTEGER");
        CreateIndex(db_, table, {"account_id"});
        CreateIndex(db_, table, {"file_timestamp"});
    }
    create(ip_addresses, "master_hash_id INTEGER, ip TEXT, ip_timestamp INTEGER");

    for (const std::string& table : {current_mappings, deleted_mappings}) {
        create_without_rowid(table,
                             "service_tag_id INTEGER, service_hash_id INTEGER, account_id INTEGER, mapping_timestamp "
                             "INTEGER, PRIMARY KEY (service_tag_id, service_hash_id)");
        CreateIndex(db_, table, {"account_id"});
        CreateIndex(db_, table, {"mapping_timestamp"});
    }
    for (const std::string& table : {current_tag_parents, deleted_tag_parents}) {
        create_without_rowid(table,
                             "child_service_tag_id INTEGER, parent_service_tag_id INTEGER, account_id INTEGER, "
                             "parent_timestamp INTEGER, PRIMARY KEY (child_service_tag_id, parent_service_tag_id)");
        CreateIndex(db_, table, {"account_id"});
        CreateIndex(db_, table, {"parent_timestamp"});
    }
    create(current_tag_siblings,
           "bad_service_tag_id INTEGER PRIMARY KEY, good_service_tag_id INTEGER, account_id INTEGER, sibling_timestamp "
           "INTEGER");
    CreateIndex(db_, current_tag_siblings, {"account_id"});
    CreateIndex(db_, current_tag_siblings, {"sibling_timestamp"});
    CreateDeletedTagSiblings();

    // What accounts propose: the columns that name the content, and those of them that an account may use only once.
    struct {
        const std::string& table;
        std::string columns;
        std::string key;
    } proposals[] = {
        {pending_files, "master_hash_id INTEGER", "master_hash_id"},
        {petitioned_files, "service_hash_id INTEGER", "service_hash_id"},
        {pending_mappings, "master_tag_id INTEGER, master_hash_id INTEGER", "master_tag_id, master_hash_id"},
        {petitioned_mappings, "service_tag_id INTEGER, service_hash_id INTEGER", "service_tag_id, service_hash_id"},
        {pending_tag_parents, "child_master_tag_id INTEGER, parent_master_tag_id INTEGER",
         "child_master_tag_id, parent_master_tag_id"},
        {petitioned_tag_parents, "child_service_tag_id INTEGER, parent_service_tag_id INTEGER",
         "child_service_tag_id, parent_service_tag_id"},
        {pending_tag_siblings, "bad_master_tag_id INTEGER, good_master_tag_id INTEGER", "bad_master_tag_id"},
        {petitioned_tag_siblings, "bad_service_tag_id INTEGER, good_service_tag_id INTEGER", "bad_service_tag_id"},
    };
    for (const auto& [table, columns, key] : proposals) {
        create_without_rowid(
            table,
            fmt::format("{}, account_id INTEGER, reason_id INTEGER, PRIMARY KEY ({}, account_id)", columns, key));
        CreateIndex(db_, table, {"account_id", "reason_id"});
    }

    create(updates, "master_hash_id INTEGER PRIMARY KEY");
}

void RepositoryTables::CreateDeletedTagSiblings() {
    db_.Execute(
        fmt::format("CREATE TABLE {} (bad_service_tag_id INTEGER, good_service_tag_id INTEGER, account_id INTEGER, "
                    "sibling_timestamp INTEGER, PRIMARY KEY (bad_service_tag_id, good_service_tag_id)) WITHOUT ROWID;",
                    deleted_tag_siblings));
    CreateIndex(db_, deleted_tag_siblings, {"account_id"});
    CreateIndex(db_, deleted_tag_siblings, {"sibling_timestamp"});
}

void RepositoryTables::KeepAllDeletedTagSiblings() {
    if (db_.QueryOne<int>("SELECT 1 FROM sqlite_master WHERE name = ? AND sql LIKE '%WITHOUT ROWID%';",
                          deleted_tag_siblings)) {
        return;
    }
    const auto rows = db_.QueryList<int64_t, int64_t, int64_t, int64_t>(
        fmt::format("SELECT bad_service_tag_id, good_service_tag_id, account_id, sibling_timestamp FROM {};",
                    deleted_tag_siblings));
    db_.Execute(fmt::format("DROP TABLE {};", deleted_tag_siblings));
    CreateDeletedTagSiblings();
    db_.ExecuteMany(fmt::format("INSERT INTO {} VALUES (?, ?, ?, ?);", deleted_tag_siblings), rows);
}

void RepositoryTables::Drop() {
    for (const std::string& table : {hash_id_map,
                                     tag_id_map,
                                     current_files,
                                     deleted_files,
                                     pending_files,
                                     petitioned_files,
                                     ip_addresses,
                                     current_mappings,
                                     deleted_mappings,
                                     pending_mappings,
                                     petitioned_mappings,
                                     current_tag_parents,
                                     deleted_tag_parents,
                                     pending_tag_parents,
                                     petitioned_tag_parents,
                                     current_tag_siblings,
                                     deleted_tag_siblings,
                                     pending_tag_siblings,
                                     petitioned_tag_siblings,
                                     updates}) {
        db_.Execute(fmt::format("DROP TABLE {};", table));
    }
}

std::optional<int64_t> RepositoryTables::FindServiceHashId(int64_t master_hash_id) {
    return db_.QueryOne<int64_t>(fmt::format("SELECT service_hash_id FROM {} WHERE master_hash_id = ?;", hash_id_map),
                                 master_hash_id);
}

int64_t RepositoryTables::GetServiceHashId(int64_t master_hash_id, int64_t timestamp) {
    if (auto id = FindServiceHashId(master_hash_id)) return *id;
    return *db_.Insert(fmt::format("INSERT INTO {} (master_hash_id, hash_id_timestamp) VALUES (?, ?);", hash_id_map),
                       master_hash_id, timestamp);
}

std::optional<int64_t> RepositoryTables::FindServiceTagId(int64_t master_tag_id) {
    return db_.QueryOne<int64_t>(fmt::format("SELECT service_tag_id FROM {} WHERE master_tag_id = ?;", tag_id_map),
                                 master_tag_id);
}

int64_t RepositoryTables::GetServiceTagId(int64_t master_tag_id, int64_t timestamp) {
    if (auto id = FindServiceTagId(master_tag_id)) return *id;
    return *db_.Insert(fmt::format("INSERT INTO {} (master_tag_id, tag_id_timestamp) VALUES (?, ?);", tag_id_map),
                       master_tag_id, timestamp);
}

std::vector<int64_t> RepositoryTables::GetMasterHashIds(const std::vector<int64_t>& service_hash_ids) {
    auto ids = db_.SelectFromList<int64_t>(
        fmt::format("SELECT master_hash_id FROM {} WHERE service_hash_id IN {{}};", hash_id_map), service_hash_ids);
    if (ids.size() != service_hash_ids.size()) throw DataMissing("Missing master_hash_id map error!");
    return ids;
}

int64_t RepositoryTables::GetMasterTagId(int64_t service_tag_id) {
    auto id = db_.QueryOne<int64_t>(fmt::format("SELECT master_tag_id FROM {} WHERE service_tag_id = ?;", tag_id_map),
                                    service_tag_id);
    if (!id) throw DataMissing("Missing master_tag_id map error!");
    return *id;
}

std::optional<Mime> RepositoryTables::GetCurrentFileMime(const Hash& hash) {
    auto master_hash_id = definitions_.FindMasterHashId(hash);
    if (!master_hash_id) return std::nullopt;
    return db_.QueryOne<Mime>(fmt::format("SELECT mime FROM files_info CROSS JOIN {} USING (master_hash_id) CROSS JOIN "
                                          "{} USING (service_hash_id) WHERE master_hash_id = ?;",
                                          hash_id_map, current_files),
                              *master_hash_id);
}

bool RepositoryTables::NeedsStoredFile(const Hash& hash) {
    auto master_hash_id = definitions_.FindMasterHashId(hash);
    return master_hash_id &&
           db_.QueryOne<int>(
               fmt::format("SELECT 1 FROM (SELECT master_hash_id FROM {} UNION ALL SELECT master_hash_id FROM {} UNION "
                           "ALL SELECT master_hash_id FROM {} CROSS JOIN {} USING (service_hash_id)) WHERE "
                           "master_hash_id = ? LIMIT 1;",
                           updates, pending_files, hash_id_map, current_files),
               *master_hash_id);
}

}  // namespace tarvel::server
