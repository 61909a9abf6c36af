#include "client/downloader/network/NetworkJobTarvel.h"

#include <fmt/format.h>

#include "client/core/services/ServiceRestricted.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/domains/URLTools.h"
#include "client/downloader/network/HttpClient.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/parsing/DecimalInteger.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

bool TellsOfChangedCertificate(std::string_view text) {
    return text.find("presented a different certificate") != std::string_view::npos;
}

NetworkJobTarvel::NetworkJobTarvel(ServiceKey service_key, std::string method, std::string url,
                                   NetworkJobArguments arguments)
    : NetworkJob(Contexts{.all = {GLOBAL_NETWORK_CONTEXT, NetworkContext(NETWORK_CONTEXT_TARVEL, service_key)},
                          .session = NetworkContext(NETWORK_CONTEXT_TARVEL, service_key),
                          .login = NetworkContext(NETWORK_CONTEXT_TARVEL, service_key)},
                 std::move(method), std::move(url), std::move(arguments)),
      service_key_(std::move(service_key)) {}

void NetworkJobTarvel::PrepareRequest(NetworkEngine& engine, HttpClientRequest& request) {
    ServicePtr service = engine.client().services.GetService(service_key_);
    restricted_service_ = std::dynamic_pointer_cast<ServiceRestricted>(service);
    if (restricted_service_) restricted_service_->GetAccount()->ReportRequestUsed();

    request.headers["User-Agent"] = GetServiceUserAgent();
    request.verify_certificate = false;
    // The test service stands for whichever server the user is trying out.
    if (service_key_ == TEST_SERVICE_KEY) {
        if (!expected_certificate_) return;
        request.check_certificate = [expected = *expected_certificate_](const Bytes& fingerprint) {
            if (fingerprint == expected) return;
            throw CertificateChangedException(fmt::format(
                "The server presented a different certificate than before (SHA-256 {}), so nothing was sent to it. "
                "Somebody may be intercepting the connection. If its admin did replace the certificate, press 'forget "
                "pinned certificate' and try again.",
                fingerprint.ToHex()));
        };
        return;
    }
    request.check_certificate = [this, &engine, name = service->GetName()](const Bytes& fingerprint) {
        if (engine.session_manager().CheckOrPinCertificate(service_key_, fingerprint)) return;
        throw CertificateChangedException(fmt::format(
            "The server of \"{}\" presented a different certificate than before (SHA-256 {}), so nothing was sent to "
            "it. Somebody may be intercepting the connection. If its admin did replace the certificate, accept the new "
            "one in 'review services'. If not, press 'refresh account' there to try again.",
            name, fingerprint.ToHex()));
    };
}

void NetworkJobTarvel::CheckResponse(const HttpClientResponse& response) {
    if (!restricted_service_ && !expected_type_) return;
    const char* service_type =
        service_string_lookup[restricted_service_ ? restricted_service_->GetServiceType() : *expected_type_];
    std::string server = response.GetHeader("server").value_or("");
    std::vector<std::string_view> parts = SplitAt(server, '/');
    std::optional<int64_t> version = parts.size() == 2 ? ReadDecimalInteger(parts[1]) : std::nullopt;
    if (!HasText(server, service_type) || !version) {
        throw WrongServiceTypeException(fmt::format("Target was not a {}!", service_type));
    }
    if (*version == NETWORK_VERSION) return;
    throw NetworkVersionException(
        fmt::format("Network version mismatch! The server's network version was {}, whereas your client's is {}! {}",
                    *version, NETWORK_VERSION,
                    *version > NETWORK_VERSION
                        ? "Your client is out of date; please download the latest release."
                        : "The server is out of date; please ask its admin to update to the latest release."));
}

void NetworkJobTarvel::ReportDataUsed(NetworkEngine& engine, int64_t num_bytes) {
    if (restricted_service_) restricted_service_->GetAccount()->ReportDataUsed(num_bytes);
    NetworkJob::ReportDataUsed(engine, num_bytes);
}

}  // namespace tarvel::client
