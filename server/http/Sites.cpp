#include "server/http/Sites.h"

#include "foundation/base/Exceptions.h"
#include "server/http/TarvelServiceAdmin.h"
#include "server/http/TarvelServiceRepositoryFile.h"

namespace tarvel::server {

std::shared_ptr<HttpHandler> MakeSite(const ServerServicePtr& service, const SiteContext& context) {
    switch (service->GetServiceType()) {
        case SERVER_ADMIN:
            return std::make_shared<TarvelServiceAdmin>(service, context);
        case TAG_REPOSITORY:
            return std::make_shared<TarvelServiceRepository>(service, context);
        case FILE_REPOSITORY:
            return std::make_shared<TarvelServiceRepositoryFile>(service, context);
        default:
            throw TarvelException("There is no site for this type of service!");
    }
}

}  // namespace tarvel::server
