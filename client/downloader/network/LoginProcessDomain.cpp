#include "client/downloader/network/LoginProcessDomain.h"

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/network/NetworkEngine.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

LoginProcessDomain::LoginProcessDomain(NetworkEngine& engine, NetworkContext context, LoginScriptPtr script,
                                       LoginCredentials credentials)
    : engine_(engine.weak_from_this()),
      context_(std::move(context)),
      script_(std::move(script)),
      credentials_(std::move(credentials)) {}

void LoginProcessDomain::DoStart() {
    const std::shared_ptr<NetworkEngine> engine = engine_.lock();
    if (!engine) return;
    const std::string domain = context_.GetText();

    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job_key->SetVariable(popup_title, fmt::format("Logging in {}", domain));
    ScopeExit finish([&] {
        job_key->Finish();
        job_key->Delete(4);
    });
    engine->client().publisher.pub(topic::message, job_key);

    Print(fmt::format("Starting login for {}", domain));
    const std::string result = script_->Start(*engine, context_, credentials_, {.job_key = job_key});
    Print(fmt::format("Finished login for {}. Result was: {}", domain, result));
    job_key->SetVariable(popup_text_1, result);
}

}  // namespace tarvel::client
