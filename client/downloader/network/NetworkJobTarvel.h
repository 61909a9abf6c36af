#pragma once

#include "client/core/services/ServiceNetwork.h"
#include "client/downloader/network/NetworkJob.h"

namespace tarvel::client {

class ServiceRestricted;

// Whether a service's status or another text passes on what a CertificateChangedException said.
bool TellsOfChangedCertificate(std::string_view text);

// A request to the server of one of the client's services. It checks the server's pinned certificate, type and network
// version, and counts towards the service's account.
class NetworkJobTarvel : public NetworkJob {
public:
    NetworkJobTarvel(ServiceKey service_key, std::string method, std::string url, NetworkJobArguments arguments = {});

    // For the test service, which has no type and no pinned certificate of its own. Call before AddJob.
    void ExpectServiceType(ServiceType service_type) { expected_type_ = service_type; }
    void ExpectCertificate(std::optional<Bytes> fingerprint) { expected_certificate_ = std::move(fingerprint); }

    bool WillingToWaitOnInvalidLogin() const override { return false; }
    bool IsTarvelJob() const override { return true; }

protected:
    void PrepareRequest(NetworkEngine& engine, HttpClientRequest& request) override;
    void CheckResponse(const HttpClientResponse& response) override;
    void ReportDataUsed(NetworkEngine& engine, int64_t num_bytes) override;

private:
    const ServiceKey service_key_;
    std::shared_ptr<ServiceRestricted> restricted_service_;  // null for other services; only the worker uses it
    std::optional<ServiceType> expected_type_;
    std::optional<Bytes> expected_certificate_;
};

}  // namespace tarvel::client
