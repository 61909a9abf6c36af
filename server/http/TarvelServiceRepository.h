#pragma once

#include "server/http/TarvelServiceRestricted.h"

namespace tarvel::server {

// The site of a repository: its updates, what its users send it, and what they propose to its moderators.
class TarvelServiceRepository : public TarvelServiceRestricted {
public:
    TarvelServiceRepository(const ServerServicePtr& service, const SiteContext& context);
};

}  // namespace tarvel::server
