#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/base/model/Constants.h"
#include "foundation/runtime/TarvelController.h"
#include "server/db/DatabaseActions.h"
#include "server/http/LiveServices.h"

namespace tarvel {
class HttpServer;
class ServicesUPnPManager;
}  // namespace tarvel

namespace tarvel::server {

class DB;
class Listeners;
class TarvelSessionManagerServer;
struct SiteContext;

// The server: its database, its services, the ports on which they answer, and the jobs that keep them. Made and run by
// the main thread.
class Controller : public TarvelController {
public:
    // The registration key claims the first administrator account of a new server.
    explicit Controller(std::filesystem::path db_dir,
                        std::string initial_registration_key = DEFAULT_INITIAL_REGISTRATION_KEY);
    ~Controller() override;

    // The whole life of the server, until somebody asks it to stop: the console, the system, or an administrator.
    // Throws when it could not start, or had to end.
    void Run();

    // Asks Run to end. Signal handlers may call it, too.
    static void Stop();

    // What an administrator sees of the services, and then edits.
    std::vector<ServerServicePtr> GetServices(const AccountPtr& account);

    // Replaces the services by those that an administrator sends back. Services that exist keep what they have gathered
    // meanwhile. Gives the access key of the first administrator of each new one. When it throws, nothing has changed,
    // as when they are no longer the former ones, from which the administrator began. Older clients don't tell those:
    // then it is enough that nobody has replaced them since this account last got them.
    std::map<ServiceKey, Bytes> SetServices(const AccountPtr& account, const std::vector<ServerServicePtr>& edited,
                                            const std::optional<std::vector<ServerServicePtr>>& former = std::nullopt);

    void ShutdownFromServer() override;

    bool JustWokeFromSleep() override { return false; }
    void MaintainDB(MaintenanceMode mode, std::optional<int64_t> stop_time = {}) override;
    void ReportDataUsed(int64_t bytes) override;
    void ReportRequestUsed() override;

    void SaveDirtyObjects();
    void SyncRepositories();

    void InitModel() override;
    void InitView() override;
    void ShutdownView() override;

protected:
    std::unique_ptr<TarvelDB> InitDB() override;
    void RefreshUPnP() override;

private:
    void Exit();
    bool HaveChangedSince(const AccountPtr& account, const std::optional<std::vector<ServerServicePtr>>& former);
    void CheckServices(const std::vector<ServerServicePtr>& services) const;

    const std::string initial_registration_key_;
    std::atomic<bool> database_gave_up_{false};
    Mutex set_services_lock_;  // held while the services are replaced, so that ports and list stay in step
    Mutex seen_services_lock_;
    int services_version_ GUARDED_BY(seen_services_lock_) = 0;            // since the start
    std::map<Bytes, int> seen_services_ GUARDED_BY(seen_services_lock_);  // account keys to the versions they have got
    DB* server_db_ = nullptr;  // the controller's database, with its own type

    LiveServices services_;
    std::shared_ptr<TarvelSessionManagerServer> server_session_manager_;
    std::unique_ptr<ServicesUPnPManager> services_upnp_manager_;
    std::unique_ptr<HttpServer> http_server_;
    std::unique_ptr<SiteContext> site_context_;
    std::unique_ptr<Listeners> listeners_;
};

}  // namespace tarvel::server
