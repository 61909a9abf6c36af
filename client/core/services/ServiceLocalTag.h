#pragma once

#include "client/core/services/Service.h"

namespace tarvel::client {

// Tags that stay in this client. It has no settings of its own.
class ServiceLocalTag : public Service {
public:
    using Service::Service;
};

}  // namespace tarvel::client
