#pragma once

#include <functional>

#include "client/core/services/KnownServices.h"

// What the tag dialogs ask about the services that they edit. Thread-safe.
namespace tarvel::client {

class Service;
class ServicesManager;

KnownService ToKnownService(const Service& service);

// Whether the service is a repository whose account has the permission.
bool AccountHasPermission(const ServicesManager& services, const ServiceKey& service_key, ContentType content_type,
                          PermissionAction action);

// Throws VetoException if the service was deleted while its window was open.
void CheckServiceExists(const KnownServices& services, const KnownService& service);

// The same for a dialog's OK, before anything is written. It first drops the service's changes, so that the next OK
// saves those of the other services.
void CheckChangesCanBeSaved(const KnownServices& services, const KnownService& service,
                            const std::function<void()>& drop_changes);

}  // namespace tarvel::client
