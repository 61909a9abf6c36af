#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Enumerations.h"

namespace tarvel::client {

// What texts, lists and records need to know of a service.
struct KnownService {
    ServiceKey key;
    ServiceType type = NULL_SERVICE;
    std::string name;
    int num_stars = 0;  // numerical rating services only
    bool allow_zero = true;
};

// Answers which services there are. The ServicesManager does; any thread may call.
class KnownServices {
public:
    virtual ~KnownServices() = default;

    virtual std::optional<KnownService> FindKnownService(const ServiceKey& service_key) const = 0;
    virtual std::vector<KnownService> GetKnownServices(const std::vector<ServiceType>& types) const = 0;  // by name
};

// Stored objects that name services leave out or replace those that are gone. They do so as they are written or read,
// deep within other objects, where nobody can hand them the services: so the controller names these once it has them.
// Before that, and after their end, there are none, and such objects stay as they are. Any thread may call both.
void SetServicesOfStoredObjects(std::weak_ptr<const KnownServices> services);
std::shared_ptr<const KnownServices> GetServicesOfStoredObjects();

}  // namespace tarvel::client
