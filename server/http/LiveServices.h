#pragma once

#include <memory>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/Snapshot.h"
#include "foundation/network/repository/ServerService.h"

namespace tarvel::server {

// The services that this server runs now. An administrator may replace them at any time, so whoever needs one asks for
// it each time. Any thread may call it.
class LiveServices {
public:
    using List = std::vector<ServerServicePtr>;

    // Throws unless exactly one of them is an administration service.
    void Set(List services);

    List Get() const;
    ServerServicePtr Find(const ServiceKey& service_key) const;  // none: null
    std::shared_ptr<ServerServiceAdmin> GetAdmin() const;

private:
    Snapshot<List> services_{std::make_shared<const List>()};
};

}  // namespace tarvel::server
