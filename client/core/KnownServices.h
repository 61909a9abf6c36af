#pragma once

#include <optional>
#include <string>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/Enumerations.h"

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

}  // namespace tarvel::client
