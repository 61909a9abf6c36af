#include "server/http/Listeners.h"

#include <fmt/format.h>

#include "foundation/base/text/Print.h"

namespace tarvel::server {

void Listeners::SetRunningListeners(const std::vector<ServerServicePtr>& services) {
    Lock lock(lock_);
    if (!service_keys_to_connected_ports_.empty()) {
        Print("Stopping services…");
        service_keys_to_connected_ports_.clear();
    }
    services_ = services;
    if (closed_) return;
    Print("Starting services…");
    for (const auto& service : services) Start(service);
    Print("Services started");
}

void Listeners::StartMissing() {
    Lock lock(lock_);
    if (closed_) return;
    for (const auto& service : services_) {
        if (!service_keys_to_connected_ports_.contains(service->GetServiceKey())) Start(service);
    }
}

void Listeners::Close() {
    {
        Lock lock(lock_);
        closed_ = true;
    }
    SetRunningListeners({});
}

void Listeners::Start(const ServerServicePtr& service) {
    try {
        auto& port = service_keys_to_connected_ports_[service->GetServiceKey()];
        port = http_server_.Listen(service->GetPort(), make_site_(service), certificate_);
    } catch (...) {
        service_keys_to_connected_ports_.erase(service->GetServiceKey());
        Print(fmt::format("Tried to bind port {} for \"{}\" but it failed.", service->GetPort(), service->GetName()));
        PrintException();
    }
}

}  // namespace tarvel::server
