#include "client/core/services/ServiceLocalServerService.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/network/upnp/NATPunch.h"

namespace tarvel::client {

ServiceLocalServerService::ServiceLocalServerService(ServiceKey service_key, ServiceType service_type, std::string name,
                                                     const SerialisableDictionary& dictionary)
    : Service(std::move(service_key), service_type, std::move(name), dictionary),
      port_(dictionary.Get<std::optional<int>>("port")),
      upnp_port_(dictionary.Get<std::optional<int>>("upnp_port")),
      external_scheme_override_(dictionary.Get<std::optional<std::string>>("external_scheme_override")),
      external_host_override_(dictionary.Get<std::optional<std::string>>("external_host_override")),
      external_port_override_(dictionary.Get<std::optional<std::string>>("external_port_override")),
      bandwidth_tracker_(dictionary.Get<BandwidthTracker>("bandwidth_tracker")),
      bandwidth_rules_(dictionary.Get<BandwidthRules>("bandwidth_rules")),
      support_cors_(dictionary.Get<bool>("support_cors")),
      log_requests_(dictionary.Get<bool>("log_requests")),
      allow_non_local_connections_(dictionary.Get<bool>("allow_non_local_connections")) {}

void ServiceLocalServerService::CheckFunctional(Tests) const {
    if (!BandwidthOK()) throw BandwidthException("bandwidth exceeded");
}

bool ServiceLocalServerService::BandwidthOK() const {
    return bandwidth_rules_->CanStartRequest(*bandwidth_tracker_);
}

void ServiceLocalServerService::ReportDataUsed(int64_t num_bytes) {
    bandwidth_tracker_->ReportDataUsed(num_bytes);
}

void ServiceLocalServerService::ReportRequestUsed() {
    bandwidth_tracker_->ReportRequestUsed();
}

SerialisableDictionary ServiceLocalServerService::CollectSettings() const {
    SerialisableDictionary dictionary = Service::CollectSettings();
    dictionary.Set("port", port_);
    dictionary.Set("upnp_port", upnp_port_);
    dictionary.Set("bandwidth_tracker", bandwidth_tracker_);
    dictionary.Set("bandwidth_rules", bandwidth_rules_);
    dictionary.Set("support_cors", support_cors_);
    dictionary.Set("log_requests", log_requests_);
    dictionary.Set("external_scheme_override", external_scheme_override_);
    dictionary.Set("external_host_override", external_host_override_);
    dictionary.Set("external_port_override", external_port_override_);
    dictionary.Set("allow_non_local_connections", allow_non_local_connections_);
    return dictionary;
}

std::string ServiceLocalBooru::GetExternalShareURL(const Bytes& share_key) const {
    std::string port;
    if (external_port_override_) {
        if (!external_port_override_->empty()) port = ":" + *external_port_override_;
    } else if (auto open_port = upnp_port_ ? upnp_port_ : port_) {
        port = ":" + std::to_string(*open_port);
    }
    return fmt::format("{}://{}{}/gallery?share_key={}", external_scheme_override_.value_or("http"),
                       external_host_override_ ? *external_host_override_ : GetExternalIP(), port, share_key.ToHex());
}

}  // namespace tarvel::client
