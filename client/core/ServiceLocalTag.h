#pragma once

#include "client/core/Service.h"

namespace tarvel::client {

// Tags that stay in this client. It has no settings of its own.
class ServiceLocalTag : public Service {
public:
    using Service::Service;
};

}  // namespace tarvel::client
