#pragma once

#include <cstdint>
#include <string>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Enumerations.h"

namespace tarvel {

// A service that this program offers over HTTP, as the site that serves it sees it: the server's repositories and
// administration, the client's local booru and API. Any thread may call it.
class ServedService {
public:
    virtual ~ServedService() = default;

    virtual const ServiceKey& GetServiceKey() const = 0;
    virtual ServiceType GetServiceType() const = 0;
    virtual std::string GetName() const = 0;

    virtual bool AllowsNonLocalConnections() const = 0;
    virtual bool SupportsCORS() const = 0;
    virtual bool LogsRequests() const = 0;

    // Whether the service's own rules allow another request.
    virtual bool BandwidthOK() const = 0;
    virtual void ReportDataUsed(int64_t num_bytes) = 0;
    virtual void ReportRequestUsed() = 0;
};

}  // namespace tarvel
