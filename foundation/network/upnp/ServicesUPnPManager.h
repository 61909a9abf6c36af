#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/network/upnp/NATPunch.h"

namespace tarvel {

// What the manager needs to know of a service.
struct UPnPService {
    ServiceType type;
    std::optional<int> port;       // that it listens on
    std::optional<int> upnp_port;  // on which it wants to be reached from outside
};

// Keeps the local router's port mappings in line with the services of this program. Owned by the controller, which
// calls RefreshUPnP twice a day and hands over changed services; both speak to the router, so they belong on a worker.
class ServicesUPnPManager {
public:
    explicit ServicesUPnPManager(std::vector<UPnPService> services,
                                 std::function<std::string()> get_local_ip = GetLocalIP)
        : get_local_ip_(std::move(get_local_ip)), services_(std::move(services)) {}

    // Removes mappings that a service no longer wants, and adds or renews those that are wanted: a mapping lasts for a
    // day. A router that does not answer is no error. When it refuses something, the rest is done before that is
    // thrown.
    void RefreshUPnP();

    // Replaces the services. All their mappings are made anew, and those of the former services' ports go.
    void SetServices(std::vector<UPnPService> services);

private:
    void Refresh(const std::set<int>& ports_to_wipe) REQUIRES(lock_);

    const std::function<std::string()> get_local_ip_;
    Mutex lock_;
    std::vector<UPnPService> services_ GUARDED_BY(lock_);
};

}  // namespace tarvel
