#pragma once

#include <memory>

#include "client/downloader/network/NetworkEngine.h"

namespace tarvel::client {

class EngineServiceNetwork;

// The client's way to the network: owns the engine and its four managers, and connects the services to them. The
// controller makes it at boot and keeps it until all threads have ended. Thread-safe.
class Downloader {
public:
    struct Managers {
        std::shared_ptr<NetworkBandwidthManager> bandwidth;
        std::shared_ptr<NetworkSessionManager> session;
        std::shared_ptr<NetworkDomainManager> domain;
        std::shared_ptr<NetworkLoginManager> login;

        static Managers MakeEmpty();  // without limits or definitions, as for a test
    };

    Downloader(NetworkEngine::Client client, const Managers& managers);
    ~Downloader();

    void Start();     // from now on jobs run, and services can send requests
    void Shutdown();  // does not wait

    NetworkEngine& network_engine() const { return *engine_; }
    NetworkBandwidthManager& bandwidth_manager() const { return engine_->bandwidth_manager(); }
    NetworkSessionManager& session_manager() const { return engine_->session_manager(); }
    NetworkDomainManager& domain_manager() const { return engine_->domain_manager(); }
    NetworkLoginManager& login_manager() const { return engine_->login_manager(); }

private:
    const std::shared_ptr<NetworkEngine> engine_;
    const std::unique_ptr<EngineServiceNetwork> service_network_;
};

}  // namespace tarvel::client
