#pragma once

#include "foundation/network/http/TarvelService.h"
#include "server/http/Sites.h"

namespace tarvel::server {

// The site of a service with accounts: how to get one, log in, and manage those of others.
class TarvelServiceRestricted : public TarvelService {
public:
    TarvelServiceRestricted(const ServerServicePtr& service, const SiteContext& context);
};

}  // namespace tarvel::server
