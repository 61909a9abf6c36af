#pragma once

#include "client/downloader/network/LoginScriptDomain.h"

namespace tarvel::client {

// A trial of a login script. No windows.

// Runs the script on an engine of its own, so that the client's logins, cookies and bandwidth records stay as they are.
// Returns the outcome as a text; an error is also shown as a popup. It waits for the network: call it on a worker.
std::string RunIsolatedLoginTest(const NetworkEngine& live_engine, const LoginScriptDomain& script,
                                 const std::string& domain, const LoginCredentials& credentials,
                                 const LoginObservers& observers);

// Hides the passwords of a test run wherever they occur in a text, plain or percent-encoded.
class CredentialMask {
public:
    CredentialMask(const LoginScriptDomain& script, const LoginCredentials& credentials);

    std::string Apply(std::string_view text) const;

private:
    std::vector<std::string> secrets_;  // longest first; none is empty
};

}  // namespace tarvel::client
