#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/network/repository/ServerService.h"

// What the database answers and changes about services as a whole.

namespace tarvel::client {

class Service;
using ServicePtr = std::shared_ptr<Service>;

struct ServiceDirectory {
    std::string name;
    int64_t num_files;
    int64_t total_size;
    std::string note;
};

// What an administrator changed on a server: its services that are new or have another port for this client, the access
// keys of new ones, and those that are gone.
struct ServerServicesChange {
    std::vector<server::ServerServicePtr> services;
    std::map<ServiceKey, Bytes> access_keys;
    std::vector<ServiceKey> deleted;
};

namespace action {

// An unknown service key fails with DataMissing inside the DBException.
inline constexpr ReadAction<std::vector<ServicePtr>(std::vector<ServiceType> types /* none: all */)> services{
    "services"};
inline constexpr ReadAction<std::map<ServiceInfo, int64_t>(ServiceKey)> service_info{"service_info"};
inline constexpr ReadAction<std::vector<std::string>(ServiceKey, std::set<Hash>)> service_filenames{
    "service_filenames"};
inline constexpr ReadAction<std::vector<ServiceDirectory>(ServiceKey)> service_directories{"service_directories"};
inline constexpr ReadAction<std::vector<Hash>(ServiceKey, std::string name)> service_directory{"service_directory"};

// Pending and petitioned counts of every service that takes uploads.
inline constexpr ReadAction<std::map<ServiceKey, std::map<ServiceInfo, int64_t>>()> nums_pending{"nums_pending"};

inline constexpr WriteAction<void(std::vector<ServicePtr>)> update_services{"update_services"};  // the complete list
inline constexpr WriteAction<void(std::vector<ServicePtr>)> dirty_services{"dirty_services"};  // stores their settings
// The client's own services follow, so that it can use them at once.
inline constexpr WriteAction<void(ServiceKey admin_service_key, ServerServicesChange)> update_server_services{
    "update_server_services"};

inline constexpr WriteAction<void(ServiceKey)> delete_pending{"delete_pending"};
inline constexpr WriteAction<void()> delete_service_info{"delete_service_info"};

}  // namespace action
}  // namespace tarvel::client
