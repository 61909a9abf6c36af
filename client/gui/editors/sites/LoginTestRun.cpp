#include "client/gui/editors/sites/LoginTestRun.h"

#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/PercentEncoding.h"

namespace tarvel::client {

std::string RunIsolatedLoginTest(const NetworkEngine& live_engine, const LoginScriptDomain& script,
                                 const std::string& domain, const LoginCredentials& credentials,
                                 const LoginObservers& observers) {
    std::string outcome;
    ReportErrors(
        [&] {
            const auto engine = std::make_shared<NetworkEngine>(
                live_engine.client(), std::make_shared<NetworkBandwidthManager>(),
                std::make_shared<NetworkSessionManager>(), live_engine.domain_manager().Duplicate(),
                std::make_shared<NetworkLoginManager>());
            const ScopeExit shut_down([&] { engine->Shutdown(); });
            engine->Start();
            outcome = script.Start(*engine, NetworkContext(NETWORK_CONTEXT_DOMAIN, domain), credentials, observers);
        },
        [&] {
            outcome = DescribeError().text;
            ShowException();
        });
    return outcome;
}

CredentialMask::CredentialMask(const LoginScriptDomain& script, const LoginCredentials& credentials) {
    for (const LoginCredentialDefinition& definition : script.GetCredentialDefinitions()) {
        const auto found = credentials.find(definition.GetName());
        if (!definition.ShouldHide() || found == credentials.end() || found->second.empty()) continue;

        const std::string& value = found->second;
        std::string form_encoded = PercentEncode(value, " ");
        std::ranges::replace(form_encoded, ' ', '+');
        secrets_.insert(secrets_.end(), {value, PercentEncode(value, ""), PercentEncode(value, "/"), form_encoded});
    }
    std::ranges::sort(secrets_, std::greater(), [](const std::string& secret) { return secret.size(); });
}

std::string CredentialMask::Apply(std::string_view text) const {
    std::string masked;
    while (!text.empty()) {
        const auto secret = std::ranges::find_if(secrets_, [&](const std::string& s) { return text.starts_with(s); });
        if (secret == secrets_.end()) {
            masked += text.front();
            text.remove_prefix(1);
        } else {
            masked += "********";
            text.remove_prefix(secret->size());
        }
    }
    return masked;
}

}  // namespace tarvel::client
