#include "client/db/maintenance/DatabaseUpkeep.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <fstream>
#include <map>
#include <random>
#include <ranges>
#include <set>

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/database/DatabaseMaintenance.h"
#include "foundation/runtime/database/DatabaseTables.h"
#include "foundation/runtime/system/Machine.h"

namespace tarvel::client {

namespace {

constexpr int64_t DAY = 86400;
constexpr const char* VACUUM_PERIOD = "maintenance_vacuum_period_days";

// Larger tables change less, and take longer.
struct AnalysisTier {
    int64_t max_rows;
    int64_t period;            // seconds
    bool is_quickly_analysed;  // while it still has fewer rows
};
constexpr std::array<AnalysisTier, 4> ANALYSIS_TIERS = {{
    {100, DAY / 4, true},
    {10000, 3 * DAY, true},
    {1000000, 90 * DAY, false},
    {INT64_MAX, 540 * DAY, false},
}};

constexpr size_t BLOCK_SIZE = 262144;
constexpr uint64_t DISK_CACHE_WITHOUT_KNOWN_MEMORY = 536870912;

std::string Join(const std::vector<std::string>& texts) {
    std::string result;
    for (const std::string& text : texts) result += (result.empty() ? "" : ", ") + text;
    return result;
}

std::string GetDuration(double start) {
    return TimeDeltaToPrettyTimeDelta(GetNowPrecise() - start);
}

}  // namespace

void DatabaseUpkeep::ServeActions(ActionHandlers& actions) {
    actions.ServeWriting(action::maintenance_due, &DatabaseUpkeep::GetDueWork, this);
    actions.Serve(action::analyze, &DatabaseUpkeep::Analyze, this);
    actions.Serve(action::vacuum, &DatabaseUpkeep::Vacuum, this);
    actions.Serve(action::db_integrity, &DatabaseUpkeep::CheckIntegrity, this);
    actions.Serve(action::clear_orphan_file_records, &DatabaseUpkeep::ClearOrphanFileRecords, this);
    actions.Serve(action::clear_orphan_tables, &DatabaseUpkeep::ClearOrphanTables, this);
    actions.Serve(action::cull_file_viewing_statistics, &DatabaseUpkeep::CullViewingStatistics, this);
    actions.Serve(action::load_into_disk_cache, &DatabaseUpkeep::LoadIntoDiskCache, this);
    actions.Serve(action::last_shutdown_work_time, &DatabaseUpkeep::GetLastShutdownWorkTime, this);
    actions.Serve(action::write_last_shutdown_work_time, &DatabaseUpkeep::SetLastShutdownWorkTime, this);
}

JobKeyPtr DatabaseUpkeep::ShowJob(const std::string& title) {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job_key->SetVariable(popup_title, title);
    publisher_.pub(topic::modal_message, job_key);
    return {job_key.get(), [job_key](JobKey*) {
                if (!job_key->IsDone()) End(*job_key, "failed!");
            }};
}

void DatabaseUpkeep::ShowStep(JobKey& job_key, const std::string& text) {
    publisher_.pub(topic::splash_set_status_text, text);
    job_key.SetVariable(popup_text_1, text);
}

void DatabaseUpkeep::End(JobKey& job_key, const std::string& text) {
    job_key.SetVariable(popup_text_1, text);
    Print(job_key.ToString());
    job_key.Finish();
    job_key.Delete(10);
}

// ---- what is due

std::vector<std::string> DatabaseUpkeep::GetDueWork(std::optional<int64_t> stop_time) {
    std::vector<std::string> work;
    std::vector<std::string> schemas;
    for (const File& file : GetFilesDue(false)) {
        if (CanVacuum(db_, file.schema, file.path, stop_time)) schemas.push_back(file.schema);
    }
    if (!schemas.empty()) work.push_back("vacuum " + Join(schemas));
    if (auto tables = GetTablesDue(false); !tables.empty()) {
        work.push_back(fmt::format("analyze {} tables", ToHumanInt(static_cast<int64_t>(tables.size()))));
    }
    if (perceptual_hashes_.IsMaintenanceDue()) work.push_back("similar files work");
    return work;
}

// ---- statistics for SQLite's choice of indexes

std::vector<DatabaseUpkeep::Table> DatabaseUpkeep::GetTablesDue(bool force) {
    std::map<std::string, std::pair<int64_t, int64_t>> analysed;
    for (auto&& [name, num_rows, timestamp] :
         db_.Query<std::string, int64_t, int64_t>("SELECT name, num_rows, timestamp FROM analyze_timestamps;")) {
        analysed[name] = {num_rows, timestamp};
    }
    std::vector<Table> due;
    for (const File& file : GetFiles()) {
        for (const std::string& name : db_.QueryList<std::string>(fmt::format(
                 "SELECT name FROM {}.sqlite_master WHERE type = 'table' AND name != 'sqlite_stat1';", file.schema))) {
            const Table table{file.schema, name};
            auto found = analysed.find(name);
            if (force || found == analysed.end()) {
                due.push_back(table);
                continue;
            }
            auto [num_rows, timestamp] = found->second;
            const AnalysisTier& tier = *std::ranges::find_if(
                ANALYSIS_TIERS, [rows = num_rows](const AnalysisTier& tier) { return rows <= tier.max_rows; });
            if (!IsDueAgain(timestamp, tier.period)) continue;
            if (tier.is_quickly_analysed &&
                !TableHasAtLeastRowCount(db_, fmt::format("{}.{}", table.schema, table.name), tier.max_rows)) {
                AnalyzeTable(table);
            } else {
                due.push_back(table);
            }
        }
    }
    return due;
}

void DatabaseUpkeep::AnalyzeTable(const Table& table) {
    const std::string name = fmt::format("{}.{}", table.schema, table.name);
    int64_t num_rows =
        db_.QueryOne<int64_t>("SELECT num_rows FROM analyze_timestamps WHERE name = ?;", table.name).value_or(0);
    // A table that is empty just now keeps the statistics of what it usually holds.
    if (num_rows == 0 || !TableIsEmpty(db_, name)) {
        db_.Execute(fmt::format("ANALYZE {};", name));
        num_rows = *db_.QueryOne<int64_t>(fmt::format("SELECT count(*) FROM {};", name));
    }
    db_.Execute("DELETE FROM analyze_timestamps WHERE name = ?;", table.name);
    db_.Execute("INSERT INTO analyze_timestamps (name, num_rows, timestamp) VALUES (?, ?, ?);", table.name, num_rows,
                GetNow());
}

void DatabaseUpkeep::Analyze(MaintenanceMode mode, std::optional<int64_t> stop_time, bool force) {
    std::vector<Table> due = GetTablesDue(force);
    if (due.empty()) return;
    // So that each gets its turn, though the work may always be stopped after a few.
    std::ranges::shuffle(due, std::mt19937(std::random_device()()));
    JobKeyPtr job_key = ShowJob("database maintenance - analyzing");
    for (const Table& table : due) {
        ShowStep(*job_key, "analyzing " + table.name);
        const double start = GetNowPrecise();
        AnalyzeTable(table);
        if (GetNowPrecise() - start > 1) Print(fmt::format("Analyzed {} in {}", table.name, GetDuration(start)));
        if (client_.ShouldStopThisWork(mode, stop_time) || job_key->IsCancelled()) break;
    }
    db_.Execute("ANALYZE sqlite_master;");  // SQLite uses the new statistics from now on
    End(*job_key);
}

// ---- unused space

std::vector<DatabaseUpkeep::File> DatabaseUpkeep::GetFiles() {
    const std::set<std::string> temporary = {"mem", "temp", "durable_temp"};
    std::vector<File> files;
    for (const auto& [number, schema, path] :
         db_.QueryList<int64_t, std::string, std::string>("PRAGMA database_list;")) {
        if (!temporary.contains(schema)) files.push_back({schema, path});
    }
    std::ranges::sort(files, {}, &File::schema);
    return files;
}

std::vector<DatabaseUpkeep::File> DatabaseUpkeep::GetFilesDue(bool force) {
    const auto period = client_.GetOptions().GetNoneableInteger(VACUUM_PERIOD);
    if (!period) return {};
    std::vector<File> files = GetFiles();
    if (!force) {
        auto recent = db_.QuerySet<std::string>("SELECT name FROM vacuum_timestamps WHERE timestamp BETWEEN ? AND ?;",
                                                GetNow() - *period * DAY, GetNow());
        std::erase_if(files, [&](const File& file) { return recent.contains(file.schema); });
    }
    return files;
}

void DatabaseUpkeep::Vacuum(MaintenanceMode mode, std::optional<int64_t> stop_time, bool force) {
    std::vector<File> files = GetFilesDue(force);
    std::erase_if(files, [&](const File& file) {
        if (CanVacuum(db_, file.schema, file.path, stop_time)) return false;
        Print(fmt::format("Could not vacuum {} (probably due to limited disk space on db or system drive).",
                          file.path.string()));
        return true;
    });
    if (files.empty()) return;

    JobKeyPtr job_key = ShowJob("database maintenance - vacuum");
    std::vector<std::string> done;
    std::exception_ptr error;
    connection_.Close();
    try {
        for (const File& file : files) {
            if (client_.ShouldStopThisWork(mode, stop_time) || job_key->IsCancelled()) break;
            if (!CanVacuum(file.path, stop_time)) continue;  // the others have taken the time
            ShowStep(*job_key, "vacuuming " + file.schema);
            const double start = GetNowPrecise();
            // A large file takes many minutes. They are thrown away only for a client that should end, or a user who is
            // back: all windows wait for this.
            VacuumDB(file.path, [&] {
                return (mode == MAINTENANCE_IDLE || TG::program_is_shutting_down) &&
                       (client_.ShouldStopThisWork(mode, {}) || job_key->IsCancelled());
            });
            Print(fmt::format("Vacuumed {} in {}", file.path.string(), GetDuration(start)));
            done.push_back(file.schema);
        }
    } catch (const CancelledException&) {  // the rest stays due
    } catch (...) {
        error = std::current_exception();
    }
    connection_.Open();
    for (const std::string& schema : done) {
        db_.Execute("DELETE FROM vacuum_timestamps WHERE name = ?;", schema);
        db_.Execute("INSERT INTO vacuum_timestamps (name, timestamp) VALUES (?, ?);", schema, GetNow());
    }
    if (error) {
        Print("vacuum failed:");
        ShowException(error);
        StopVacuuming();
    }
    End(*job_key, error ? "vacuum failed!" : "done!");
}

void DatabaseUpkeep::StopVacuuming() {
    ShowText(
        "An attempt to vacuum the database failed.\n\nFor now, automatic vacuuming has been disabled. If the error is "
        "not obvious, please ask for help.");
    client_.GetOptions().SetNoneableInteger(VACUUM_PERIOD, std::nullopt);
    objects_.Set(StoredObject::From(client_.GetOptions()));
}

// ---- faults

void DatabaseUpkeep::CheckIntegrity() {
    connection_.Commit();  // since nothing can be committed with a transaction that met damage
    connection_.BeginImmediate();
    JobKeyPtr job_key = ShowJob("checking db integrity: preparing");
    int64_t num_errors = 0;
    auto show = [&](const std::string& stage, const std::string& text) {
        job_key->SetVariable(popup_title, "checking db integrity: " + stage);
        job_key->SetVariable(popup_text_1, text + ToHumanInt(num_errors));
    };
    show("running", "errors found so far: ");
    auto note = [&](const std::string& lines) {  // SQLite puts all errors of one kind into one row
        if (lines == "ok") return;
        if (num_errors == 0) Print("During a db integrity check, these errors were discovered:");
        Print(lines);
        for (auto line : std::views::split(std::string_view(lines), '\n')) {
            num_errors += !std::string_view(line.begin(), line.end()).starts_with("***");  // a heading
        }
        show("running", "errors found so far: ");
    };
    std::string stage = "completed";
    try {
        Sqlite::CancelReads cancel_reads(db_, [&] { return job_key->IsCancelled(); });
        for (const File& file : GetFiles()) {
            try {
                for (const std::string& line :
                     db_.Query<std::string>(fmt::format("PRAGMA {}.integrity_check;", file.schema)))
                    note(line);
            } catch (const SqliteException& e) {
                note(e.what());  // too damaged to be read to its end
            }
        }
    } catch (const CancelledException&) {
        stage = "cancelled";
    }
    if (db_.HasMetDamage()) connection_.Abandon();  // opened again for the next job
    show(stage, "errors found: ");
    Print(job_key->ToString());
    job_key->Finish();
}

void DatabaseUpkeep::ClearOrphanFileRecords() {
    JobKeyPtr job_key = ShowJob("clear orphan file records");
    job_key->SetVariable(popup_text_1, "looking for orphans");
    const ServiceId all_local_files = services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY);
    std::string domains;
    for (ServiceId service_id : services_.GetServiceIds({LOCAL_FILE_DOMAIN, LOCAL_FILE_TRASH_DOMAIN})) {
        domains += (domains.empty() ? "" : ", ") + std::to_string(service_id);
    }
    const std::string in_domains = fmt::format("SELECT hash_id FROM current_files WHERE service_id IN ({})", domains);
    const std::string in_all = "SELECT hash_id FROM current_files WHERE service_id = ?";
    auto only_in_domains = db_.QueryList<HashId>(fmt::format("{} EXCEPT {};", in_domains, in_all), all_local_files);
    auto only_in_all = db_.QueryList<HashId>(fmt::format("{} EXCEPT {};", in_all, in_domains), all_local_files);

    auto clear = [&](const std::vector<HashId>& hash_ids, const std::string& kind) {
        if (hash_ids.empty() || job_key->IsCancelled()) return;
        files_.DeleteFiles(all_local_files, hash_ids);
        perceptual_hashes_.DeleteFiles(hash_ids);
        ShowText(fmt::format("Found and deleted {} {} domain orphan file records.",
                             ToHumanInt(static_cast<int64_t>(hash_ids.size())), kind));
    };
    clear(only_in_domains, "local");
    clear(only_in_all, "combined");
    if (only_in_domains.empty() && only_in_all.empty()) ShowText("No orphan file records found!");
    End(*job_key);
}

void DatabaseUpkeep::ClearOrphanTables() {
    std::set<std::string> orphans;
    for (const std::string schema : {"main", "external_master"}) {
        for (const std::string& name : db_.QueryList<std::string>(
                 fmt::format("SELECT name FROM {}.sqlite_master WHERE type = 'table';", schema))) {
            for (const std::string_view prefix :
                 {"repository_hash_id_map_", "repository_tag_id_map_", "repository_updates_"}) {
                if (!name.starts_with(prefix)) continue;
                ServiceId service_id = 0;
                auto [end, error] = std::from_chars(name.data() + prefix.size(), name.data() + name.size(), service_id);
                const bool is_number = error == std::errc() && end == name.data() + name.size();
                if (is_number && !services_.HasService(service_id)) orphans.insert(fmt::format("{}.{}", schema, name));
            }
        }
    }
    for (const std::string& table : orphans) {
        ShowText("Dropping " + table.substr(table.find('.') + 1));
        db_.Execute(fmt::format("DROP TABLE {};", table));
    }
}

void DatabaseUpkeep::CullViewingStatistics() {
    auto get = [this](NoneableIntegerOption option) { return client_.GetOptions().GetNoneableInteger(option); };
    struct Limits {
        std::string name;
        std::string column;
        std::optional<int64_t> min;
        std::optional<int64_t> max;
    };
    const Limits all_limits[] = {
        {"Media", "media", get("file_viewing_statistics_media_min_time"),
         get("file_viewing_statistics_media_max_time")},
        {"Preview", "preview", get("file_viewing_statistics_preview_min_time"),
         get("file_viewing_statistics_preview_max_time")},
    };
    for (const Limits& limits : all_limits) {
        if (limits.min && limits.max && *limits.min > *limits.max) {
            throw DataMissing(
                fmt::format("{} min was greater than {} max! Abandoning cull now!", limits.name, limits.column));
        }
    }
    for (const Limits& limits : all_limits) {
        const std::string views = limits.column + "_views";
        const std::string viewtime = limits.column + "_viewtime";
        if (limits.min) {
            db_.Execute(fmt::format("UPDATE file_viewing_stats SET {} = {} / ?1 WHERE {} * ?1 > {};", views, viewtime,
                                    views, viewtime),
                        *limits.min);
        }
        if (limits.max) {
            db_.Execute(fmt::format("UPDATE file_viewing_stats SET {} = {} * ?1 WHERE {} > {} * ?1;", viewtime, views,
                                    viewtime, views),
                        *limits.max);
        }
    }
}

// ---- the disk cache

bool DatabaseUpkeep::LoadIntoDiskCache(std::optional<int64_t> stop_time, std::optional<int64_t> caller_limit,
                                       bool for_processing) {
    uint64_t limit = DISK_CACHE_WITHOUT_KNOWN_MEMORY;
    if (auto available = GetAvailableMemory()) limit = *available / 5 * 4 / 3;
    std::vector<std::pair<uintmax_t, std::filesystem::path>> files;
    for (const File& file : GetFiles()) {
        if (for_processing || file.schema == "main" || file.schema == "external_caches") {
            files.emplace_back(std::filesystem::file_size(file.path), file.path);
        }
    }
    std::ranges::sort(files);

    // SQLite would lose its locks on the files when others close them.
    connection_.Close();
    uint64_t num_read = 0;
    int64_t next_check = GetNow();
    std::vector<char> block(BLOCK_SIZE);
    for (const auto& [size, path] : files) {
        std::ifstream file(path, std::ios::binary);
        while (file.read(block.data(), BLOCK_SIZE) || file.gcount() > 0) {
            num_read += static_cast<uint64_t>(file.gcount());
            if (num_read > limit) return true;
            if (caller_limit && num_read > static_cast<uint64_t>(*caller_limit)) return false;
            if (!stop_time || !TimeHasPassed(next_check)) continue;
            if (TimeHasPassed(stop_time)) return false;
            next_check = GetNow();
            publisher_.pub(topic::splash_set_status_subtext, "cached " + TimestampToPrettyTimeDelta(stop_time, "ok"));
        }
    }
    return true;
}

// ---- work at shutdown

int64_t DatabaseUpkeep::GetLastShutdownWorkTime() {
    return db_.QueryOne<int64_t>("SELECT last_shutdown_work_time FROM last_shutdown_work_time;").value_or(0);
}

void DatabaseUpkeep::SetLastShutdownWorkTime(int64_t time) {
    db_.Execute("DELETE FROM last_shutdown_work_time;");
    db_.Execute("INSERT INTO last_shutdown_work_time (last_shutdown_work_time) VALUES (?);", time);
}

}  // namespace tarvel::client
