#include "client/http/LocalServices.h"

#include "client/core/ServiceLocalServerService.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Print.h"

namespace tarvel::client {

void LocalServices::SetRunningLocalServices(const std::vector<ServicePtr>& services) {
    Lock lock(lock_);
    if (!listeners_.empty()) {
        Print("stopping services…");
        listeners_.clear();
    }
    if (closed_ || services.empty()) return;
    Print("starting services…");
    for (const ServicePtr& service : services) {
        if (service->GetPort()) Start(service);
    }
    Print("services started");
}

void LocalServices::Close() {
    {
        Lock lock(lock_);
        closed_ = true;
    }
    SetRunningLocalServices({});
}

void LocalServices::Start(const ServicePtr& service) {
    std::shared_ptr<HttpHandler> site;
    try {
        site = MakeLocalSite(service, context_);
    } catch (...) {
        ShowText("Could not start \"" + service->GetName() + "\":");
        return ShowException();
    }
    try {
        listeners_.push_back(http_server_.Listen(*service->GetPort(), site));
    } catch (...) {
        ShowText("Tried to bind port " + std::to_string(*service->GetPort()) + " for \"" + service->GetName() +
                 "\" but it failed.");
        PrintException(std::current_exception(), false);
    }
}

}  // namespace tarvel::client
