#include "client/downloader/services/EngineServiceNetwork.h"

#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJobTarvel.h"
#include "foundation/base/ScopeExit.h"

namespace tarvel::client {

namespace {

NetworkContext GetContext(const ServiceKey& service_key) {
    return NetworkContext(NETWORK_CONTEXT_TARVEL, service_key);
}

}  // namespace

ServiceResponse EngineServiceNetwork::Request(const ServiceRequest& request) {
    bool is_get = request.method == GET;
    NetworkJobArguments arguments{.temp_path = request.temp_path};
    if (!is_get) arguments.body = request.body.str();
    arguments.body_path = request.body_path;
    auto job = std::make_shared<NetworkJobTarvel>(request.service_key, is_get ? "GET" : "POST", request.url,
                                                  std::move(arguments));
    for (const auto& [name, value] : request.headers) job->AddAdditionalHeader(name, value);
    job->SetForLogin(request.login);
    if (request.repeatable) job->SetRepeatable();
    if (request.urgent) {
        job->OverrideBandwidth();
        job->OnlyTryConnectionOnce();
    }

    if (request.popup) request.popup->SetVariable(popup_network_job, job);
    ScopeExit hide([&] {
        if (request.popup) request.popup->SetVariable(popup_network_job, nullptr);
    });
    engine_.AddJob(job);
    job->WaitUntilDone(request.popup.get());
    return {job->GetContentType().value_or(""), job->GetContentBytes()};
}

bool EngineServiceNetwork::CanDoWork(const ServiceKey& service_key, int64_t threshold) {
    return engine_.bandwidth_manager().CanDoWork({GLOBAL_NETWORK_CONTEXT, GetContext(service_key)}, 1, 1048576,
                                                 threshold);
}

void EngineServiceNetwork::DropSession(const ServiceKey& service_key) {
    engine_.session_manager().ClearSession(GetContext(service_key));
}

std::string EngineServiceNetwork::GetBandwidthCurrentMonthSummary(const ServiceKey& service_key) {
    return engine_.bandwidth_manager().GetCurrentMonthSummary(GetContext(service_key));
}

std::vector<BandwidthGauge> EngineServiceNetwork::GetBandwidthStringsAndGaugeTuples(const ServiceKey& service_key) {
    return engine_.bandwidth_manager().GetBandwidthStringsAndGaugeTuples(GetContext(service_key));
}

}  // namespace tarvel::client
