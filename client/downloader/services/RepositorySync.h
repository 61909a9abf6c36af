#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Enumerations.h"

namespace tarvel::client {

class ServiceRepository;
struct ImportContext;

namespace topic {
inline constexpr Topic<> notify_restart_repo_sync_daemon{"notify_restart_repo_sync_daemon"};
}

// Keeps the client's copies of its repositories current, in two halves that may run at the same time: downloading the
// update files, and processing them into the database. Each half runs once at a time for a repository.
//
// Repositories are named by their keys, because each edit of the services makes new service objects. One that is
// deleted meanwhile ends its work quietly. The controller owns this object. Thread-safe; every operation waits for the
// database or the network, so none is for the GUI thread. Stop times are in whole seconds since the epoch.
class RepositorySync {
public:
    // What decides when, and how hard, processing works.
    struct Pace {
        std::function<bool(MaintenanceMode, std::optional<int64_t> stop_time)> should_stop;
        std::function<bool()> is_idle;
        std::function<bool()> is_very_idle;
    };

    RepositorySync(const ImportContext& client, Pace pace) : client_(client), pace_(std::move(pace)) {}

    void SetRest(double seconds) { rest_ = seconds; }  // after each processing pass, and between two repositories

    void SynchroniseRepositories();  // the daemon's run: both halves for each repository

    // These report their failures themselves. A failed download delays the service; failed processing pauses it.
    void SyncRemote(const ServiceKey& service_key, std::optional<int64_t> stop_time = {});
    void SyncProcessUpdates(const ServiceKey& service_key, MaintenanceMode mode = MAINTENANCE_IDLE,
                            std::optional<int64_t> stop_time = {});

    bool CanDoIdleShutdownWork(const ServiceKey& service_key);
    // Whether nothing older than two weeks waits to be downloaded or processed. Uploading needs that.
    bool IsMostlyCaughtUp(const ServiceKey& service_key);

    // Stops both halves, and forgets all that was processed. The update files and what waits for its upload stay.
    void Reset(const ServiceKey& service_key);

private:
    class Download;
    class Processing;

    struct State {
        Mutex download_lock;
        Mutex processing_lock ACQUIRED_AFTER(download_lock);
        std::atomic<int> waiting_resets{0};

        Mutex lock;
        std::optional<bool> mostly_caught_up GUARDED_BY(lock);  // a cache
        int64_t generation GUARDED_BY(lock) = 0;                // counts the calls of ClearCache

        void ClearCache() {
            Lock held(lock);
            mostly_caught_up.reset();
            ++generation;
        }
    };

    static std::string GetPausedText(const std::string& name);  // also says how the user ends that

    State& GetState(const ServiceKey& service_key);
    std::shared_ptr<ServiceRepository> FindRepository(const ServiceKey& service_key) const;  // null when it is gone

    const ImportContext& client_;
    const Pace pace_;
    std::atomic<double> rest_{3};
    Mutex lock_;
    std::map<ServiceKey, State> states_ GUARDED_BY(lock_);  // entries are never removed
};

}  // namespace tarvel::client
