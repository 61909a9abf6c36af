#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "client/core/services/Service.h"
#include "foundation/network/bandwidth/BandwidthRules.h"
#include "foundation/network/bandwidth/BandwidthTracker.h"
#include "foundation/network/http/ServedService.h"

namespace tarvel::client {

// A service that the client itself offers over HTTP. Its settings never change: the user's edits make a new object.
class ServiceLocalServerService : public Service, public ServedService {
public:
    ServiceLocalServerService(ServiceKey service_key, ServiceType service_type, std::string name,
                              const SerialisableDictionary& dictionary);

    const ServiceKey& GetServiceKey() const override { return Service::GetServiceKey(); }
    ServiceType GetServiceType() const override { return Service::GetServiceType(); }
    std::string GetName() const override { return Service::GetName(); }

    std::optional<int> GetPort() const { return port_; }  // none: does not run
    std::optional<int> GetUPnPPort() const { return upnp_port_; }

    bool AllowsNonLocalConnections() const override { return allow_non_local_connections_; }
    bool SupportsCORS() const override { return support_cors_; }
    bool LogsRequests() const override { return log_requests_; }

    using Service::CheckFunctional;
    void CheckFunctional(Tests tests) const override;

    // Traffic does not mark the service dirty: it is saved along with the next change.
    bool BandwidthOK() const override;
    void ReportDataUsed(int64_t num_bytes) override;
    void ReportRequestUsed() override;

protected:
    SerialisableDictionary CollectSettings() const override REQUIRES(lock_);

    const std::optional<int> port_;
    const std::optional<int> upnp_port_;
    // These override parts of the share links given to others. An empty port is omitted.
    const std::optional<std::string> external_scheme_override_;
    const std::optional<std::string> external_host_override_;
    const std::optional<std::string> external_port_override_;

private:
    const std::shared_ptr<BandwidthTracker> bandwidth_tracker_;
    const std::shared_ptr<BandwidthRules> bandwidth_rules_;
    const bool support_cors_;
    const bool log_requests_;
    const bool allow_non_local_connections_;
};

// Shows chosen files to whoever has the link.
class ServiceLocalBooru : public ServiceLocalServerService {
public:
    using ServiceLocalServerService::ServiceLocalServerService;

    // The address of a share for people elsewhere. Without a host of its own it has the router's, which is asked for
    // and may take half a minute.
    std::string GetExternalShareURL(const Bytes& share_key) const;
};

// Lets other programs of the user work with the client.
class ServiceClientAPI : public ServiceLocalServerService {
public:
    using ServiceLocalServerService::ServiceLocalServerService;
};

}  // namespace tarvel::client
