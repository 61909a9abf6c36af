#include "client/db/DB.h"

#include <new>
#include <utility>

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/db/common/Schema.h"
#include "client/db/maintenance/Repair.h"
#include "client/db/upgrade/VersionSteps.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

DB::DB(Publisher& publisher, Workers& workers, const std::filesystem::path& db_dir, RunningClient* client,
       TarvelDBSettings settings)
    : TarvelDB(publisher, workers, db_dir, "client", settings),
      publisher_(publisher),
      workers_(workers),
      client_(client ? *client : alone_) {
    connection_.SetBeforeCommit([this] {
        try {
            client_.SyncNewFiles();
        } catch (...) {
            PrintException();  // a lost drive must not keep all else from being saved
        }
    });
    definitions_.ServeActions(actions_);
    services_.ServeActions(actions_);
    counters_.ServeActions(actions_);
    directories_.ServeActions(actions_);
    mappings_.ServeActions(actions_);
    perceptual_hashes_.ServeActions(actions_);
    inbox_.ServeActions(actions_);
    files_.ServeActions(actions_);
    imports_.ServeActions(actions_);
    folders_.ServeActions(actions_);
    tag_pairs_.ServeActions(actions_);
    content_updates_.ServeActions(actions_);
    pending_.ServeActions(actions_);
    objects_.ServeActions(actions_);
    older_records_.ServeActions(actions_);
    media_results_.ServeActions(actions_);
    upkeep_.ServeActions(actions_);
    backup_.ServeActions(actions_);
    duplicates_.ServeActions(actions_);
    duplicate_queries_.ServeActions(actions_);
    maintenance_jobs_.ServeActions(actions_);
    repository_updates_.ServeActions(actions_);
    file_search_.ServeActions(actions_);
    autocomplete_.ServeActions(actions_);
    migration_lists_.ServeActions(actions_);
    suggestions_.ServeActions(actions_);
    system_predicates_.ServeActions(actions_);
}

DB::~DB() {
    Stop();
    media_results_.GetCache().Disconnect();
}

RestoredFiles DB::RestoreBackup(const std::filesystem::path& folder) {
    Stop();
    return backup_.Restore(folder);
}

// ---- files and schema

void DB::InitExternalDatabases() {
    connection_.AddExternalFile("external_caches", "client.caches.db");
    connection_.AddExternalFile("external_mappings", "client.mappings.db");
    connection_.AddExternalFile("external_master", "client.master.db");
    // Chosen by bench/client/db/Settings.cpp. Only a large library fills them.
    connection_.SetCacheSize("main", 60000);
    connection_.SetCacheSize("external_caches", 200000);
    connection_.SetCacheSize("external_mappings", 60000);
    connection_.SetCacheSize("external_master", 60000);
}

void DB::CreateDB() {
    if (db_.QueryOne<int>("SELECT 1 FROM external_master.sqlite_master;")) {
        throw DBException(fmt::format(
            "The main database file, \"{}\", is empty or damaged, although the other files hold a library! The program "
            "will now quit. Please ask for help if you need to recover from a hard drive failure.",
            connection_.GetMainPath().string()));
    }
    CreateTables(db_, GetMainTables());
    CreateTables(db_, GetCachesTables());
    CreateTables(db_, GetMasterTables());
    CreateFileStore();
    definitions_.CreateDefaults();
    services_.CreateDefaults();
    for (const auto& [site, records] : client_.GetDefaultImageboards()) {
        older_records_.Set(YAML_DUMP_ID_IMAGEBOARD, site, records);
    }
    objects_.Set(StoredObject::From(*client_.MakeDefaultClientOptions()));
    for (const StoredObject& object : client_.MakeDefaultObjects()) objects_.Set(object);
    db_.Execute("INSERT INTO version (version) VALUES (?);", SOFTWARE_VERSION);
}

// One folder for all files, until the user spreads them.
void DB::CreateFileStore() {
    const std::filesystem::path& db_dir = connection_.GetFolder();
    std::filesystem::path files_dir = db_dir / "client_files";
    MakePrivateDirectory(files_dir);
    std::string location = ConvertAbsPathToPortablePath(files_dir, db_dir);
    for (int i = 0; i < 256; ++i) {
        std::string hex = Bytes(std::string(1, static_cast<char>(i))).ToHex();
        for (const char* kind : {"f", "t"}) {
            db_.Execute("INSERT INTO client_files_locations (prefix, location) VALUES (?, ?);", kind + hex, location);
        }
    }
    db_.Execute("INSERT INTO ideal_client_files_locations (location, weight) VALUES (?, 1);", location);
}

void DB::RepairDB() {
    ForgetCached();
    Repair repair(tools_, connection_, objects_);
    Repair::Lost lost = repair.Run();
    if (lost.tag_caches) mappings_.RegenerateCaches(false);
    if (lost.similar_files_tree) perceptual_hashes_.Regenerate();
    connection_.Commit();
    repair.ReserveUsedIds();
    if (db_.HasMetDamage()) {
        NoteDamage();
        connection_.Open();  // else nothing more could be committed
    }
    connection_.BeginImmediate();
}

void DB::ReportOverupdatedDB(int version) {
    client_.ShowMessageAndWait(
        fmt::format("This client's database is version {}, but the software is version {}! This situation only "
                    "sometimes works, and when it does not, it can break things! If you are not sure what is going on, "
                    "or if you accidentally installed an older version of the software to a newer database, force-kill "
                    "this client in Task Manager right now. Otherwise, ok this dialog box to continue.",
                    ToHumanInt(version), ToHumanInt(SOFTWARE_VERSION)));
}

void DB::ReportUnderupdatedDB(int version) {
    client_.ShowMessageAndWait(fmt::format(
        "This client's database is version {}, but the software is significantly later, {}! Trying to update many "
        "versions in one go can be dangerous due to bitrot. I suggest you try at most to only do 10 versions at once. "
        "If you want to try a big jump anyway, you should make sure you have a backup beforehand so you can roll back "
        "to it in case the update makes your db unbootable. If you would rather try smaller updates, or you do not "
        "have a backup, force-kill this client in Task Manager right now. Otherwise, ok this dialog box to continue.",
        ToHumanInt(version), ToHumanInt(SOFTWARE_VERSION)));
}

void DB::UpdateDB(int version) {
    ForgetCached();
    const VersionStep step{version, db_, services_, objects_, older_records_, initial_messages_};
    VersionSteps(tools_, step, connection_.GetFolder(), publisher_, duplicates_).Run();
}

// ---- what is kept in memory

// The first searches are much slower while the files are still on the disk only.
void DB::InitDiskCache() {
    std::optional<int64_t> seconds;
    try {
        if (auto stored = objects_.Get(SERIALISABLE_TYPE_CLIENT_OPTIONS)) {
            seconds = ExpectSerialisable<ClientOptions>(stored)->GetNoneableInteger("disk_cache_init_period");
        }
    } catch (const std::exception&) {
        PrintException();  // whoever needs the options tells the user
    }
    if (!seconds) return;
    publisher_.pub(topic::splash_set_status_text, "preparing disk cache");
    upkeep_.LoadIntoDiskCache(GetNow() + *seconds);
    connection_.Open();
}

void DB::InitCaches() {
    publisher_.pub(topic::splash_set_status_text, "preparing db caches");
    publisher_.pub(topic::splash_set_status_subtext, "services");
    ForgetCached();
    if (std::exchange(has_started_, true)) {
        media_results_.VerifyCachedIds();
    } else {
        LoadLocalTags();
    }
    media_results_.GetCache().Connect(*this, publisher_, workers_);
}

// Damage there must not keep the user from starting the client and making the caches anew.
void DB::LoadLocalTags() {
    try {
        definitions_.LoadLocalTags();
    } catch (const SqliteException&) {
        PrintException();
        NoteDamage();
        connection_.Abandon();  // a transaction that met damage cannot be committed
        connection_.Open();
    }
}

// The errors themselves stand in the log. One message is enough for all of them.
void DB::NoteDamage() {
    if (std::exchange(has_noted_damage_, true)) return;
    initial_messages_.push_back(
        "The database is damaged, most likely after a power cut or by a failing hard drive! The client has started all "
        "the same, but please shut it down and check the 'database recovery.txt' under install_dir/help.");
}

void DB::ForgetCached() {
    definitions_.ForgetCached();
    services_.ForgetCached();
    perceptual_hashes_.ForgetCached();
    media_results_.ForgetOfFailedJob();
    inbox_.ForgetCached();
    tag_pairs_.ForgetCached();
}

// ---- errors

void DB::DisplayCatastrophicError(const std::string& text) {
    const std::string message =
        "The db encountered a serious error! This is going to be written to the log as well, but here it is for a "
        "screenshot:\n\n" +
        text;
    DebugPrint(message);
    client_.ShowCatastrophe(message);
}

void DB::ReportEnd(const std::string& text) {
    DebugPrint(text);
    client_.LeaveDatabase(text);
}

void DB::ManageDBError(JobDatabase& job, std::exception_ptr error) {
    ErrorDescription description = DescribeError(error);
    try {
        std::rethrow_exception(error);
    } catch (const std::bad_alloc&) {
        ShowText("The client is running out of memory! Restart it ASAP!");
    } catch (...) {
    }
    if (description.trace.find("malformed") != std::string::npos) {
        ShowText(
            "A database exception looked like it could be a very serious 'database image is malformed' error! Unless "
            "you know otherwise, please shut down the client immediately and check the 'database recovery.txt' under "
            "install_dir/help.");
    }
    if (!job.IsSynchronous()) {
        try {
            std::rethrow_exception(error);
        } catch (const CancelledException& cancelled) {  // the user knows where it came from
            ShowText(cancelled.what());
        } catch (...) {
            ShowException(error);
        }
        return;
    }
    try {
        try {
            std::rethrow_exception(error);
        } catch (const CancelledException&) {
            throw;
        } catch (...) {
            std::throw_with_nested(DBException(fmt::format("{}: {}", description.kind, description.text),
                                               "Database " + description.trace));
        }
    } catch (...) {
        job.PutResult(std::current_exception());
    }
}

void DB::publish_status_update() {
    publisher_.pub(topic::set_status_bar_dirty);
}

}  // namespace tarvel::client
