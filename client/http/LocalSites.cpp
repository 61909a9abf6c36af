#include "client/http/LocalSites.h"

#include "client/http/api/TarvelServiceClientAPI.h"
#include "client/http/booru/TarvelServiceBooru.h"

namespace tarvel::client {

std::shared_ptr<HttpHandler> MakeLocalSite(const std::shared_ptr<ServiceLocalServerService>& service,
                                           const LocalSiteContext& context) {
    if (service->GetServiceType() == LOCAL_BOORU) return std::make_shared<TarvelServiceBooru>(service, context);
    return std::make_shared<TarvelServiceClientAPI>(service, context);
}

}  // namespace tarvel::client
