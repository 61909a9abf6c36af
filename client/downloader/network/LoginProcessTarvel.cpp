#include "client/downloader/network/LoginProcessTarvel.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/services/ServiceRemote.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJobTarvel.h"
#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

namespace {

// Returns null when the service is gone.
std::shared_ptr<ServiceRemote> FindService(NetworkEngine& engine, const NetworkContext& context) {
    try {
        return std::dynamic_pointer_cast<ServiceRemote>(engine.client().services.GetService(context.GetKey()));
    } catch (const DataMissing&) {
        return nullptr;
    }
}

}  // namespace

bool LoginScriptTarvel::IsLoggedIn(NetworkEngine& engine, const NetworkContext& context) {
    // GetSession drops expired cookies.
    return std::ranges::any_of(engine.session_manager().GetSession(context)->cookies.GetCookies(),
                               [](const Cookie& cookie) { return cookie.name == "session_key"; });
}

void LoginScriptTarvel::CheckCanLogin(NetworkEngine& engine, const NetworkContext& context) {
    const std::shared_ptr<ServiceRemote> service = FindService(engine, context);
    if (!service) throw ValidationException("Service does not exist!");
    ReportErrors([&] { service->CheckFunctional({.bandwidth = false, .account = false}); },
                 [] {
                     throw ValidationException(fmt::format(
                         "Service has had a recent error or is otherwise not functional! Specific error was:"
                         "\n\n{}\n\nYou might like to try refreshing its account in 'review services'.",
                         DescribeError().text));
                 });
}

void LoginScriptTarvel::Start(NetworkEngine& engine, const NetworkContext& context) {
    const std::shared_ptr<ServiceRemote> service = FindService(engine, context);
    if (!service) return;

    auto log_in = [&] {
        const std::optional<Bytes> access_key = service->GetCredentials().GetAccessKey();
        if (!access_key) throw MissingCredentialsException("This service has no access key!");
        auto job = std::make_shared<NetworkJobTarvel>(context.GetKey(), "GET", service->GetBaseURL() + "session_key");
        job->SetForLogin(true);
        job->AddAdditionalHeader("Tarvel-Key", access_key->ToHex());
        engine.AddJob(job);
        try {
            job->WaitUntilDone();
        } catch (const CertificateChangedException& error) {
            ShowText(error.what());  // only the user can end this
            throw;
        }

        if (IsLoggedIn(engine, context)) {
            Print(fmt::format("Successfully logged into {}.", service->GetName()));
        } else {
            service->DelayFutureRequests("Could not log in for unknown reason.");
        }
    };
    ReportErrors(log_in, [&] { service->DelayAfterError(); });
}

LoginProcessTarvel::LoginProcessTarvel(NetworkEngine& engine, NetworkContext context)
    : engine_(engine.weak_from_this()), context_(std::move(context)) {}

void LoginProcessTarvel::DoStart() {
    if (const std::shared_ptr<NetworkEngine> engine = engine_.lock()) LoginScriptTarvel::Start(*engine, context_);
}

}  // namespace tarvel::client
