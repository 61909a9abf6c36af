#include "client/http/LocalServices.h"

#include <fmt/format.h>

#include "client/core/services/ServiceLocalServerService.h"
#include "client/core/services/ServicesManager.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

void LocalServices::RestartClientServerServices() {
    Lock lock(lock_);  // before the settings are read, so that the newest stay in force
    if (closed_) return;
    std::vector<ServicePtr> services;
    for (const ServiceKey& service_key : {LOCAL_BOORU_SERVICE_KEY, CLIENT_API_SERVICE_KEY}) {
        auto service = std::dynamic_pointer_cast<ServiceLocalServerService>(context_.services.GetService(service_key));
        if (service && service->GetPort()) services.push_back(service);
    }
    SetRunningLocalServices(services);
}

void LocalServices::Close() {
    Lock lock(lock_);
    closed_ = true;
    SetRunningLocalServices({});
}

void LocalServices::SetRunningLocalServices(const std::vector<ServicePtr>& services) {
    if (!listeners_.empty()) {
        Print("stopping services…");
        listeners_.clear();
    }
    if (services.empty()) return;
    Print("starting services…");
    for (const ServicePtr& service : services) Start(service);
    Print("services started");
}

void LocalServices::Start(const ServicePtr& service) {
    std::shared_ptr<HttpHandler> site;
    try {
        site = MakeLocalSite(service, context_);
    } catch (...) {
        ShowText(fmt::format("Could not start \"{}\":", service->GetName()));
        return ShowException();
    }
    try {
        listeners_.push_back(http_server_.Listen(*service->GetPort(), site));
    } catch (...) {
        ShowText(
            fmt::format("Tried to bind port {} for \"{}\" but it failed.", *service->GetPort(), service->GetName()));
        PrintException();
    }
}

}  // namespace tarvel::client
