#include "client/http/api/TarvelServiceClientAPI.h"

namespace tarvel::client {

TarvelServiceClientAPI::TarvelServiceClientAPI(const std::shared_ptr<ServiceLocalServerService>& service,
                                               const LocalSiteContext& context)
    : TarvelClientService(service, context) {
    AddAccountPaths();
    AddAddFilesPaths();
    AddAddTagsPaths();
    AddAddURLsPaths();
    AddGetFilesPaths();
    AddManageCookiesPaths();
    AddManagePagesPaths();
}

}  // namespace tarvel::client
