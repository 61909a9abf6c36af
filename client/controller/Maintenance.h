#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "client/core/options/LegacyOptions.h"
#include "client/core/services/Service.h"
#include "foundation/base/Clock.h"
#include "foundation/base/model/Enumerations.h"

namespace tarvel {
class Publisher;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::client {

class ClientOptions;
class RepositorySync;
class ServicesManager;

// The upkeep of the database that waits until the user is away or leaves. Owned by the controller, and called on its
// workers, one at a time. Stop times are in whole seconds since the epoch.
class Maintenance {
public:
    struct Client {
        TarvelDB& db;
        Publisher& publisher;
        const ServicesManager& services;
        const ClientOptions& options;
        const LegacyOptionsSnapshot& legacy_options;
        RepositorySync& repositories;
        std::function<bool(MaintenanceMode, std::optional<int64_t>)> should_stop;
    };
    explicit Maintenance(Client client) : client_(std::move(client)) {}

    // Runs the maintenance that is due, until the mode or the stop time ends it.
    void MaintainDB(MaintenanceMode mode, std::optional<int64_t> stop_time);

    // Whether to work before the client ends: when the options want it, something is due, and it was not offered
    // lately. Asks the user, with what is due, unless the work takes no more than a moment.
    using Ask = std::function<bool(const std::string& question)>;
    bool DecideOnShutdownWork(const Ask& ask);
    void DoIdleShutdownWork();

private:
    int64_t GetShutdownStopTime() const;
    std::vector<ServicePtr> GetRepositoriesDue() const;
    std::vector<std::string> GetIdleShutdownWorkDue(int64_t stop_time);
    bool IsShutdownWorkQuick() const;
    void FattenServiceInfo(MaintenanceMode mode, std::optional<int64_t> stop_time);

    const Client client_;
    double last_service_info_cache_fatten_ = LONG_AGO;
};

}  // namespace tarvel::client
