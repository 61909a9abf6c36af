#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "client/core/jobs/JobKey.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/network/bandwidth/BandwidthRules.h"

namespace tarvel::client {

// A service's server showed another certificate than the pinned one, so nothing was sent to it. The user accepts the
// new one through NetworkSessionManager::ClearPinnedCertificate.
TARVEL_EXCEPTION(CertificateChangedException, ConnectionException);

// One request to the server of a service.
struct ServiceRequest {
    ServiceKey service_key;
    QueryType method = GET;
    std::string url;
    Bytes body;
    std::filesystem::path body_path;  // a file that is sent instead of `body`, if not empty
    std::vector<std::pair<std::string, std::string>> headers;
    std::optional<std::filesystem::path> temp_path;  // where the answer goes instead of into memory

    // Shows the request while it runs, and cancels it. Its owner deletes popup_network_job after the last request.
    JobKeyPtr popup;

    bool urgent = false;      // passes over the bandwidth rules, and tries one connection only
    bool login = false;       // needs no session
    bool repeatable = false;  // the server may get this POST twice, so it is sent again when the connection breaks
};

struct ServiceResponse {
    std::string content_type;
    Bytes body;
};

// What services need of the network engine, which counts their traffic and keeps their sessions. Any thread may call.
class ServiceNetwork {
public:
    virtual ~ServiceNetwork() = default;

    // Sends the request and waits for the response. Throws a network exception on failure, and ShutdownException if the
    // client exits meanwhile.
    virtual ServiceResponse Request(const ServiceRequest& request) = 0;

    // Returns whether the bandwidth rules allow requests. Rules whose span is at most `threshold` seconds are ignored.
    virtual bool CanDoWork(const ServiceKey& service_key, int64_t threshold) = 0;

    // The next request logs in again.
    virtual void DropSession(const ServiceKey& service_key) = 0;

    virtual std::string GetBandwidthCurrentMonthSummary(const ServiceKey& service_key) = 0;
    virtual std::vector<BandwidthGauge> GetBandwidthStringsAndGaugeTuples(const ServiceKey& service_key) = 0;
};

}  // namespace tarvel::client
