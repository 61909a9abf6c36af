#include "client/downloader/services/Downloader.h"

#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/downloader/services/EngineServiceNetwork.h"

namespace tarvel::client {

Downloader::Managers Downloader::Managers::MakeEmpty() {
    return {std::make_shared<NetworkBandwidthManager>(), std::make_shared<NetworkSessionManager>(),
            std::make_shared<NetworkDomainManager>(), std::make_shared<NetworkLoginManager>()};
}

Downloader::Downloader(NetworkEngine::Client client, const Managers& managers)
    : engine_(std::make_shared<NetworkEngine>(std::move(client), managers.bandwidth, managers.session, managers.domain,
                                              managers.login)),
      service_network_(std::make_unique<EngineServiceNetwork>(*engine_)) {}

Downloader::~Downloader() {
    Shutdown();
    engine_->client().services.GetSurroundings().network = nullptr;
}

void Downloader::Start() {
    domain_manager().Initialise();
    login_manager().Initialise();
    engine_->Start();
    engine_->client().services.GetSurroundings().network = service_network_.get();
}

void Downloader::Shutdown() {
    engine_->Shutdown();
}

}  // namespace tarvel::client
