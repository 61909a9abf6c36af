#pragma once

#include <memory>
#include <vector>

// The few things that the services' windows need of the controller, so that they need not include its large header.
// Thread-safe.

namespace tarvel::client {

class APIPermissionsRequest;
class GUIContext;
class RepositorySync;
class Service;

RepositorySync& GetRepositorySync(const GUIContext& context);
APIPermissionsRequest& GetAPIPermissionsRequest(const GUIContext& context);

// Replaces the client's services by this complete list. Waits for the database.
void SetClientServices(const GUIContext& context, const std::vector<std::shared_ptr<Service>>& services);

}  // namespace tarvel::client
