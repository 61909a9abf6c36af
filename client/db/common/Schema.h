#pragma once

#include <set>
#include <string>
#include <vector>

#include "client/core/Ids.h"
#include "foundation/runtime/database/Sqlite.h"

// Every table of the client's database: their files, names, columns and indexes. Other programs read these files, so
// all of it stays as it is.
//
//     main                client.db            services, file records, counters, stored objects, tag pairs, duplicates
//     external_caches     client.caches.db     counts and copies that searches use; all of it can be made again
//     external_mappings   client.mappings.db   tags on files
//     external_master     client.master.db     what the ids of hashes, tags, texts and URLs stand for

namespace tarvel::client {

struct IndexDefinition {
    std::vector<std::string> columns;
    bool unique = false;
};

struct TableDefinition {
    std::string name;  // begins with its schema, except in the main file
    std::string columns;
    std::vector<IndexDefinition> indexes = {};
    std::string ending = {};  // "WITHOUT ROWID"
    bool is_full_text = false;
};

// Creates the tables that do not exist, and their indexes.
void CreateTables(Sqlite& db, const std::vector<TableDefinition>& tables);
// For a table that is filled before it is indexed.
void CreateTableWithoutIndexes(Sqlite& db, const TableDefinition& table);
void CreateIndexes(Sqlite& db, const TableDefinition& table);
void DropTables(Sqlite& db, const std::vector<TableDefinition>& tables);  // those that exist
// Returns the names of the missing tables, without their schema.
std::set<std::string> GetMissingTables(Sqlite& db, const std::vector<TableDefinition>& tables);

// ---- tables that there are once

const std::vector<TableDefinition>& GetMainTables();
const std::vector<TableDefinition>& GetMasterTables();
const std::vector<TableDefinition>& GetCachesTables();

// ---- tables of one service

struct MappingsTableNames {
    std::string current;
    std::string deleted;
    std::string pending;
    std::string petitioned;
};
MappingsTableNames GenerateMappingsTableNames(ServiceId tag_service_id);
std::vector<TableDefinition> GetMappingsTables(ServiceId tag_service_id);

// Counts of each tag over all files.
std::string GenerateCombinedFilesMappingsCacheTableName(ServiceId tag_service_id);
TableDefinition GetCombinedFilesMappingsCacheTable(ServiceId tag_service_id);

struct RepositoryMasterCacheTableNames {
    std::string hash_id_map;
    std::string tag_id_map;
};
RepositoryMasterCacheTableNames GenerateRepositoryMasterCacheTableNames(ServiceId repository_id);
std::string GenerateRepositoryRepositoryUpdatesTableName(ServiceId repository_id);
std::vector<TableDefinition> GetRepositoryTables(ServiceId repository_id);

// ---- tables of a file service together with a tag service: copies of the mappings of its files, and their counts

struct SpecificMappingsCacheTableNames {
    std::string files;
    std::string current;
    std::string deleted;
    std::string pending;
    std::string ac;  // counts of each tag
};
SpecificMappingsCacheTableNames GenerateSpecificMappingsCacheTableNames(ServiceId file_service_id,
                                                                        ServiceId tag_service_id);
std::vector<TableDefinition> GetSpecificMappingsCacheTables(ServiceId file_service_id, ServiceId tag_service_id);

}  // namespace tarvel::client
