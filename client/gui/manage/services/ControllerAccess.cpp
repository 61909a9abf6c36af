#include "client/gui/manage/services/ControllerAccess.h"

#include "client/controller/Controller.h"
#include "client/gui/widgets/base/GUIContext.h"

namespace tarvel::client {

RepositorySync& GetRepositorySync(const GUIContext& context) {
    return context.controller().repository_sync();
}

APIPermissionsRequest& GetAPIPermissionsRequest(const GUIContext& context) {
    return context.controller().api_permissions_request();
}

void SetClientServices(const GUIContext& context, const std::vector<ServicePtr>& services) {
    context.controller().SetServices(services);
}

}  // namespace tarvel::client
