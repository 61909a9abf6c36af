#pragma once

#include "server/http/TarvelServiceRestricted.h"

namespace tarvel::server {

// The site of the administration service, for those who run the server.
class TarvelServiceAdmin : public TarvelServiceRestricted {
public:
    TarvelServiceAdmin(const ServerServicePtr& service, const SiteContext& context);
};

}  // namespace tarvel::server
