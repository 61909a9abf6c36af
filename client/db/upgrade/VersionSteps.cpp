#include "client/db/upgrade/VersionSteps.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "client/core/Topics.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/services/PublicTagRepository.h"
#include "client/core/services/ServiceRepository.h"
#include "client/media/store/FileStoreFolders.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view DUPLICATE_TABLES[] = {"duplicate_files",           "duplicate_file_members",
                                                 "alternate_file_groups",     "alternate_file_group_members",
                                                 "duplicate_false_positives", "potential_duplicate_pairs",
                                                 "confirmed_alternate_pairs"};
const std::string OLD_PAIRS = "external_caches.duplicate_pairs";

const TableDefinition& FindTable(std::string_view name) {
    for (const auto* tables : {&GetMainTables(), &GetCachesTables()}) {
        const auto found = std::ranges::find(*tables, name, &TableDefinition::name);
        if (found != tables->end()) return *found;
    }
    throw DataMissing(fmt::format("There is no table {}!", name));
}

template <class Mimes>
std::string ListMimes(const Mimes& mimes) {
    return fmt::format("({})", fmt::join(std::vector<int>(mimes.begin(), mimes.end()), ", "));
}

std::string GetResizedPrefix(int number) {
    return fmt::format("r{:02x}", number);
}

// A location may be the top of a drive, where "rec" and "red" can be folders of the user.
std::vector<fs::path> FindResizedThumbnails(const fs::path& folder) {
    std::vector<fs::path> found;
    std::error_code unreadable;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, unreadable)) {
        const std::string name = entry.path().filename();
        if (ReadHashInName(name.substr(0, 64))) found.push_back(entry);
    }
    return found;
}

void DeleteResizedThumbnailsIn(const fs::path& folder) {
    for (const fs::path& path : FindResizedThumbnails(folder)) fs::remove(path);
    if (fs::exists(folder) && fs::is_empty(folder)) fs::remove(folder);
}

}  // namespace

void VersionSteps::Run() {
    const int next = step_.version + 1;
    publisher_.pub(topic::splash_set_status_text, fmt::format("updating db to v{}", next));
    ChangeTables();
    client_.UpdateManagers(step_);
    publisher_.pub(topic::splash_set_title_text, fmt::format("updated db to v{}", next));
    db_.Execute("UPDATE version SET version = ?;", next);
}

void VersionSteps::ChangeTables() {
    switch (step_.version) {
        case 319:
            return IndexTagCaches();
        case 323:
            db_.Execute("DROP TABLE IF EXISTS tarvel_sessions;");
            return Create({"last_shutdown_work_time"});
        case 331:
            return AddTimestampsToNamedObjects();
        case 332:
            return Create({"file_viewing_stats"});
        case 337:
            if (!services_.FindServiceId(CLIENT_API_SERVICE_KEY)) {
                services_.Add(*GenerateService(CLIENT_API_SERVICE_KEY, CLIENT_API_SERVICE, "client api"));
            }
            return;
        case 344:
            client_.ShowMessageAndWait(
                "The client now only uses one thumbnail per file (previously it needed two). Your 'resized' thumbnails "
                "will now be deleted. This is a significant step that could take some time to complete. It will also "
                "significantly impact your next backup run.\n\n"
                "In order to keep your recycle bin sane, the thumbnails will be permanently deleted. Therefore, this "
                "operation cannot be undone. If you are not ready to do this yet (for instance if you do not have a "
                "recent backup), kill the tarvel process in Task Manager now.\n\n"
                "BTW: If you previously put your resized thumbnails on an SSD but not your 'full-size' ones, you "
                "should check the 'migrate database' dialog once the client boots so you can move the remaining "
                "thumbnail directories to fast storage.");
            MoveIdealLocations();
            return DeleteResizedThumbnails();
        case 345:
            if (!PLATFORM_WINDOWS) DeleteLeftoverResizedThumbnails();
            return;
        case 346:
            return Create({"local_file_deletion_reasons"});
        case 349:
            return step_.Guard("", [this] { ReplaceRemovedDefaultGUG(); });
        case 350:
            ReportErrors([this] { FillLocalTagsCache(); },
                         [this] {
                             client_.ShowMessageAndWait(
                                 "When trying to update, I could not create a new local tag "
                                 "cache! Error information will follow. Please report this!");
                             throw;
                         });
            return;
        case 352:
            return Create({"external_caches.file_maintenance_jobs"});
        case 353:
            return ConvertAlternatesAndFalsePositives();
        case 355:
            return ConvertDuplicates();
        case 356:
            return step_.Guard("Trying to update the duplicate comparison scores failed! Please report this!",
                               [this] { SetComparisonScores(); });
        case 357:
            return ConvertPotentialDuplicates();
        case 359:
            for (std::string_view table : DUPLICATE_TABLES) db_.Execute(fmt::format("ANALYZE {};", table));
            step_.Guard("Trying to migrate similar files maintenance schedule failed! Please report this!",
                        [this] { MoveSimilarFilesJobs(); });
            db_.Execute("ANALYZE file_maintenance_jobs;");
            return;
        case 361:
            db_.Execute("DELETE FROM file_transfers WHERE service_id IN (?, ?);",
                        services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY),
                        services_.GetServiceId(LOCAL_FILE_SERVICE_KEY));
            return;
        case 362:
            db_.Execute(
                "INSERT OR IGNORE INTO file_maintenance_jobs (hash_id, job_type, time_can_start) "
                "SELECT hash_id, ?, time_can_start FROM file_maintenance_jobs WHERE job_type = ?;",
                REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL, REGENERATE_FILE_DATA_JOB_FILE_METADATA);
            return AddHasAudio();
        case 364:
            return step_.Guard(
                "Trying to update your default collection settings failed! Please check them in the options dialog.",
                [this] { MoveDefaultCollect(); });
        case 365:
            SetSubtext("doing some db optimisation");
            db_.Execute("ANALYZE main;");
            return;
        case 367:
            step_.Guard("Trying to update default local tag service name failed! Please report this!",
                        [this] { RenameLocalTags(); });
            return step_.Guard(
                "Trying to check or update public tag repository service(s) to the new location failed! "
                "Please report this!",
                [this] { FollowPublicTagRepository(); });
        case 368:
            Create({"file_modified_timestamps"});
            SetSubtext("queueing up modified timestamp jobs");
            return step_.Guard(
                "Trying to schedule file modified timestamp generation failed! Please report this!",
                [this] { QueueJobsForLocalFiles(REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP, "1"); });
        case 370:  // durations of animated PNGs, widths of films with pixels that are not square, rates of uneven films
            return QueueJobsForLocalFiles(
                REGENERATE_FILE_DATA_JOB_FILE_METADATA,
                fmt::format("hash_id IN (SELECT hash_id FROM files_info WHERE mime = {} OR mime IN {})",
                            int{IMAGE_APNG}, ListMimes(VIDEO)));
    }
}

// ---- tools

void VersionSteps::SetSubtext(std::string text) {
    publisher_.pub(topic::splash_set_status_subtext, std::move(text));
}

void VersionSteps::Create(std::initializer_list<std::string_view> tables) {
    for (std::string_view name : tables) CreateTables(db_, {FindTable(name)});
}

void VersionSteps::CreateDuplicateTables() {
    for (std::string_view name : DUPLICATE_TABLES) Create({name});
}

bool VersionSteps::HasTable(const std::string& name) {
    return GetMissingTables(db_, {{name, ""}}).empty();
}

// The client still has the default options, so the user's are read from their table.
void VersionSteps::ChangeOptions(const std::function<void(ClientOptions&)>& change) {
    const auto options = ExpectSerialisable<ClientOptions>(step_.objects.Get(SERIALISABLE_TYPE_CLIENT_OPTIONS));
    change(*options);
    step_.objects.Set(StoredObject::From(*options));
}

void VersionSteps::QueueJobsForLocalFiles(FileMaintenanceJobType job_type, const std::string& condition) {
    db_.Execute(fmt::format("INSERT OR IGNORE INTO file_maintenance_jobs (hash_id, job_type, time_can_start) "
                            "SELECT hash_id, ?, 0 FROM current_files WHERE service_id = ? AND {};",
                            condition),
                job_type, services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY));
}

// ---- tags and stored objects

void VersionSteps::IndexTagCaches() {
    for (ServiceId file_service_id : services_.GetCachedFileServiceIds()) {
        for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
            step_.Guard(fmt::format("Trying to create some new tag lookup indices failed! This is not a huge deal, "
                                    "particularly if you have had service errors in the past, but you might want to "
                                    "report this! Your magic failure numbers are: ({}, {})",
                                    file_service_id, tag_service_id),
                        [&] {
                            for (const auto& table : GetSpecificMappingsCacheTables(file_service_id, tag_service_id)) {
                                CreateIndexes(db_, table);
                            }
                        });
        }
    }
}

void VersionSteps::AddTimestampsToNamedObjects() {
    SetSubtext("updating some storage");
    db_.Execute("ALTER TABLE json_dumps_named RENAME TO json_dumps_named_old;");
    Create({"json_dumps_named"});
    db_.Execute(
        "INSERT INTO json_dumps_named (dump_type, dump_name, version, timestamp, dump) "
        "SELECT dump_type, dump_name, version, ?, dump FROM json_dumps_named_old;",
        GetNow());
    db_.Execute("DROP TABLE json_dumps_named_old;");
}

void VersionSteps::FillLocalTagsCache() {
    constexpr size_t BLOCK_SIZE = 1000;
    SetSubtext("generating new local tag cache");
    Create({"external_caches.local_tags_cache"});
    const ServiceId local_files = services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY);
    std::set<TagId> found;
    for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
        const std::string counts = GenerateSpecificMappingsCacheTableNames(local_files, tag_service_id).ac;
        for (TagId id : db_.Query<TagId>(fmt::format("SELECT tag_id FROM {} WHERE current_count > 0;", counts))) {
            found.insert(id);
        }
    }
    const std::vector<TagId> tag_ids(found.begin(), found.end());
    for (size_t done = 0; done < tag_ids.size(); done += BLOCK_SIZE) {
        SetSubtext("generating new local tag cache: " + ConvertValueRangeToPrettyString(done, tag_ids.size()));
        const std::vector<TagId> block(tag_ids.begin() + done,
                                       tag_ids.begin() + std::min(done + BLOCK_SIZE, tag_ids.size()));
        const std::vector<TagText> tags = definitions_.GetTags(block);
        for (size_t i = 0; i < block.size(); ++i) {
            db_.Execute("INSERT OR IGNORE INTO local_tags_cache (tag_id, tag) VALUES (?, ?);", block[i], tags[i].str());
        }
    }
}

// ---- the file store

void VersionSteps::MoveIdealLocations() {
    Create({"ideal_client_files_locations", "ideal_thumbnail_override_location"});
    ChangeOptions([this](ClientOptions& options) {
        const JsonValue weights = options.GetFormerFamily("client_files_locations_ideal_weights");
        if (!weights.is_null()) {
            db_.ExecuteMany("INSERT INTO ideal_client_files_locations (location, weight) VALUES (?, ?);",
                            FromJson<std::vector<std::pair<std::string, double>>>(weights));
        }
        const JsonValue location = options.GetFormerFamily("client_files_locations_full_size_thumbnail_override");
        if (!location.is_null()) {
            db_.Execute("INSERT INTO ideal_thumbnail_override_location (location) VALUES (?);",
                        FromJson<std::string>(location));
        }
    });
    // Without any ideal location the files would have nowhere to be moved to.
    db_.Execute(
        "INSERT INTO ideal_client_files_locations (location, weight) SELECT DISTINCT location, 1 FROM "
        "client_files_locations WHERE prefix GLOB 'f*' AND NOT EXISTS (SELECT 1 FROM ideal_client_files_locations);");
}

void VersionSteps::DeleteResizedThumbnails() {
    bool any_failed = false;
    for (int number = 0; number < 256; ++number) {
        SetSubtext("deleting resized thumbnails " + ConvertValueRangeToPrettyString(number + 1, 256));
        const std::string prefix = GetResizedPrefix(number);
        const auto location =
            db_.QueryOne<std::string>("SELECT location FROM client_files_locations WHERE prefix = ?;", prefix);
        if (!location) continue;
        any_failed |=
            !LogErrors([&] { DeleteResizedThumbnailsIn(ConvertPortablePathToAbsPath(*location, db_dir_) / prefix); });
        db_.Execute("DELETE FROM client_files_locations WHERE prefix = ?;", prefix);
    }
    if (any_failed) {
        step_.initial_messages.push_back(
            "Some of the old resized thumbnail folders could not be deleted. Error information has been written to the "
            "log. Please delete the \"rxx\" folders (r00 to rff) of your file storage by hand.");
    }
}

void VersionSteps::DeleteLeftoverResizedThumbnails() {
    std::vector<fs::path> folders;
    std::set<std::string> locations;
    for (const std::string& stored : db_.QuerySet<std::string>("SELECT location FROM client_files_locations;")) {
        const fs::path location = ConvertPortablePathToAbsPath(stored, db_dir_);
        for (int number = 0; number < 256; ++number) {
            if (FindResizedThumbnails(location / GetResizedPrefix(number)).empty()) continue;
            folders.push_back(location / GetResizedPrefix(number));
            locations.insert(location);
        }
    }
    if (folders.empty()) return;
    client_.ShowMessageAndWait(fmt::format(
        "The last update could not delete {} of the old resized thumbnail folders (r00 to rff) in:\n\n{}\n\nThey will "
        "now be permanently deleted. If you are not ready for this, kill the tarvel process now.",
        folders.size(), fmt::join(locations, "\n")));
    bool any_failed = false;
    for (size_t i = 0; i < folders.size(); ++i) {
        SetSubtext("deleting leftover resized thumbnails " + ConvertValueRangeToPrettyString(i + 1, folders.size()));
        any_failed |= !LogErrors([&] {
            fs::permissions(folders[i], fs::perms::owner_exec, fs::perm_options::add);
            DeleteResizedThumbnailsIn(folders[i]);
        });
    }
    if (any_failed) {
        step_.initial_messages.push_back(
            "The second attempt to delete old resized directories also failed. Error information has been written to "
            "the log. Please ask for help if you cannot figure this out on your own.");
    }
}

// ---- duplicates

void VersionSteps::ConvertOldPairs(DuplicateType type, const std::function<void(MediaId, MediaId)>& convert) {
    if (!HasTable(OLD_PAIRS)) return;
    for (auto [smaller, larger] : db_.QueryList<HashId, HashId>(
             "SELECT smaller_hash_id, larger_hash_id FROM duplicate_pairs WHERE duplicate_type = ?;", type)) {
        const MediaId of_smaller = duplicates_.GetMediaId(smaller), of_larger = duplicates_.GetMediaId(larger);
        if (of_smaller != of_larger) convert(of_smaller, of_larger);
    }
    db_.Execute("DELETE FROM duplicate_pairs WHERE duplicate_type = ?;", type);
}

void VersionSteps::ConvertAlternatesAndFalsePositives() {
    CreateDuplicateTables();
    ConvertOldPairs(DUPLICATE_ALTERNATE, [this](MediaId a, MediaId b) { duplicates_.SetAlternates(a, b); });
    ConvertOldPairs(DUPLICATE_FALSE_POSITIVE, [this](MediaId a, MediaId b) {
        duplicates_.SetFalsePositives(duplicates_.GetAlternatesId(a), duplicates_.GetAlternatesId(b));
    });
}

void VersionSteps::ConvertDuplicates() {
    CreateDuplicateTables();
    const auto keep_smaller = [this](MediaId smaller, MediaId larger) { duplicates_.Merge(smaller, larger); };
    ConvertOldPairs(DUPLICATE_SMALLER_BETTER, keep_smaller);
    ConvertOldPairs(DUPLICATE_LARGER_BETTER,
                    [this](MediaId smaller, MediaId larger) { duplicates_.Merge(larger, smaller); });
    ConvertOldPairs(DUPLICATE_SAME_QUALITY, keep_smaller);
}

void VersionSteps::ConvertPotentialDuplicates() {
    CreateDuplicateTables();
    if (!HasTable(OLD_PAIRS)) return;
    SetSubtext("updating potential duplicate storage");
    for (auto [smaller, larger, distance] : db_.QueryList<HashId, HashId, int64_t>(
             "SELECT smaller_hash_id, larger_hash_id, ifnull(searched_distance, 0) FROM duplicate_pairs "
             "LEFT JOIN shape_search_cache ON hash_id = smaller_hash_id WHERE duplicate_type = ?;",
             DUPLICATE_POTENTIAL)) {
        const MediaId of_smaller = duplicates_.GetMediaId(smaller);
        duplicates_.AddPotentials(of_smaller, {{duplicates_.GetMediaId(larger), distance}});
    }
    db_.Execute("DROP TABLE duplicate_pairs;");
}

void VersionSteps::MoveSimilarFilesJobs() {
    if (!HasTable("external_caches.shape_maintenance_phash_regen")) return;
    db_.Execute(
        "INSERT OR IGNORE INTO file_maintenance_jobs (hash_id, job_type, time_can_start) "
        "SELECT hash_id, ?, 0 FROM shape_maintenance_phash_regen;",
        REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA);
    db_.Execute("DROP TABLE shape_maintenance_phash_regen;");
}

// ---- files

void VersionSteps::AddHasAudio() {
    const bool has_column =
        db_.QueryOne<int>("SELECT 1 FROM pragma_table_info('files_info') WHERE name = 'has_audio';").has_value();
    if (has_column) return;
    SetSubtext("adding 'has audio' metadata column");
    const TableDefinition& table = FindTable("files_info");
    db_.Execute("ALTER TABLE files_info RENAME TO files_info_old;");
    CreateTableWithoutIndexes(db_, table);
    db_.Execute(fmt::format(
        "INSERT INTO files_info (hash_id, size, mime, width, height, duration, num_frames, has_audio, num_words) "
        "SELECT hash_id, size, mime, width, height, duration, num_frames, mime IN {}, num_words FROM files_info_old;",
        ListMimes(MIMES_THAT_DEFINITELY_HAVE_AUDIO)));
    db_.Execute("DROP TABLE files_info_old;");  // frees the names of its indexes
    CreateIndexes(db_, table);
    db_.Execute("ANALYZE files_info;");
    step_.Guard("Trying to schedule audio detection on videos failed! Please report this!", [this] {
        QueueJobsForLocalFiles(REGENERATE_FILE_DATA_JOB_FILE_METADATA,
                               fmt::format("hash_id IN (SELECT hash_id FROM files_info WHERE mime IN {})",
                                           ListMimes(MIMES_THAT_MAY_HAVE_AUDIO)));
    });
}

// ---- options

void VersionSteps::ReplaceRemovedDefaultGUG() {
    ChangeOptions([](ClientOptions& options) {
        if (options.GetString("default_gug_name") != "example artist lookup") return;
        options.SetKey("default_gug_key", Bytes("00"));  // fits no generator, so the name counts
        options.SetString("default_gug_name", ClientOptions().GetString("default_gug_name"));
    });
}

void VersionSteps::SetComparisonScores() {
    ChangeOptions([](ClientOptions& options) {
        options.SetInteger("duplicate_comparison_score_higher_jpeg_quality", 10);
        options.SetInteger("duplicate_comparison_score_much_higher_jpeg_quality", 20);
        options.SetInteger("duplicate_comparison_score_higher_filesize", 10);
        options.SetInteger("duplicate_comparison_score_much_higher_filesize", 20);
        options.SetInteger("duplicate_comparison_score_higher_resolution", 20);
        options.SetInteger("duplicate_comparison_score_much_higher_resolution", 50);
        options.SetInteger("duplicate_comparison_score_more_tags", 8);
        options.SetInteger("duplicate_comparison_score_older", 4);
    });
}

void VersionSteps::MoveDefaultCollect() {
    using Entries = std::vector<std::pair<std::string, std::string>>;
    const YamlValue legacy = step_.older_records.GetOptions();
    const auto entries =
        legacy.Has("default_collect") ? legacy.Get<std::optional<Entries>>("default_collect") : std::nullopt;
    const auto collect = std::make_shared<MediaCollect>();
    for (const auto& [kind, value] : entries.value_or(Entries())) {
        if (kind == "namespace") collect->namespaces.push_back(value);
        if (kind == "rating") collect->rating_service_keys.push_back(Bytes::FromHex(value));
    }
    ChangeOptions([&](ClientOptions& options) { options.SetDefaultCollect(collect); });
}

// ---- services

void VersionSteps::RenameLocalTags() {
    db_.Execute("UPDATE services SET name = 'my tags' WHERE service_key = ? AND name = 'local tags';",
                DEFAULT_LOCAL_TAG_SERVICE_KEY);
}

void VersionSteps::FollowPublicTagRepository() {
    constexpr int TAG_PORT = 45871, FILE_PORT = 45872;
    const auto old_host = GetPublicTagRepositorySetting("OLD_HOST"), new_host = GetPublicTagRepositorySetting("HOST");
    if (!old_host || !new_host) return;
    for (const ServicePtr& service : services_.GetServices({REPOSITORIES.begin(), REPOSITORIES.end()})) {
        const auto remote = std::static_pointer_cast<ServiceRepository>(service);
        repository::Credentials credentials = remote->GetCredentials();
        const auto [host, port] = credentials.GetAddress();
        if (host != *old_host || (port != TAG_PORT && port != FILE_PORT)) continue;
        if (port == TAG_PORT &&
            client_.AskYesNo(
                "The public tag repository has moved!",
                fmt::format("Your service \"{}\" points to {}, but the public tag repository is now at {}. "
                            "Would you like to follow it there?",
                            service->GetName(), *old_host, *new_host),
                "yes, move me to the new location", "no, pause my service as it is")) {
            credentials.SetAddress(*new_host, port);
            remote->SetCredentials(credentials);
        } else if (!remote->IsPaused()) {
            remote->PausePlay();
        }
        services_.Save({service});
    }
}

}  // namespace tarvel::client
