#include "client/db/tags/Mappings.h"

#include <algorithm>
#include <span>

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/db/common/LongJobMessage.h"
#include "client/db/common/ScratchFiles.h"
#include "client/media/db_actions/MaintenanceActions.h"

namespace tarvel::client {

namespace {

constexpr size_t TAGS_AT_ONCE = 1000;

constexpr ContentStatus COPIED_STATUSES[] = {CONTENT_STATUS_CURRENT, CONTENT_STATUS_DELETED, CONTENT_STATUS_PENDING};

// Returns the name of the table for a status, from the names of a tag service's tables or of a file service's caches.
template <class Names>
const std::string& GetTable(const Names& names, ContentStatus status) {
    switch (status) {
        case CONTENT_STATUS_CURRENT:
            return names.current;
        case CONTENT_STATUS_DELETED:
            return names.deleted;
        default:
            return names.pending;
    }
}

ServiceInfo GetCounter(ContentStatus status) {
    switch (status) {
        case CONTENT_STATUS_CURRENT:
            return SERVICE_INFO_NUM_MAPPINGS;
        case CONTENT_STATUS_DELETED:
            return SERVICE_INFO_NUM_DELETED_MAPPINGS;
        default:
            return SERVICE_INFO_NUM_PENDING_MAPPINGS;
    }
}

bool IsCounted(ContentStatus status) {
    return status != CONTENT_STATUS_DELETED;
}

// Names those of the mappings in a table whose files are on the file service.
std::string JoinFiles(const char* mappings, ServiceId file_service_id, ServiceId tag_service_id) {
    return fmt::format("{} CROSS JOIN {} USING (hash_id)", mappings,
                       GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id).files);
}

// Selects the mappings of the files in mem.scratch_files. Changing a large table in the order of its tags takes half
// the time of an order by files: it turns to each page of the index by tags once.
std::string SelectThoseOfScratchFiles(const std::string& table) {
    return fmt::format(
        "SELECT tag_id, hash_id FROM mem.scratch_files CROSS JOIN {} USING (hash_id) ORDER BY tag_id, hash_id;", table);
}

}  // namespace

void Mappings::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::regenerate_ac_cache, [this] { RegenerateCaches(true); });
}

// ---- changes of mappings

void Mappings::UpdateMappings(ServiceId tag_service_id, const MappingsChanges& changes) {
    const MappingsTableNames tables = GenerateMappingsTableNames(tag_service_id);
    if (!changes.add.empty()) {
        const ScratchTable given = FillGivenMappings(changes.add);
        Remove(given, tag_service_id, CONTENT_STATUS_DELETED);
        Remove(given, tag_service_id, CONTENT_STATUS_PENDING);
        Insert(given, tag_service_id, CONTENT_STATUS_CURRENT);
    }
    if (!changes.remove.empty()) {
        const ScratchTable given = FillGivenMappings(changes.remove);
        Remove(given, tag_service_id, CONTENT_STATUS_CURRENT);
        RemovePetitions(given, tag_service_id);
        Insert(given, tag_service_id, CONTENT_STATUS_DELETED);
    }
    if (!changes.pend.empty()) {
        const ScratchTable given = FillGivenMappings(changes.pend);
        db_.Execute(
            fmt::format("DELETE FROM {0} WHERE EXISTS (SELECT 1 FROM {1} AS other WHERE other.tag_id = "
                        "{0}.tag_id AND other.hash_id = {0}.hash_id);",
                        given.name, tables.current));
        Insert(given, tag_service_id, CONTENT_STATUS_PENDING);
    }
    if (!changes.rescind_pend.empty()) {
        Remove(FillGivenMappings(changes.rescind_pend), tag_service_id, CONTENT_STATUS_PENDING);
    }
    for (const auto& [tag_id, hash_ids, reason_id] : changes.petition) {
        const ScratchTable given = FillGivenMappings({{tag_id, hash_ids}});
        int64_t inserted = db_.Execute(
            fmt::format("INSERT OR IGNORE INTO {} (tag_id, hash_id, reason_id) SELECT tag_id, hash_id, ? FROM {};",
                        tables.petitioned, given.name),
            reason_id);
        counters_.Add(tag_service_id, SERVICE_INFO_NUM_PETITIONED_MAPPINGS, inserted);
    }
    if (!changes.rescind_petition.empty()) {
        RemovePetitions(FillGivenMappings(changes.rescind_petition), tag_service_id);
    }
}

void Mappings::ForgetDeleted(ServiceId tag_service_id, const std::vector<MappingsChanges::Mapping>& mappings) {
    Remove(FillGivenMappings(mappings), tag_service_id, CONTENT_STATUS_DELETED);
}

void Mappings::CreateScratchTables() {
    for (const char* table : {"mem.given_mappings", "mem.changed_mappings"}) {
        db_.Execute(
            fmt::format("CREATE TABLE IF NOT EXISTS {} (tag_id INTEGER, hash_id INTEGER, PRIMARY KEY (tag_id, "
                        "hash_id)) WITHOUT ROWID;",
                        table));
    }
    db_.Execute("CREATE TABLE IF NOT EXISTS mem.changed_tags (tag_id INTEGER PRIMARY KEY, number INTEGER);");
}

Mappings::ScratchTable Mappings::FillGivenMappings(const std::vector<MappingsChanges::Mapping>& mappings) {
    std::vector<std::pair<TagId, HashId>> rows;
    for (const auto& [tag_id, hash_ids] : mappings) {
        for (HashId hash_id : hash_ids) rows.emplace_back(tag_id, hash_id);
    }
    CreateScratchTables();
    db_.Execute("DELETE FROM mem.given_mappings;");
    return {"mem.given_mappings",
            db_.ExecuteMany("INSERT OR IGNORE INTO mem.given_mappings (tag_id, hash_id) VALUES (?, ?);", rows)};
}

Mappings::ScratchTable Mappings::FillChangedMappings(const std::string& select) {
    CreateScratchTables();
    db_.Execute("DELETE FROM mem.changed_mappings;");
    return {"mem.changed_mappings", db_.Execute("INSERT INTO mem.changed_mappings (tag_id, hash_id) " + select)};
}

Mappings::ScratchTable Mappings::FillChangedTags(const std::string& mappings) {
    CreateScratchTables();
    db_.Execute("DELETE FROM mem.changed_tags;");
    return {"mem.changed_tags",
            db_.Execute(fmt::format(
                "INSERT INTO mem.changed_tags (tag_id, number) SELECT tag_id, count(*) FROM {} GROUP BY tag_id;",
                mappings))};
}

void Mappings::Insert(const ScratchTable& given, ServiceId tag_service_id, ContentStatus status) {
    const std::string table = GetTable(GenerateMappingsTableNames(tag_service_id), status);
    const ScratchTable changed = FillChangedMappings(
        fmt::format("SELECT tag_id, hash_id FROM {} AS given WHERE NOT EXISTS (SELECT 1 FROM {} AS other WHERE "
                    "other.tag_id = given.tag_id AND other.hash_id = given.hash_id);",
                    given.name, table));
    if (changed.num_rows == 0) return;
    if (IsCounted(status)) {
        const ScratchTable tags = FillChangedTags(changed.name);
        if (status == CONTENT_STATUS_CURRENT) AddToTagsAndFiles(changed, tags, tag_service_id, 1);
        AddToCounts(GenerateCombinedFilesMappingsCacheTableName(tag_service_id), tags, status, 1);
    }
    int64_t inserted = db_.Execute(
        fmt::format("INSERT INTO {} (tag_id, hash_id) SELECT tag_id, hash_id FROM {};", table, changed.name));
    counters_.Add(tag_service_id, GetCounter(status), inserted);
    for (ServiceId file_service_id : services_.GetCachedFileServiceIds()) {
        InsertIntoCaches(JoinFiles(changed.name, file_service_id, tag_service_id), file_service_id, tag_service_id,
                         status);
    }
}

void Mappings::Remove(const ScratchTable& given, ServiceId tag_service_id, ContentStatus status) {
    const std::string table = GetTable(GenerateMappingsTableNames(tag_service_id), status);
    const ScratchTable changed = FillChangedMappings(
        fmt::format("SELECT tag_id, hash_id FROM {} CROSS JOIN {} USING (tag_id, hash_id);", given.name, table));
    if (changed.num_rows == 0) return;
    counters_.Add(tag_service_id, GetCounter(status), -DeleteFrom(table, changed));
    if (IsCounted(status)) {
        const ScratchTable tags = FillChangedTags(changed.name);
        AddToCounts(GenerateCombinedFilesMappingsCacheTableName(tag_service_id), tags, status, -1);
        if (status == CONTENT_STATUS_CURRENT) AddToTagsAndFiles(changed, tags, tag_service_id, -1);
    }
    for (ServiceId file_service_id : services_.GetCachedFileServiceIds()) {
        RemoveFromCaches(changed, JoinFiles(changed.name, file_service_id, tag_service_id), file_service_id,
                         tag_service_id, status);
    }
}

void Mappings::RemovePetitions(const ScratchTable& given, ServiceId tag_service_id) {
    int64_t removed = DeleteFrom(GenerateMappingsTableNames(tag_service_id).petitioned, given);
    counters_.Add(tag_service_id, SERVICE_INFO_NUM_PETITIONED_MAPPINGS, -removed);
}

void Mappings::InsertIntoCaches(const std::string& mappings, ServiceId file_service_id, ServiceId tag_service_id,
                                ContentStatus status) {
    SpecificMappingsCacheTableNames names = GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id);
    if (IsCounted(status)) {
        const ScratchTable tags = FillChangedTags(mappings);
        if (tags.num_rows == 0) return;
        AddToCounts(names.ac, tags, status, 1);
        if (status == CONTENT_STATUS_CURRENT && IsAllLocalFiles(file_service_id)) AddLocalTags(tags);
    }
    db_.Execute(fmt::format("INSERT OR IGNORE INTO {} (hash_id, tag_id) SELECT hash_id, tag_id FROM {};",
                            GetTable(names, status), mappings));
}

void Mappings::RemoveFromCaches(const ScratchTable& changed, const std::string& mappings, ServiceId file_service_id,
                                ServiceId tag_service_id, ContentStatus status) {
    SpecificMappingsCacheTableNames names = GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id);
    if (IsCounted(status)) {
        const ScratchTable tags = FillChangedTags(mappings);
        if (tags.num_rows == 0) return;
        AddToCounts(names.ac, tags, status, -1);
        if (status == CONTENT_STATUS_CURRENT && IsAllLocalFiles(file_service_id)) RemoveLocalTags(tags);
    }
    DeleteFrom(GetTable(names, status), changed);
}

int64_t Mappings::DeleteFrom(const std::string& table, const ScratchTable& mappings) {
    return db_.Execute(fmt::format("DELETE FROM {} WHERE (tag_id, hash_id) IN (SELECT tag_id, hash_id FROM {});", table,
                                   mappings.name));
}

// ---- counts

void Mappings::AddToCounts(const std::string& table, const ScratchTable& tags, ContentStatus status, int sign) {
    const char* change = status == CONTENT_STATUS_CURRENT ? "? * number, 0" : "0, ? * number";
    db_.Execute(
        fmt::format("INSERT INTO {} (tag_id, current_count, pending_count) SELECT tag_id, {} FROM {} WHERE true ON "
                    "CONFLICT (tag_id) DO UPDATE SET current_count = current_count + excluded.current_count, "
                    "pending_count = pending_count + excluded.pending_count;",
                    table, change, tags.name),
        sign);
    if (sign > 0) return;
    db_.Execute(fmt::format(
        "DELETE FROM {} WHERE tag_id IN (SELECT tag_id FROM {}) AND current_count <= 0 AND pending_count <= 0;", table,
        tags.name));
}

// The changed mappings are those that come or went: of the tags and files that have no other, so many more or fewer
// have any.
void Mappings::AddToTagsAndFiles(const ScratchTable& changed, const ScratchTable& tags, ServiceId tag_service_id,
                                 int sign) {
    auto count = [&](const std::string& rows, const std::string& table, const std::string& condition) {
        return *db_.QueryOne<int64_t>(
            fmt::format("SELECT count(*) FROM {} AS changed WHERE NOT EXISTS (SELECT 1 FROM {} AS other WHERE {});",
                        rows, table, condition));
    };
    counters_.Add(tag_service_id, SERVICE_INFO_NUM_TAGS,
                  sign * count(tags.name, GenerateCombinedFilesMappingsCacheTableName(tag_service_id),
                               "other.tag_id = changed.tag_id AND other.current_count > 0"));
    counters_.Add(tag_service_id, SERVICE_INFO_NUM_FILES,
                  sign * count(fmt::format("(SELECT DISTINCT hash_id FROM {})", changed.name),
                               GenerateMappingsTableNames(tag_service_id).current, "other.hash_id = changed.hash_id"));
}

// ---- files that come and go

void Mappings::AddFiles(ServiceId file_service_id, const std::vector<HashId>& hash_ids) {
    FillScratchFiles(db_, hash_ids);
    for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
        db_.Execute(fmt::format("INSERT OR IGNORE INTO {} (hash_id) SELECT hash_id FROM mem.scratch_files;",
                                GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id).files));
        const MappingsTableNames tables = GenerateMappingsTableNames(tag_service_id);
        for (ContentStatus status : COPIED_STATUSES) {
            const ScratchTable changed = FillChangedMappings(SelectThoseOfScratchFiles(GetTable(tables, status)));
            if (changed.num_rows > 0) InsertIntoCaches(changed.name, file_service_id, tag_service_id, status);
        }
    }
}

void Mappings::DeleteFiles(ServiceId file_service_id, const std::vector<HashId>& hash_ids) {
    FillScratchFiles(db_, hash_ids);
    for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
        const SpecificMappingsCacheTableNames names =
            GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id);
        db_.Execute(
            fmt::format("DELETE FROM {} WHERE hash_id IN (SELECT hash_id FROM mem.scratch_files);", names.files));
        for (ContentStatus status : COPIED_STATUSES) {
            const ScratchTable changed = FillChangedMappings(SelectThoseOfScratchFiles(GetTable(names, status)));
            if (changed.num_rows > 0) {
                RemoveFromCaches(changed, changed.name, file_service_id, tag_service_id, status);
            }
        }
    }
}

// ---- texts of the tags of local files

// While the built-in services are made, not all of them have an id yet.
bool Mappings::IsAllLocalFiles(ServiceId file_service_id) {
    return services_.GetServiceType(file_service_id) == COMBINED_LOCAL_FILE;
}

void Mappings::AddLocalTags(const ScratchTable& tags) {
    std::vector<TagId> tag_ids = db_.QueryList<TagId>(
        fmt::format("SELECT tag_id FROM {} AS changed WHERE NOT EXISTS (SELECT 1 FROM local_tags_cache AS other WHERE "
                    "other.tag_id = changed.tag_id);",
                    tags.name));
    for (size_t begin = 0; begin < tag_ids.size(); begin += TAGS_AT_ONCE) {
        size_t size = std::min(TAGS_AT_ONCE, tag_ids.size() - begin);
        std::vector<TagId> some(tag_ids.begin() + std::ptrdiff_t(begin),
                                tag_ids.begin() + std::ptrdiff_t(begin + size));
        const std::vector<TagText> texts = definitions_.GetTags(some);
        for (size_t i = 0; i < size; ++i) {
            db_.Execute("INSERT OR IGNORE INTO local_tags_cache (tag_id, tag) VALUES (?, ?);", some[i],
                        texts[i].view());
        }
    }
}

void Mappings::RemoveLocalTags(const ScratchTable& tags) {
    std::string sql = fmt::format("DELETE FROM local_tags_cache WHERE tag_id IN (SELECT tag_id FROM {})", tags.name);
    for (ServiceId file_service_id : services_.GetServiceIds({COMBINED_LOCAL_FILE})) {
        for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
            sql += fmt::format(
                " AND NOT EXISTS (SELECT 1 FROM {} AS counts WHERE counts.tag_id = local_tags_cache.tag_id AND "
                "counts.current_count > 0)",
                GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id).ac);
        }
    }
    db_.Execute(sql + ";");
}

// ---- everything anew

void Mappings::RegenerateCaches(bool cancellable) {
    auto job_key =
        std::make_shared<JobKey>(JobKeyOptions{.cancellable = cancellable, .cancel_on_shutdown = cancellable});
    LongJobMessage message(publisher_, job_key, "regenerating autocomplete cache", std::nullopt);
    publisher_.pub(topic::modal_message, job_key);
    auto is_cancelled = [&] { return cancellable && message.ShouldStop(); };

    std::vector<ServiceId> tag_service_ids = services_.GetTagServiceIds();
    for (ServiceId file_service_id : services_.GetCachedFileServiceIds()) {
        for (ServiceId tag_service_id : tag_service_ids) {
            if (is_cancelled()) break;
            message.Show(fmt::format("generating specific ac_cache {}_{}", file_service_id, tag_service_id));
            GenerateSpecificCaches(file_service_id, tag_service_id);
        }
    }
    for (ServiceId tag_service_id : tag_service_ids) {
        if (is_cancelled()) break;
        message.Show(fmt::format("generating combined files ac_cache {}", tag_service_id));
        GenerateCombinedFilesCache(tag_service_id);
    }
    if (!is_cancelled()) {
        message.Show("generating local tag cache");
        GenerateLocalTagsCache();
    }
}

// Tables are filled in the order of their keys, and indexed afterwards: that is many times as fast.
void Mappings::GenerateSpecificCaches(ServiceId file_service_id, ServiceId tag_service_id) {
    std::vector<TableDefinition> tables = GetSpecificMappingsCacheTables(file_service_id, tag_service_id);
    DropTables(db_, tables);
    for (const TableDefinition& table : tables) CreateTableWithoutIndexes(db_, table);
    SpecificMappingsCacheTableNames names = GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id);
    db_.Execute(
        fmt::format("INSERT INTO {} (hash_id) SELECT hash_id FROM current_files WHERE service_id = ?;", names.files),
        file_service_id);
    for (ContentStatus status : COPIED_STATUSES) {
        db_.Execute(fmt::format(
            "INSERT INTO {} (hash_id, tag_id) SELECT hash_id, tag_id FROM {} CROSS JOIN {} USING "
            "(hash_id) ORDER BY hash_id, tag_id;",
            GetTable(names, status), names.files, GetTable(GenerateMappingsTableNames(tag_service_id), status)));
    }
    for (const TableDefinition& table : tables) CreateIndexes(db_, table);
    for (ContentStatus status : COPIED_STATUSES) {
        if (IsCounted(status)) AddToCounts(names.ac, FillChangedTags(GetTable(names, status)), status, 1);
    }
}

void Mappings::GenerateCombinedFilesCache(ServiceId tag_service_id) {
    TableDefinition table = GetCombinedFilesMappingsCacheTable(tag_service_id);
    DropTables(db_, {table});
    CreateTables(db_, {table});
    const MappingsTableNames tables = GenerateMappingsTableNames(tag_service_id);
    for (ContentStatus status : COPIED_STATUSES) {
        if (IsCounted(status)) AddToCounts(table.name, FillChangedTags(GetTable(tables, status)), status, 1);
    }
}

void Mappings::GenerateLocalTagsCache() {
    definitions_.ForgetLocalTags();
    for (const TableDefinition& table : GetCachesTables()) {
        if (!table.name.ends_with(".local_tags_cache")) continue;
        DropTables(db_, {table});
        CreateTables(db_, {table});
    }
    for (ServiceId file_service_id : services_.GetServiceIds({COMBINED_LOCAL_FILE})) {
        for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
            const std::string counts = GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id).ac;
            AddLocalTags(FillChangedTags(counts + " WHERE current_count > 0"));
        }
    }
}

}  // namespace tarvel::client
