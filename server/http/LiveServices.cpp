#include "server/http/LiveServices.h"

#include "foundation/base/Exceptions.h"

namespace tarvel::server {

namespace {

bool IsAdmin(const ServerServicePtr& service) {
    return service->GetServiceType() == SERVER_ADMIN;
}

}  // namespace

void LiveServices::Set(List services) {
    if (std::ranges::count_if(services, IsAdmin) != 1) {
        throw TarvelException("The server must have exactly one administration service!");
    }
    services_.Store(std::make_shared<const List>(std::move(services)));
}

LiveServices::List LiveServices::Get() const {
    return *services_.Load();
}

ServerServicePtr LiveServices::Find(const ServiceKey& service_key) const {
    auto services = services_.Load();
    auto found =
        std::ranges::find(*services, service_key, [](const auto& service) { return service->GetServiceKey(); });
    return found == services->end() ? nullptr : *found;
}

std::shared_ptr<ServerServiceAdmin> LiveServices::GetAdmin() const {
    auto services = services_.Load();
    auto found = std::ranges::find_if(*services, IsAdmin);
    return found == services->end() ? nullptr : std::static_pointer_cast<ServerServiceAdmin>(*found);
}

}  // namespace tarvel::server
