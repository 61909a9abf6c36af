#pragma once

#include "client/http/TarvelClientService.h"

namespace tarvel::client {

// The local booru: shows the files that the user shared, as web pages, to whoever has the link.
class TarvelServiceBooru : public TarvelClientService {
public:
    TarvelServiceBooru(const std::shared_ptr<ServiceLocalServerService>& service, const LocalSiteContext& context);
};

}  // namespace tarvel::client
