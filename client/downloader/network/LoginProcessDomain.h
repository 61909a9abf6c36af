#pragma once

#include "client/downloader/domains/NetworkContext.h"
#include "client/downloader/network/LoginProcess.h"
#include "client/downloader/network/LoginScriptDomain.h"

namespace tarvel::client {

// Runs the login script of a web domain, with a popup that shows the steps and lets the user cancel.
class LoginProcessDomain : public LoginProcess {
public:
    LoginProcessDomain(NetworkEngine& engine, NetworkContext context, LoginScriptPtr script,
                       LoginCredentials credentials);

protected:
    void DoStart() override;

private:
    const std::weak_ptr<NetworkEngine> engine_;  // the engine owns this process
    const NetworkContext context_;
    const LoginScriptPtr script_;
    const LoginCredentials credentials_;
};

}  // namespace tarvel::client
