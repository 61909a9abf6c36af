#include "client/gui/manage/tags/TagServices.h"

#include <fmt/format.h>

#include "client/core/services/ServiceRestricted.h"
#include "client/core/services/ServicesManager.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

KnownService ToKnownService(const Service& service) {
    return {service.GetServiceKey(), service.GetServiceType(), service.GetName()};
}

bool AccountHasPermission(const ServicesManager& services, const ServiceKey& service_key, ContentType content_type,
                          PermissionAction action) {
    if (!services.ServiceExists(service_key)) return false;
    const auto repository = std::dynamic_pointer_cast<ServiceRestricted>(services.GetService(service_key));
    return repository && repository->HasPermission(content_type, action);
}

void CheckServiceExists(const KnownServices& services, const KnownService& service) {
    if (!services.FindKnownService(service.key))
        throw VetoException(fmt::format("The service \"{}\" has been deleted.", service.name));
}

void CheckChangesCanBeSaved(const KnownServices& services, const KnownService& service,
                            const std::function<void()>& drop_changes) {
    if (services.FindKnownService(service.key)) return;
    drop_changes();
    throw VetoException(fmt::format(
        "The service \"{}\" has been deleted, so its changes were dropped. Nothing has been saved yet: apply again to "
        "save your changes to the other services.",
        service.name));
}

}  // namespace tarvel::client
