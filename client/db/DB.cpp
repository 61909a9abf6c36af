#include "client/db/DB.h"

#include <new>

#include "client/core/Topics.h"
#include "client/db/Schema.h"
#include "foundation/base/Constants.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Print.h"
#include "foundation/runtime/Paths.h"

namespace tarvel::client {

DB::DB(Publisher& publisher, Workers& workers, const std::filesystem::path& db_dir, RunningClient* client,
       TarvelDBSettings settings)
    : TarvelDB(publisher, workers, db_dir, "client", settings),
      publisher_(publisher),
      workers_(workers),
      client_(client ? *client : alone_) {
    definitions_.ServeActions(actions_);
    services_.ServeActions(actions_);
    counters_.ServeActions(actions_);
    directories_.ServeActions(actions_);
    objects_.ServeActions(actions_);
    older_records_.ServeActions(actions_);
    media_results_.ServeActions(actions_);
}

DB::~DB() {
    Stop();
    media_results_.GetCache().Disconnect();
}

// ---- files and schema

void DB::InitExternalDatabases() {
    connection_.AddExternalFile("external_caches", "client.caches.db");
    connection_.AddExternalFile("external_mappings", "client.mappings.db");
    connection_.AddExternalFile("external_master", "client.master.db");
}

void DB::CreateDB() {
    CreateTables(db_, GetMainTables());
    CreateTables(db_, GetCachesTables());
    CreateTables(db_, GetMasterTables());
    definitions_.CreateDefaults();
    services_.CreateDefaults();
    db_.Execute("INSERT INTO version (version) VALUES (?);", SOFTWARE_VERSION);
}

void DB::UpdateDB(int version) {
    throw DBException("This program cannot update a database of version " + std::to_string(version) + ".");
}

// ---- what is kept in memory

void DB::InitCaches() {
    publisher_.pub(splash_set_status_text, "preparing db caches");
    publisher_.pub(splash_set_status_subtext, "services");
    ForgetCached();
    media_results_.GetCache().Connect(*this, publisher_, workers_);
}

void DB::ForgetCached() {
    definitions_.ForgetCached();
    services_.ForgetCached();
    media_results_.ForgetOfFailedJob();
}

// ---- errors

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
            "install_dir/db.");
    }
    if (!job.IsSynchronous()) {
        ShowException(error);
        return;
    }
    try {
        try {
            std::rethrow_exception(error);
        } catch (...) {
            std::throw_with_nested(
                DBException(description.kind + ": " + description.text, "Database " + description.trace));
        }
    } catch (...) {
        job.PutResult(std::current_exception());
    }
}

void DB::publish_status_update() {
    publisher_.pub(set_status_bar_dirty);
}

}  // namespace tarvel::client
