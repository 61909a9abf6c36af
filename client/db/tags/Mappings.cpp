#include "client/db/tags/Mappings.h"

#include <algorithm>
#include <span>

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/db/common/LongJobMessage.h"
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

const std::string SELECTED = "mem.changed_mappings";

std::string SelectedOf(ServiceId file_service_id, ServiceId tag_service_id) {
    return fmt::format("{} CROSS JOIN {} USING (hash_id)", SELECTED,
                       GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id).files);
}

}  // namespace

void Mappings::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::regenerate_ac_cache, [this] { RegenerateCaches(true); });
    actions.CommitEarlierJobsBefore(action::regenerate_ac_cache);
}

// ---- changes of mappings

void Mappings::UpdateMappings(ServiceId tag_service_id, const MappingsChanges& changes) {
    MappingsTableNames tables = GenerateMappingsTableNames(tag_service_id);
    if (!changes.add.empty()) {
        Give(changes.add);
        if (SelectThoseIn(tables.deleted)) RemoveSelected(tag_service_id, CONTENT_STATUS_DELETED);
        if (SelectThoseIn(tables.pending)) RemoveSelected(tag_service_id, CONTENT_STATUS_PENDING);
        if (SelectThoseNotIn(tables.current)) InsertSelected(tag_service_id, CONTENT_STATUS_CURRENT);
    }
    if (!changes.remove.empty()) {
        Give(changes.remove);
        if (SelectThoseIn(tables.current)) RemoveSelected(tag_service_id, CONTENT_STATUS_CURRENT);
        RemoveGivenPetitions(tag_service_id);
        if (SelectThoseNotIn(tables.deleted)) InsertSelected(tag_service_id, CONTENT_STATUS_DELETED);
    }
    if (!changes.pend.empty()) {
        Give(changes.pend);
        db_.Execute(
            fmt::format("DELETE FROM mem.given_mappings WHERE EXISTS (SELECT 1 FROM {} AS other WHERE other.tag_id = "
                        "given_mappings.tag_id AND other.hash_id = given_mappings.hash_id);",
                        tables.current));
        if (SelectThoseNotIn(tables.pending)) InsertSelected(tag_service_id, CONTENT_STATUS_PENDING);
    }
    if (!changes.rescind_pend.empty()) {
        Give(changes.rescind_pend);
        if (SelectThoseIn(tables.pending)) RemoveSelected(tag_service_id, CONTENT_STATUS_PENDING);
    }
    for (const auto& [tag_id, hash_ids, reason_id] : changes.petition) {
        Give({{tag_id, hash_ids}});
        int64_t inserted =
            db_.Execute(fmt::format("INSERT OR IGNORE INTO {} (tag_id, hash_id, reason_id) SELECT tag_id, hash_id, ? "
                                    "FROM mem.given_mappings;",
                                    tables.petitioned),
                        reason_id);
        counters_.Add(tag_service_id, SERVICE_INFO_NUM_PETITIONED_MAPPINGS, inserted);
    }
    if (!changes.rescind_petition.empty()) {
        Give(changes.rescind_petition);
        RemoveGivenPetitions(tag_service_id);
    }
}

void Mappings::ForgetDeleted(ServiceId tag_service_id, const std::vector<MappingsChanges::Mapping>& mappings) {
    Give(mappings);
    if (SelectThoseIn(GenerateMappingsTableNames(tag_service_id).deleted)) {
        RemoveSelected(tag_service_id, CONTENT_STATUS_DELETED);
    }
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

void Mappings::Give(const std::vector<MappingsChanges::Mapping>& mappings) {
    CreateScratchTables();
    std::vector<std::pair<TagId, HashId>> rows;
    for (const auto& [tag_id, hash_ids] : mappings) {
        for (HashId hash_id : hash_ids) rows.emplace_back(tag_id, hash_id);
    }
    db_.Execute("DELETE FROM mem.given_mappings;");
    db_.ExecuteMany("INSERT OR IGNORE INTO mem.given_mappings (tag_id, hash_id) VALUES (?, ?);", rows);
}

bool Mappings::SelectThoseIn(const std::string& table) {
    db_.Execute("DELETE FROM mem.changed_mappings;");
    return db_.Execute(fmt::format("INSERT INTO mem.changed_mappings (tag_id, hash_id) SELECT tag_id, hash_id FROM "
                                   "mem.given_mappings CROSS JOIN {} USING (tag_id, hash_id);",
                                   table)) > 0;
}

bool Mappings::SelectThoseNotIn(const std::string& table) {
    db_.Execute("DELETE FROM mem.changed_mappings;");
    return db_.Execute(fmt::format("INSERT INTO mem.changed_mappings (tag_id, hash_id) SELECT tag_id, hash_id FROM "
                                   "mem.given_mappings AS given WHERE NOT EXISTS (SELECT 1 FROM {} AS other WHERE "
                                   "other.tag_id = given.tag_id AND other.hash_id = given.hash_id);",
                                   table)) > 0;
}

void Mappings::InsertSelected(ServiceId tag_service_id, ContentStatus status) {
    if (IsCounted(status)) {
        CountTags(SELECTED);
        if (status == CONTENT_STATUS_CURRENT) AddToTagsAndFiles(tag_service_id, 1);
        AddToCounts(GenerateCombinedFilesMappingsCacheTableName(tag_service_id), status, 1);
    }
    int64_t inserted =
        db_.Execute(fmt::format("INSERT INTO {} (tag_id, hash_id) SELECT tag_id, hash_id FROM mem.changed_mappings;",
                                GetTable(GenerateMappingsTableNames(tag_service_id), status)));
    counters_.Add(tag_service_id, GetCounter(status), inserted);
    for (ServiceId file_service_id : services_.GetCachedFileServiceIds()) {
        InsertIntoCaches(file_service_id, tag_service_id, status, SelectedOf(file_service_id, tag_service_id));
    }
}

void Mappings::RemoveSelected(ServiceId tag_service_id, ContentStatus status) {
    int64_t removed = DeleteSelectedFrom(GetTable(GenerateMappingsTableNames(tag_service_id), status));
    counters_.Add(tag_service_id, GetCounter(status), -removed);
    if (IsCounted(status)) {
        CountTags(SELECTED);
        AddToCounts(GenerateCombinedFilesMappingsCacheTableName(tag_service_id), status, -1);
        if (status == CONTENT_STATUS_CURRENT) AddToTagsAndFiles(tag_service_id, -1);
    }
    for (ServiceId file_service_id : services_.GetCachedFileServiceIds()) {
        RemoveFromCaches(file_service_id, tag_service_id, status, SelectedOf(file_service_id, tag_service_id));
    }
}

void Mappings::InsertIntoCaches(ServiceId file_service_id, ServiceId tag_service_id, ContentStatus status,
                                const std::string& mappings) {
    SpecificMappingsCacheTableNames names = GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id);
    if (IsCounted(status)) {
        if (!CountTags(mappings)) return;
        AddToCounts(names.ac, status, 1);
        if (status == CONTENT_STATUS_CURRENT && IsAllLocalFiles(file_service_id)) AddLocalTags();
    }
    db_.Execute(fmt::format("INSERT OR IGNORE INTO {} (hash_id, tag_id) SELECT hash_id, tag_id FROM {};",
                            GetTable(names, status), mappings));
}

void Mappings::RemoveFromCaches(ServiceId file_service_id, ServiceId tag_service_id, ContentStatus status,
                                const std::string& mappings) {
    SpecificMappingsCacheTableNames names = GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id);
    if (IsCounted(status)) {
        if (!CountTags(mappings)) return;
        AddToCounts(names.ac, status, -1);
        if (status == CONTENT_STATUS_CURRENT && IsAllLocalFiles(file_service_id)) RemoveLocalTags();
    }
    DeleteSelectedFrom(GetTable(names, status));
}

int64_t Mappings::DeleteSelectedFrom(const std::string& table) {
    return db_.Execute(fmt::format(
        "DELETE FROM {} WHERE (tag_id, hash_id) IN (SELECT tag_id, hash_id FROM mem.changed_mappings);", table));
}

void Mappings::RemoveGivenPetitions(ServiceId tag_service_id) {
    int64_t removed = db_.Execute(
        fmt::format("DELETE FROM {} WHERE (tag_id, hash_id) IN (SELECT tag_id, hash_id FROM mem.given_mappings);",
                    GenerateMappingsTableNames(tag_service_id).petitioned));
    counters_.Add(tag_service_id, SERVICE_INFO_NUM_PETITIONED_MAPPINGS, -removed);
}

// ---- counts

// Whether there are any.
bool Mappings::CountTags(const std::string& mappings) {
    CreateScratchTables();
    db_.Execute("DELETE FROM mem.changed_tags;");
    return db_.Execute(fmt::format(
               "INSERT INTO mem.changed_tags (tag_id, number) SELECT tag_id, count(*) FROM {} GROUP BY tag_id;",
               mappings)) > 0;
}

void Mappings::AddToCounts(const std::string& table, ContentStatus status, int sign) {
    const char* change = status == CONTENT_STATUS_CURRENT ? "? * number, 0" : "0, ? * number";
    db_.Execute(fmt::format("INSERT INTO {} (tag_id, current_count, pending_count) SELECT tag_id, {} FROM "
                            "mem.changed_tags WHERE true ON CONFLICT (tag_id) DO UPDATE SET current_count = "
                            "current_count + excluded.current_count, pending_count = pending_count + "
                            "excluded.pending_count;",
                            table, change),
                sign);
    if (sign > 0) return;
    db_.Execute(
        fmt::format("DELETE FROM {} WHERE tag_id IN (SELECT tag_id FROM mem.changed_tags) AND current_count <= "
                    "0 AND pending_count <= 0;",
                    table));
}

// The selected mappings are those that come or went: of the tags and files that have no other, so many more or fewer
// have any.
void Mappings::AddToTagsAndFiles(ServiceId tag_service_id, int sign) {
    auto count = [&](const std::string& rows, const std::string& table, const std::string& condition) {
        return *db_.QueryOne<int64_t>(
            fmt::format("SELECT count(*) FROM {} AS changed WHERE NOT EXISTS (SELECT 1 FROM {} AS other WHERE {});",
                        rows, table, condition));
    };
    counters_.Add(tag_service_id, SERVICE_INFO_NUM_TAGS,
                  sign * count("mem.changed_tags", GenerateCombinedFilesMappingsCacheTableName(tag_service_id),
                               "other.tag_id = changed.tag_id AND other.current_count > 0"));
    counters_.Add(tag_service_id, SERVICE_INFO_NUM_FILES,
                  sign * count("(SELECT DISTINCT hash_id FROM mem.changed_mappings)",
                               GenerateMappingsTableNames(tag_service_id).current, "other.hash_id = changed.hash_id"));
}

// ---- files that come and go

void Mappings::AddScratchFiles(ServiceId file_service_id) {
    for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
        db_.Execute(fmt::format("INSERT OR IGNORE INTO {} (hash_id) SELECT hash_id FROM mem.scratch_files;",
                                GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id).files));
        for (ContentStatus status : COPIED_STATUSES) {
            if (SelectThoseOfScratchFiles(GetTable(GenerateMappingsTableNames(tag_service_id), status))) {
                InsertIntoCaches(file_service_id, tag_service_id, status, SELECTED);
            }
        }
    }
}

void Mappings::DeleteScratchFiles(ServiceId file_service_id) {
    for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
        SpecificMappingsCacheTableNames names =
            GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id);
        db_.Execute(
            fmt::format("DELETE FROM {} WHERE hash_id IN (SELECT hash_id FROM mem.scratch_files);", names.files));
        for (ContentStatus status : COPIED_STATUSES) {
            if (SelectThoseOfScratchFiles(GetTable(names, status))) {
                RemoveFromCaches(file_service_id, tag_service_id, status, SELECTED);
            }
        }
    }
}

// Changing a large table in the order of its tags, as they are selected, takes half the time of an order by files: it
// turns to each page of the index by tags once.
bool Mappings::SelectThoseOfScratchFiles(const std::string& table) {
    CreateScratchTables();
    db_.Execute("DELETE FROM mem.changed_mappings;");
    return db_.Execute(fmt::format("INSERT INTO mem.changed_mappings (tag_id, hash_id) SELECT tag_id, hash_id FROM "
                                   "mem.scratch_files CROSS JOIN {} USING (hash_id) ORDER BY tag_id, hash_id;",
                                   table)) > 0;
}

// ---- texts of the tags of local files

// While the built-in services are made, not all of them have an id yet.
bool Mappings::IsAllLocalFiles(ServiceId file_service_id) {
    return services_.GetServiceType(file_service_id) == COMBINED_LOCAL_FILE;
}

void Mappings::AddLocalTags() {
    std::vector<TagId> tag_ids = db_.QueryList<TagId>(
        "SELECT tag_id FROM mem.changed_tags AS changed WHERE NOT EXISTS (SELECT 1 FROM local_tags_cache AS other "
        "WHERE other.tag_id = changed.tag_id);");
    for (size_t begin = 0; begin < tag_ids.size(); begin += TAGS_AT_ONCE) {
        size_t size = std::min(TAGS_AT_ONCE, tag_ids.size() - begin);
        std::vector<TagId> some(tag_ids.begin() + std::ptrdiff_t(begin),
                                tag_ids.begin() + std::ptrdiff_t(begin + size));
        const std::vector<TagText> tags = definitions_.GetTags(some);
        for (size_t i = 0; i < size; ++i) {
            db_.Execute("INSERT OR IGNORE INTO local_tags_cache (tag_id, tag) VALUES (?, ?);", some[i], tags[i].view());
        }
    }
}

void Mappings::RemoveLocalTags() {
    std::string sql = "DELETE FROM local_tags_cache WHERE tag_id IN (SELECT tag_id FROM mem.changed_tags)";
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
        if (IsCounted(status) && CountTags(GetTable(names, status))) AddToCounts(names.ac, status, 1);
    }
}

void Mappings::GenerateCombinedFilesCache(ServiceId tag_service_id) {
    TableDefinition table = GetCombinedFilesMappingsCacheTable(tag_service_id);
    DropTables(db_, {table});
    CreateTables(db_, {table});
    for (ContentStatus status : COPIED_STATUSES) {
        if (IsCounted(status) && CountTags(GetTable(GenerateMappingsTableNames(tag_service_id), status))) {
            AddToCounts(table.name, status, 1);
        }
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
            if (CountTags(GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id).ac +
                          " WHERE current_count > 0")) {
                AddLocalTags();
            }
        }
    }
}

}  // namespace tarvel::client
