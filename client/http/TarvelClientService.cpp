#include "client/http/TarvelClientService.h"

#include "foundation/base/Exceptions.h"

namespace tarvel::client {

void TarvelClientResource::CheckService(TarvelRequest& request) {
    TarvelResource::CheckService(request);
    if (!service_->BandwidthOK()) {
        throw BandwidthException("This service has run out of bandwidth. Please try again later.");
    }
}

}  // namespace tarvel::client
