#pragma once

#include "client/core/services/ServiceLocalServerService.h"
#include "client/http/LocalSites.h"
#include "foundation/network/http/TarvelService.h"

namespace tarvel::client {

// A site that the client itself offers. Its paths admit other machines only when the service does.
class TarvelClientService : public TarvelService {
protected:
    TarvelClientService(const std::shared_ptr<ServiceLocalServerService>& service, const LocalSiteContext& context)
        : TarvelService(service),
          domain_(service->AllowsNonLocalConnections() ? REMOTE_DOMAIN : LOCAL_DOMAIN),
          context_(context) {}

    template <class Resource>
    void AddClientResource(const std::string& path) {
        AddResource<Resource>(path, domain_, context_);
    }

private:
    const TarvelDomain domain_;
    const LocalSiteContext& context_;
};

// One of their paths. It answers while the service's bandwidth rules allow it.
class TarvelClientResource : public TarvelResource {
public:
    TarvelClientResource(std::shared_ptr<ServedService> service, TarvelDomain domain, const LocalSiteContext& context)
        : TarvelResource(std::move(service), domain), context_(context) {}

protected:
    void CheckService(TarvelRequest& request) override;

    const LocalSiteContext& context_;
};

}  // namespace tarvel::client
