#pragma once

#include "client/core/services/ServiceNetwork.h"

namespace tarvel::client {

class NetworkEngine;

// Sends the requests of services through a network engine, which must outlive it. Thread-safe.
class EngineServiceNetwork : public ServiceNetwork {
public:
    explicit EngineServiceNetwork(NetworkEngine& engine) : engine_(engine) {}

    ServiceResponse Request(const ServiceRequest& request) override;
    bool CanDoWork(const ServiceKey& service_key, int64_t threshold) override;
    void DropSession(const ServiceKey& service_key) override;
    std::string GetBandwidthCurrentMonthSummary(const ServiceKey& service_key) override;
    std::vector<BandwidthGauge> GetBandwidthStringsAndGaugeTuples(const ServiceKey& service_key) override;

private:
    NetworkEngine& engine_;
};

}  // namespace tarvel::client
