#include "foundation/network/upnp/ServicesUPnPManager.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"

namespace tarvel {

void ServicesUPnPManager::RefreshUPnP() {
    Lock lock(lock_);
    Refresh(false);
}

void ServicesUPnPManager::SetServices(std::vector<UPnPService> services) {
    Lock lock(lock_);
    services_ = std::move(services);
    Refresh(true);
}

void ServicesUPnPManager::Refresh(bool wipe) {
    constexpr int64_t LEASE_TIME = 86400;
    auto wants_mapping = [](const UPnPService& service) { return service.port && service.upnp_port; };
    if (!wipe && std::none_of(services_.begin(), services_.end(), wants_mapping)) return;

    std::string local_ip;
    std::vector<UPnPMapping> mappings;
    try {
        local_ip = get_local_ip_();
        mappings = GetUPnPMappings();
    } catch (const TarvelException&) {
        return;  // most networks have no such router
    }

    for (const UPnPService& service : services_) {
        for (const UPnPMapping& mapping : mappings) {
            bool ours = mapping.protocol == "TCP" && mapping.internal_client == local_ip &&
                        mapping.internal_port == service.port;
            if (ours && (wipe || mapping.external_port != service.upnp_port)) {
                RemoveUPnPMapping(mapping.external_port, "TCP");
            }
        }
    }

    for (const UPnPService& service : services_) {
        if (!wants_mapping(service)) continue;
        const std::string address = fmt::format("{}:{}", local_ip, *service.port);
        try {
            AddUPnPMapping(local_ip, *service.port, *service.upnp_port, "TCP",
                           fmt::format("{} at {}", service_string_lookup[service.type], address), LEASE_TIME);
        } catch (const FirewallException&) {
            Print(
                fmt::format("The UPnP Daemon tried to add {}->external:{} but it failed due to router error. Please "
                            "try it manually to get a full log of what happened.",
                            address, *service.upnp_port));
            return;
        }
    }
}

}  // namespace tarvel
