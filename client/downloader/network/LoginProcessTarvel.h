#pragma once

#include <memory>

#include "client/downloader/domains/NetworkContext.h"
#include "client/downloader/network/LoginProcess.h"

namespace tarvel::client {

class NetworkEngine;

// The fixed login of a repository service: its access key is exchanged for a "session_key" cookie. It has no state.
class LoginScriptTarvel {
public:
    static bool IsLoggedIn(NetworkEngine& engine, const NetworkContext& context);
    // Throws ValidationException when the service is gone or not functional.
    static void CheckCanLogin(NetworkEngine& engine, const NetworkContext& context);
    // A failure delays the service's future requests. It throws only ShutdownException.
    static void Start(NetworkEngine& engine, const NetworkContext& context);
};

class LoginProcessTarvel : public LoginProcess {
public:
    LoginProcessTarvel(NetworkEngine& engine, NetworkContext context);

protected:
    void DoStart() override;

private:
    const std::weak_ptr<NetworkEngine> engine_;  // the engine owns this process
    const NetworkContext context_;
};

}  // namespace tarvel::client
