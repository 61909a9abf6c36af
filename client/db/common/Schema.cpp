#include "client/db/common/Schema.h"

#include <fmt/format.h>

#include "foundation/runtime/database/DatabaseTables.h"

namespace tarvel::client {

namespace {

// Deleting a service deletes its rows, too, while foreign keys are switched on.
const std::string SERVICE = "service_id INTEGER REFERENCES services ON DELETE CASCADE, ";

std::pair<std::string, std::string> SplitTableName(const std::string& name) {
    size_t dot = name.find('.');
    if (dot == std::string::npos) return {"main", name};
    return {name.substr(0, dot), name.substr(dot + 1)};
}

TableDefinition MakeMappingsTable(std::string name, const std::string& more_columns = "") {
    return {.name = std::move(name),
            .columns = fmt::format("tag_id INTEGER, hash_id INTEGER, {}PRIMARY KEY (tag_id, hash_id)", more_columns),
            .indexes = {{{"hash_id", "tag_id"}, true}},
            .ending = "WITHOUT ROWID"};
}

TableDefinition MakeSpecificMappingsTable(std::string name) {
    return {.name = std::move(name),
            .columns = "hash_id INTEGER, tag_id INTEGER, PRIMARY KEY (hash_id, tag_id)",
            .indexes = {{{"tag_id", "hash_id"}, true}},
            .ending = "WITHOUT ROWID"};
}

TableDefinition MakeCountsTable(std::string name) {
    return {.name = std::move(name),
            .columns = "tag_id INTEGER PRIMARY KEY, current_count INTEGER, pending_count INTEGER"};
}

}  // namespace

// ---- making tables

void CreateTableWithoutIndexes(Sqlite& db, const TableDefinition& table) {
    db.Execute(fmt::format("{}{}{} ({}) {};",
                           table.is_full_text ? "CREATE VIRTUAL TABLE IF NOT EXISTS " : "CREATE TABLE IF NOT EXISTS ",
                           table.name, table.is_full_text ? " USING fts4" : "", table.columns, table.ending));
}

void CreateIndexes(Sqlite& db, const TableDefinition& table) {
    for (const auto& index : table.indexes) CreateIndex(db, table.name, index.columns, index.unique);
}

void CreateTables(Sqlite& db, const std::vector<TableDefinition>& tables) {
    for (const auto& table : tables) {
        CreateTableWithoutIndexes(db, table);
        CreateIndexes(db, table);
    }
}

void DropTables(Sqlite& db, const std::vector<TableDefinition>& tables) {
    for (const auto& table : tables) db.Execute(fmt::format("DROP TABLE IF EXISTS {};", table.name));
}

std::set<std::string> GetMissingTables(Sqlite& db, const std::vector<TableDefinition>& tables) {
    std::set<std::string> missing;
    for (const auto& table : tables) {
        auto [schema, name] = SplitTableName(table.name);
        if (!db.QueryOne<int>(fmt::format("SELECT 1 FROM {}.sqlite_master WHERE type = 'table' AND name = ?;", schema),
                              name)) {
            missing.insert(name);
        }
    }
    return missing;
}

// ---- tables that there are once

const std::vector<TableDefinition>& GetMainTables() {
    static const std::vector<TableDefinition> tables = {
        {"services",
         "service_id INTEGER PRIMARY KEY AUTOINCREMENT, service_key BLOB_BYTES UNIQUE, service_type INTEGER, name "
         "TEXT, dictionary_string TEXT"},

        // Files.
        {"current_files",
         SERVICE + "hash_id INTEGER, timestamp INTEGER, PRIMARY KEY (service_id, hash_id)",
         {{{"timestamp"}}}},
        {"deleted_files", SERVICE + "hash_id INTEGER, PRIMARY KEY (service_id, hash_id)"},
        {"files_to_delete", "hash_id INTEGER PRIMARY KEY"},  // from the drives
        {"file_transfers", SERVICE + "hash_id INTEGER, PRIMARY KEY (service_id, hash_id)", {{{"hash_id"}}}},
        {"file_petitions",
         SERVICE + "hash_id INTEGER, reason_id INTEGER, PRIMARY KEY (service_id, hash_id, reason_id)",
         {{{"hash_id"}}}},
        {"files_info",
         "hash_id INTEGER PRIMARY KEY, size INTEGER, mime INTEGER, width INTEGER, height INTEGER, duration INTEGER, "
         "num_frames INTEGER, has_audio INTEGER_BOOLEAN, num_words INTEGER",
         {{{"size"}}, {{"mime"}}, {{"width"}}, {{"height"}}, {{"duration"}}, {{"num_frames"}}}},
        {"file_inbox", "hash_id INTEGER PRIMARY KEY"},
        {"file_modified_timestamps",
         "hash_id INTEGER PRIMARY KEY, file_modified_timestamp INTEGER",
         {{{"file_modified_timestamp"}}}},
        {"file_notes", "hash_id INTEGER PRIMARY KEY, notes TEXT"},
        {"file_viewing_stats",
         "hash_id INTEGER PRIMARY KEY, preview_views INTEGER, preview_viewtime INTEGER, media_views INTEGER, "
         "media_viewtime INTEGER",
         {{{"preview_views"}}, {{"preview_viewtime"}}, {{"media_views"}}, {{"media_viewtime"}}}},
        {"local_file_deletion_reasons", "hash_id INTEGER PRIMARY KEY, reason_id INTEGER"},
        {"local_ratings",
         SERVICE + "hash_id INTEGER, rating REAL, PRIMARY KEY (service_id, hash_id)",
         {{{"hash_id"}}, {{"rating"}}}},
        {"remote_ratings",
         SERVICE + "hash_id INTEGER, count INTEGER, rating REAL, score REAL, PRIMARY KEY (service_id, hash_id)",
         {{{"hash_id"}}, {{"rating"}}, {{"score"}}}},
        {"remote_thumbnails", "service_id INTEGER, hash_id INTEGER, PRIMARY KEY (service_id, hash_id)"},
        {"url_map", "hash_id INTEGER, url_id INTEGER, PRIMARY KEY (hash_id, url_id)", {{{"url_id"}}}},

        // Services.
        {"service_info", SERVICE + "info_type INTEGER, info INTEGER, PRIMARY KEY (service_id, info_type)"},
        {"service_filenames", SERVICE + "hash_id INTEGER, filename TEXT, PRIMARY KEY (service_id, hash_id)"},
        {"service_directories",
         SERVICE + "directory_id INTEGER, num_files INTEGER, total_size INTEGER, note TEXT, PRIMARY KEY (service_id, "
                   "directory_id)"},
        {"service_directory_file_map",
         SERVICE + "directory_id INTEGER, hash_id INTEGER, PRIMARY KEY (service_id, directory_id, hash_id)"},

        // Tags.
        {"recent_tags", SERVICE + "tag_id INTEGER, timestamp INTEGER, PRIMARY KEY (service_id, tag_id)"},
        {"tag_censorship",
         "service_id INTEGER PRIMARY KEY REFERENCES services ON DELETE CASCADE, blacklist INTEGER_BOOLEAN, tags "
         "TEXT_YAML"},
        {"tag_parents", SERVICE +
                            "child_tag_id INTEGER, parent_tag_id INTEGER, status INTEGER, PRIMARY KEY (service_id, "
                            "child_tag_id, parent_tag_id, status)"},
        {"tag_parent_petitions",
         SERVICE + "child_tag_id INTEGER, parent_tag_id INTEGER, status INTEGER, reason_id INTEGER, PRIMARY KEY "
                   "(service_id, child_tag_id, parent_tag_id, status)"},
        {"tag_siblings",
         SERVICE + "bad_tag_id INTEGER, good_tag_id INTEGER, status INTEGER, PRIMARY KEY (service_id, bad_tag_id, "
                   "status)"},
        {"tag_sibling_petitions",
         SERVICE + "bad_tag_id INTEGER, good_tag_id INTEGER, status INTEGER, reason_id INTEGER, PRIMARY KEY "
                   "(service_id, bad_tag_id, status)"},

        // Duplicates.
        {"duplicate_files", "media_id INTEGER PRIMARY KEY, king_hash_id INTEGER UNIQUE"},
        {"duplicate_file_members", "media_id INTEGER, hash_id INTEGER UNIQUE, PRIMARY KEY (media_id, hash_id)"},
        {"alternate_file_groups", "alternates_group_id INTEGER PRIMARY KEY"},
        {"alternate_file_group_members",
         "alternates_group_id INTEGER, media_id INTEGER UNIQUE, PRIMARY KEY (alternates_group_id, media_id)"},
        {"duplicate_false_positives",
         "smaller_alternates_group_id INTEGER, larger_alternates_group_id INTEGER, PRIMARY KEY "
         "(smaller_alternates_group_id, larger_alternates_group_id)",
         {{{"larger_alternates_group_id", "smaller_alternates_group_id"}, true}}},
        {"potential_duplicate_pairs",
         "smaller_media_id INTEGER, larger_media_id INTEGER, distance INTEGER, PRIMARY KEY (smaller_media_id, "
         "larger_media_id)",
         {{{"larger_media_id", "smaller_media_id"}, true}}},
        {"confirmed_alternate_pairs",
         "smaller_media_id INTEGER, larger_media_id INTEGER, PRIMARY KEY (smaller_media_id, larger_media_id)",
         {{{"larger_media_id", "smaller_media_id"}, true}}},

        // Folders of the file store.
        {"client_files_locations", "prefix TEXT, location TEXT"},
        {"ideal_client_files_locations", "location TEXT, weight INTEGER"},
        {"ideal_thumbnail_override_location", "location TEXT"},

        // Stored objects.
        {"json_dumps", "dump_type INTEGER PRIMARY KEY, version INTEGER, dump BLOB_BYTES"},
        {"json_dumps_named",
         "dump_type INTEGER, dump_name TEXT, version INTEGER, timestamp INTEGER, dump BLOB_BYTES, PRIMARY KEY "
         "(dump_type, dump_name, timestamp)"},
        {"json_dict", "name TEXT PRIMARY KEY, dump BLOB_BYTES"},
        {"yaml_dumps", "dump_type INTEGER, dump_name TEXT, dump TEXT_YAML, PRIMARY KEY (dump_type, dump_name)"},
        {"options", "options TEXT_YAML"},

        // Upkeep.
        {"analyze_timestamps", "name TEXT, num_rows INTEGER, timestamp INTEGER"},
        {"vacuum_timestamps", "name TEXT, timestamp INTEGER"},
        {"last_shutdown_work_time", "last_shutdown_work_time INTEGER"},
        {"statuses", "status_id INTEGER PRIMARY KEY, status TEXT UNIQUE"},
        {"version", "version INTEGER"},
    };
    return tables;
}

const std::vector<TableDefinition>& GetMasterTables() {
    static const std::vector<TableDefinition> tables = {
        {"external_master.hashes", "hash_id INTEGER PRIMARY KEY, hash BLOB_BYTES UNIQUE"},
        {"external_master.local_hashes",
         "hash_id INTEGER PRIMARY KEY, md5 BLOB_BYTES, sha1 BLOB_BYTES, sha512 BLOB_BYTES",
         {{{"md5"}}, {{"sha1"}}, {{"sha512"}}}},
        {"external_master.namespaces", "namespace_id INTEGER PRIMARY KEY, namespace TEXT UNIQUE"},
        {"external_master.subtags", "subtag_id INTEGER PRIMARY KEY, subtag TEXT UNIQUE"},
        {.name = "external_master.subtags_fts4", .columns = "subtag", .is_full_text = true},
        {"external_master.tags",
         "tag_id INTEGER PRIMARY KEY, namespace_id INTEGER, subtag_id INTEGER",
         {{{"subtag_id", "namespace_id"}}}},
        {"external_master.texts", "text_id INTEGER PRIMARY KEY, text TEXT UNIQUE"},
        {"external_master.urls", "url_id INTEGER PRIMARY KEY, domain TEXT, url TEXT UNIQUE", {{{"domain"}}}},
    };
    return tables;
}

const std::vector<TableDefinition>& GetCachesTables() {
    static const std::vector<TableDefinition> tables = {
        {"external_caches.file_maintenance_jobs",
         "hash_id INTEGER, job_type INTEGER, time_can_start INTEGER, PRIMARY KEY (hash_id, job_type)"},
        {"external_caches.shape_perceptual_hashes", "phash_id INTEGER PRIMARY KEY, phash BLOB_BYTES UNIQUE"},
        {"external_caches.shape_perceptual_hash_map",
         "phash_id INTEGER, hash_id INTEGER, PRIMARY KEY (phash_id, hash_id)",
         {{{"hash_id"}}}},
        {"external_caches.shape_vptree",
         "phash_id INTEGER PRIMARY KEY, parent_id INTEGER, radius INTEGER, inner_id INTEGER, inner_population INTEGER, "
         "outer_id INTEGER, outer_population INTEGER",
         {{{"parent_id"}}}},
        {"external_caches.shape_maintenance_branch_regen", "phash_id INTEGER PRIMARY KEY"},
        {"external_caches.shape_search_cache", "hash_id INTEGER PRIMARY KEY, searched_distance INTEGER"},
        {"external_caches.integer_subtags",
         "subtag_id INTEGER PRIMARY KEY, integer_subtag INTEGER",
         {{{"integer_subtag"}}}},
        {"external_caches.local_tags_cache", "tag_id INTEGER PRIMARY KEY, tag TEXT UNIQUE"},
    };
    return tables;
}

// ---- tables of one service

MappingsTableNames GenerateMappingsTableNames(ServiceId tag_service_id) {
    std::string id = std::to_string(tag_service_id);
    return {"external_mappings.current_mappings_" + id, "external_mappings.deleted_mappings_" + id,
            "external_mappings.pending_mappings_" + id, "external_mappings.petitioned_mappings_" + id};
}

std::vector<TableDefinition> GetMappingsTables(ServiceId tag_service_id) {
    MappingsTableNames names = GenerateMappingsTableNames(tag_service_id);
    return {MakeMappingsTable(names.current), MakeMappingsTable(names.deleted), MakeMappingsTable(names.pending),
            MakeMappingsTable(names.petitioned, "reason_id INTEGER, ")};
}

std::string GenerateCombinedFilesMappingsCacheTableName(ServiceId tag_service_id) {
    return "external_caches.combined_files_ac_cache_" + std::to_string(tag_service_id);
}

TableDefinition GetCombinedFilesMappingsCacheTable(ServiceId tag_service_id) {
    return MakeCountsTable(GenerateCombinedFilesMappingsCacheTableName(tag_service_id));
}

RepositoryMasterCacheTableNames GenerateRepositoryMasterCacheTableNames(ServiceId repository_id) {
    std::string id = std::to_string(repository_id);
    return {"external_master.repository_hash_id_map_" + id, "external_master.repository_tag_id_map_" + id};
}

std::string GenerateRepositoryRepositoryUpdatesTableName(ServiceId repository_id) {
    return "repository_updates_" + std::to_string(repository_id);
}

std::vector<TableDefinition> GetRepositoryTables(ServiceId repository_id) {
    RepositoryMasterCacheTableNames names = GenerateRepositoryMasterCacheTableNames(repository_id);
    return {{GenerateRepositoryRepositoryUpdatesTableName(repository_id),
             "update_index INTEGER, hash_id INTEGER, processed INTEGER_BOOLEAN, PRIMARY KEY (update_index, hash_id)",
             {{{"hash_id"}}}},
            {names.hash_id_map, "service_hash_id INTEGER PRIMARY KEY, hash_id INTEGER"},
            {names.tag_id_map, "service_tag_id INTEGER PRIMARY KEY, tag_id INTEGER"}};
}

// ---- tables of a file service together with a tag service

SpecificMappingsCacheTableNames GenerateSpecificMappingsCacheTableNames(ServiceId file_service_id,
                                                                        ServiceId tag_service_id) {
    std::string ids = fmt::format("{}_{}", file_service_id, tag_service_id);
    return {"external_caches.specific_files_cache_" + ids, "external_caches.specific_current_mappings_cache_" + ids,
            "external_caches.specific_deleted_mappings_cache_" + ids,
            "external_caches.specific_pending_mappings_cache_" + ids, "external_caches.specific_ac_cache_" + ids};
}

std::vector<TableDefinition> GetSpecificMappingsCacheTables(ServiceId file_service_id, ServiceId tag_service_id) {
    SpecificMappingsCacheTableNames names = GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id);
    return {{names.files, "hash_id INTEGER PRIMARY KEY"},
            MakeSpecificMappingsTable(names.current),
            MakeSpecificMappingsTable(names.deleted),
            MakeSpecificMappingsTable(names.pending),
            MakeCountsTable(names.ac)};
}

}  // namespace tarvel::client
