#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <string>
#include <utility>

#include "foundation/base/model/Constants.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "server/db/AccountTables.h"
#include "server/db/DatabaseActions.h"
#include "server/db/FileStore.h"
#include "server/db/MasterDefinitions.h"
#include "server/db/RepositoryPetitions.h"
#include "server/db/RepositoryTables.h"
#include "server/db/RepositoryUploads.h"
#include "server/db/ServiceTable.h"

namespace tarvel::server {

struct DBSettings {
    // Claims the first administrator account of a new server.
    std::string initial_registration_key = DEFAULT_INITIAL_REGISTRATION_KEY;
    // Whether maintenance in this mode, which may last until the stop time, should end now.
    std::function<bool(MaintenanceMode, int64_t stop_time)> should_stop_this_work;  // none: only the time counts
    // The database has ended after errors that it could not get over. From then on it refuses every call.
    std::function<void()> gave_up;
};

// The server's database, which serves the actions of DatabaseActions.h. Owned by the controller.
class DB : public TarvelDB {
public:
    // Makes the certificate and key of a new server. Throws when only one of the two is there.
    DB(Publisher& publisher, Workers& workers, const std::filesystem::path& db_dir, DBSettings settings = {},
       TarvelDBSettings base_settings = {.transaction_commit_time = 120});
    ~DB() override { Stop(); }

    const std::filesystem::path& GetFilesDir() const { return files_dir_; }
    std::pair<std::filesystem::path, std::filesystem::path> GetSSLPaths() const { return {cert_path_, key_path_}; }
    bool HasFailedBackup() const { return has_failed_backup_; }  // the last one; also while one runs

protected:
    void InitExternalDatabases() override;
    void CreateDB() override;
    void RepairDB() override;
    void ReportOverupdatedDB(int version) override;
    void UpdateDB(int version) override;
    void InitDiskCache() override { files_.CreateFolders(); }
    void AfterRollback() override { ForgetCached(); }
    void InitCaches() override { ForgetCached(); }
    void ManageDBError(JobDatabase& job, std::exception_ptr error) override;
    void DisplayCatastrophicError(const std::string& text) override;

private:
    void ForgetCached();
    RepositoryTables GetRepositoryTables(int64_t service_id) { return {db_, definitions_, service_id}; }

    // ---- services
    std::vector<ServerServicePtr> GetServicesFromAccount(const AccountPtr& account);
    Bytes AddService(const ServerService& service);
    std::map<ServiceKey, Bytes> SetServices(const AccountPtr& account, const std::vector<ServerServicePtr>& services);
    void SaveServices(const std::vector<ServerServicePtr>& services);

    // ---- accounts
    std::vector<Bytes> MakeRegistrationKeys(const ServiceKey& service_key, const AccountPtr& account, int64_t num,
                                            const Bytes& account_type_key, std::optional<int64_t> expires);
    std::vector<AccountTypePtr> GetAccountTypes(const ServiceKey& service_key, const AccountPtr& account);
    void SetAccountTypes(const ServiceKey& service_key, const AccountPtr& account,
                         const std::vector<AccountTypePtr>& account_types,
                         const std::map<Bytes, Bytes>& replacement_keys);
    void SaveAccounts(const std::map<ServiceKey, std::vector<AccountPtr>>& accounts);
    std::vector<StoredSession> GetSessions(const std::optional<ServiceKey>& service_key);

    // ---- repositories
    std::vector<Hash> CreateUpdate(const ServiceKey& service_key, int64_t begin, int64_t end);
    void AddFile(const std::shared_ptr<ServerServiceRepositoryFile>& service, const AccountPtr& account,
                 const std::shared_ptr<const UploadedFile>& upload, const std::optional<std::string>& ip,
                 int64_t timestamp);
    void ProcessUpdate(const ServiceKey& service_key, const AccountPtr& account,
                       const std::shared_ptr<const repository::ClientToServerUpdate>& update, int64_t timestamp);
    ContentChange MakeChange(int64_t service_id, const AccountPtr& account, int64_t timestamp);
    RepositoryPetitions GetPetitions(const ServiceKey& service_key);
    std::map<std::string, int64_t> GetAccountInfo(const ServiceKey& service_key, const AccountPtr& account,
                                                  const AccountPtr& subject);
    void CoarsenTimestamps(int64_t service_id, const repository::Metadata& metadata);

    // ---- maintenance
    void Analyze(MaintenanceMode maintenance_mode, int64_t stop_time);
    void Backup(bool skip_vacuum);
    bool CopyToBackup(const std::filesystem::path& folder);

    const std::filesystem::path db_dir_;
    const std::filesystem::path files_dir_;
    const std::filesystem::path cert_path_;
    const std::filesystem::path key_path_;
    const std::filesystem::path unfinished_backup_path_;  // a file that is there until a backup has succeeded
    const DBSettings settings_;

    const FileStore files_;
    MasterDefinitions definitions_{db_};
    ServiceTable services_{db_};
    AccountTables accounts_{db_};
    std::atomic<bool> has_failed_backup_{std::filesystem::exists(unfinished_backup_path_)};
    std::map<int64_t, int64_t> total_file_sizes_;  // bytes by service id, of the repositories with a limit
};

}  // namespace tarvel::server
