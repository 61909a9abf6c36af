#include "foundation/network/upnp/ServicesUPnPManager.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/Print.h"

namespace tarvel {

void ServicesUPnPManager::RefreshUPnP() {
    Lock lock(lock_);
    Refresh({});
}

void ServicesUPnPManager::SetServices(std::vector<UPnPService> services) {
    Lock lock(lock_);
    std::set<int> ports;
    for (const auto* list : {&services_, &services}) {
        for (const UPnPService& service : *list) {
            if (service.port) ports.insert(*service.port);
        }
    }
    services_ = std::move(services);
    Refresh(ports);
}

void ServicesUPnPManager::Refresh(const std::set<int>& ports_to_wipe) {
    constexpr int64_t LEASE_TIME = 86400;
    auto wants_mapping = [](const UPnPService& service) { return service.port && service.upnp_port; };
    if (ports_to_wipe.empty() && std::ranges::none_of(services_, wants_mapping)) return;

    std::string local_ip;
    std::vector<UPnPMapping> mappings;
    try {
        local_ip = get_local_ip_();
        mappings = GetUPnPMappings();
    } catch (const TarvelException&) {
        return;  // most networks have no such router
    }

    std::exception_ptr first_error;
    auto go_on_after_error = [&](const auto& work) {
        ReportErrors(work, [&] {
            if (!first_error) first_error = std::current_exception();
        });
    };

    for (const UPnPMapping& mapping : mappings) {
        if (mapping.protocol != "TCP" || mapping.internal_client != local_ip) continue;
        const bool is_stale = std::ranges::any_of(services_, [&](const UPnPService& service) {
            return service.port == mapping.internal_port && service.upnp_port != mapping.external_port;
        });
        if (is_stale || ports_to_wipe.contains(mapping.internal_port)) {
            go_on_after_error([&] { RemoveUPnPMapping(mapping.external_port, "TCP"); });
        }
    }

    for (const UPnPService& service : services_) {
        if (!wants_mapping(service)) continue;
        const std::string address = fmt::format("{}:{}", local_ip, *service.port);
        go_on_after_error([&] {
            try {
                AddUPnPMapping(local_ip, *service.port, *service.upnp_port, "TCP",
                               fmt::format("{} at {}", service_string_lookup[service.type], address), LEASE_TIME);
            } catch (const FirewallException&) {
                Print(fmt::format(
                    "The UPnP Daemon tried to add {}->external:{} but it failed due to router error. Please "
                    "try it manually to get a full log of what happened.",
                    address, *service.upnp_port));
            }
        });
    }
    if (first_error) std::rethrow_exception(first_error);
}

}  // namespace tarvel
