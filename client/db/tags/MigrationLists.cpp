#include "client/db/tags/MigrationLists.h"

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

constexpr double BATCH_SECONDS = 1;

// A table's name cannot be bound, so it is checked.
std::string GetListTable(std::string_view job_name) {
    constexpr std::string_view PREFIX = "migrate_";
    if (!job_name.starts_with(PREFIX) || job_name.size() != PREFIX.size() + 32 ||
        job_name.find_first_not_of("0123456789abcdef", PREFIX.size()) != job_name.npos) {
        throw DataMissing("That is not the name of a migration job!");
    }
    return fmt::format("durable_temp.{}", job_name);
}

// `take_next` moves one entry off the list, and into the rows if it passes. It returns false when the list is empty.
template <class Row, class TakeNext>
MigrationBatch<Row> CollectBatch(const TakeNext& take_next) {
    const double deadline = GetNowPrecise() + BATCH_SECONDS;
    MigrationBatch<Row> batch;
    do {
        batch.is_last = !take_next(batch.rows);
    } while (!batch.is_last && batch.rows.size() < MIGRATION_BATCH_SIZE && !TimeHasPassedPrecise(deadline));
    return batch;
}

}  // namespace

void MigrationLists::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::migration_start_mappings_job, &MigrationLists::StartMappingsJob, this);
    actions.Serve(action::migration_start_pairs_job, &MigrationLists::StartPairsJob, this);
    actions.ServeWriting(action::migration_get_mappings, &MigrationLists::GetMappings, this);
    actions.ServeWriting(action::migration_get_pairs, &MigrationLists::GetPairs, this);
    actions.Serve(action::migration_clear_job, [this](const std::string& job_name) {
        db_.Execute(fmt::format("DROP TABLE IF EXISTS {};", GetListTable(job_name)));
    });
}

std::vector<std::string> MigrationLists::GetMappingsTables(const ServiceKey& file_service_key,
                                                           const ServiceKey& tag_service_key,
                                                           const Statuses& statuses) {
    const ServiceId tag_service_id = services_.GetServiceId(tag_service_key);
    MappingsTableNames names = GenerateMappingsTableNames(tag_service_id);
    if (file_service_key != COMBINED_FILE_SERVICE_KEY) {
        const ServiceId file_service_id = services_.GetServiceId(file_service_key);
        const auto of_domain = [&](const std::string& table) {
            return fmt::format(
                "(SELECT hash_id, tag_id FROM current_files CROSS JOIN {} USING (hash_id) WHERE service_id = {})",
                table, file_service_id);
        };
        const auto caches = GenerateSpecificMappingsCacheTableNames(file_service_id, tag_service_id);
        names = services_.HasCaches(file_service_id)
                    ? MappingsTableNames{caches.current, caches.deleted, caches.pending, of_domain(names.petitioned)}
                    : MappingsTableNames{of_domain(names.current), of_domain(names.deleted), of_domain(names.pending),
                                         of_domain(names.petitioned)};
    }
    std::vector<std::string> tables;
    if (statuses.contains(CONTENT_STATUS_CURRENT)) tables.push_back(names.current);
    if (statuses.contains(CONTENT_STATUS_PENDING)) tables.push_back(names.pending);
    if (statuses.contains(CONTENT_STATUS_DELETED)) tables.push_back(names.deleted);
    if (statuses.contains(CONTENT_STATUS_PETITIONED)) tables.push_back(names.petitioned);
    return tables;
}

// Then listing all hashes is much quicker than finding the distinct ones among the mappings.
bool MigrationLists::HasTagsOnMostFiles(ServiceId tag_service_id) {
    const auto count_files = [this](ServiceId id) {
        return counters_.Get(id, {SERVICE_INFO_NUM_FILES}).begin()->second;
    };
    const int64_t own = count_files(tag_service_id);
    for (ServiceId other : services_.GetTagServiceIds()) {
        if (own * 4 < count_files(other) * 3) return false;
    }
    return count_files(services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY)) <= own;
}

void MigrationLists::StartMappingsJob(const std::string& job_name, const ServiceKey& tag_service_key,
                                      const MigrationMappingsFilter& filter, const Statuses& statuses) {
    const std::string list = GetListTable(job_name);
    db_.Execute(fmt::format("CREATE TABLE {} (hash_id INTEGER PRIMARY KEY);", list));
    if (filter.hashes) {
        db_.ExecuteMany(fmt::format("INSERT INTO {} (hash_id) VALUES (?);", list),
                        definitions_.GetHashIds(*filter.hashes));
    } else if (filter.file_service_key == COMBINED_FILE_SERVICE_KEY &&
               HasTagsOnMostFiles(services_.GetServiceId(tag_service_key))) {
        db_.Execute(fmt::format("INSERT INTO {} (hash_id) SELECT hash_id FROM hashes;", list));
    } else {
        for (const std::string& table : GetMappingsTables(filter.file_service_key, tag_service_key, statuses)) {
            db_.Execute(
                fmt::format("INSERT OR IGNORE INTO {} (hash_id) SELECT DISTINCT hash_id FROM {};", list, table));
        }
    }
}

void MigrationLists::StartPairsJob(const std::string& job_name, const ServiceKey& tag_service_key,
                                   ContentType content_type, const Statuses& statuses) {
    const std::string list = GetListTable(job_name);
    db_.Execute(fmt::format(
        "CREATE TABLE {} (left_tag_id INTEGER, right_tag_id INTEGER, PRIMARY KEY (left_tag_id, right_tag_id));", list));
    const bool parents = content_type == CONTENT_TYPE_TAG_PARENTS;
    for (const char* table :
         {parents ? "tag_parents" : "tag_siblings", parents ? "tag_parent_petitions" : "tag_sibling_petitions"}) {
        for (ContentStatus status : statuses) {
            db_.Execute(fmt::format("INSERT OR IGNORE INTO {} SELECT {} FROM {} WHERE service_id = ? AND status = ?;",
                                    list, parents ? "child_tag_id, parent_tag_id" : "bad_tag_id, good_tag_id", table),
                        services_.GetServiceId(tag_service_key), status);
        }
    }
}

MigrationBatch<MigrationMapping> MigrationLists::GetMappings(const std::string& job_name,
                                                             const ServiceKey& tag_service_key,
                                                             const MigrationMappingsFilter& filter,
                                                             const Statuses& statuses) {
    const std::string list = GetListTable(job_name);
    const std::string select_next =
        fmt::format("SELECT hash_id FROM {} WHERE hash_id > ? ORDER BY hash_id LIMIT 1;", list);
    const std::string select_hash = filter.hash_type == "sha256"
                                        ? "SELECT hash FROM hashes WHERE hash_id = ?;"
                                        : fmt::format("SELECT {} FROM local_hashes WHERE hash_id = ?;",
                                                      MasterDefinitions::GetLocalHashColumn(filter.hash_type));
    std::vector<std::string> select_tags;
    for (const std::string& table : GetMappingsTables(filter.file_service_key, tag_service_key, statuses)) {
        select_tags.push_back(fmt::format("SELECT tag_id FROM {} WHERE hash_id = ?;", table));
    }

    HashId hash_id = -1;
    auto batch = CollectBatch<MigrationMapping>([&](auto& rows) {
        const auto next = db_.QueryOne<HashId>(select_next, hash_id);
        if (!next) return false;
        hash_id = *next;
        auto hash = db_.QueryOne<std::optional<Bytes>>(select_hash, hash_id).value_or(std::nullopt);
        if (!hash) return true;
        std::set<std::string> tags;
        for (const std::string& select : select_tags) {
            for (const TagText& tag : definitions_.GetTags(db_.QueryList<TagId>(select, hash_id)))
                tags.insert(tag.str());
        }
        if (!filter.tag_filter.AllowsEverything()) tags = filter.tag_filter.Filter(tags);
        if (!tags.empty()) rows.emplace_back(std::move(*hash), std::move(tags));
        return true;
    });
    db_.Execute(fmt::format("DELETE FROM {} WHERE hash_id <= ?;", list), hash_id);
    return batch;
}

MigrationBatch<MigrationPair> MigrationLists::GetPairs(const std::string& job_name, const TagFilter& left,
                                                       const TagFilter& right) {
    const std::string list = GetListTable(job_name);
    const std::string select_next = fmt::format("SELECT rowid, left_tag_id, right_tag_id FROM {} LIMIT 1;", list);
    const std::string remove = fmt::format("DELETE FROM {} WHERE rowid = ?;", list);
    return CollectBatch<MigrationPair>([&](auto& rows) {
        const auto next = db_.QueryOne<int64_t, TagId, TagId>(select_next);
        if (!next) return false;
        const auto [row_id, left_id, right_id] = *next;
        db_.Execute(remove, row_id);
        MigrationPair pair(definitions_.GetTag(left_id).str(), definitions_.GetTag(right_id).str());
        if (left.TagOK(pair.first) && right.TagOK(pair.second)) rows.push_back(std::move(pair));
        return true;
    });
}

}  // namespace tarvel::client
