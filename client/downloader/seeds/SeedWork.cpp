#include "client/downloader/seeds/SeedWork.h"

#include <fmt/format.h>

#include "client/downloader/domains/ContactHeaders.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/URLTools.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/parsing/ParseFormula.h"
#include "client/downloader/seeds/ImportContext.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

void SeedHooks::RunNetworkJob(const NetworkJobPtr& job) const {
    GetImportContext().engine.AddJob(job);
    auto presentation = presentation_context_factory(job);
    job->WaitUntilDone(may_wait);
}

NetworkJobPtr MakePageJob(const SeedHooks& hooks, const std::string& seed_url, const std::string& url_to_fetch,
                          std::optional<std::string> referral_url) {
    NetworkJobArguments arguments;
    if (referral_url != seed_url && referral_url != url_to_fetch) arguments.referral_url = std::move(referral_url);
    return hooks.network_job_factory(url_to_fetch, std::move(arguments));
}

std::string GetExampleURLToFetch(const std::string& url) {
    try {
        return GetImportContext().domains().GetURLToFetchAndParser(url).first;
    } catch (const ParseException&) {
        return url;
    }
}

bool ImportsAreShuttingDown() {
    return TG::view_shutdown || IsThreadShuttingDown();
}

void RethrowIfShutdown() {
    try {
        throw;
    } catch (const ShutdownException&) {
        throw;
    } catch (...) {
        if (ImportsAreShuttingDown()) throw ShutdownException("Application shutting down!");
    }
}

std::string MakeErrorNote(const std::string& seed_data, std::exception_ptr error) {
    ErrorDescription description = DescribeError(error);
    try {
        std::rethrow_exception(std::move(error));
    } catch (const NotJSONException&) {
        description.text = "the site answered with something else than a list: a login or a check for robots?";
    } catch (...) {
        // Its own text says it.
    }
    Print(fmt::format("Error when processing {} !\n{}", GetLoggableURL(seed_data), description.trace));
    return fmt::format("{}… (Copy note to see full error)\n{}", description.text.substr(0, description.text.find('\n')),
                       description.trace);
}

URLFailure::URLFailure(const std::string& url) {
    try {
        throw;
    } catch (const VetoException& veto) {
        note = veto.what();
        cancelled = dynamic_cast<const CancelledException*>(&veto) != nullptr;
        return;
    } catch (const InsufficientCredentialsException&) {
        const std::string advice = AdviseContactHeader(GetImportContext().domains(), url);
        note = advice.empty() ? "403" : fmt::format("403: {}", advice);
        not_found = refused = true;
        return;
    } catch (const NotFoundException&) {
        note = "404";
        not_found = true;
        return;
    } catch (const NetworkException&) {
        network_error = true;
    } catch (...) {
    }
    status = STATUS_ERROR;
    note = MakeErrorNote(url, std::current_exception());
}

void URLFailure::ShowAndWait(const StatusHook& status_hook) const {
    if (status == STATUS_ERROR) {
        status_hook("error!");
        SleepUnlessShuttingDown(3);
    } else if (cancelled || not_found) {
        status_hook(cancelled ? "cancelled!" : note);
        SleepUnlessShuttingDown(2);
    }
}

}  // namespace tarvel::client
