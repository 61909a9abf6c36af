#include "client/downloader/network/ParseNodeContentLink.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/downloader/domains/URLTools.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/downloader/parsing/ResolveURL.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

// Returns std::nullopt when the page cannot be fetched, after leaving the user time to read why.
std::optional<std::string> FetchLinkedPage(NetworkEngine& engine, JobKey& job_key, const std::string& url,
                                           const std::string& referral_url) {
    job_key.SetVariable(script_status, fmt::format("fetching {}", url));
    try {
        NetworkJobArguments request;
        request.referral_url = referral_url;
        auto job = std::make_shared<NetworkJob>("GET", url, std::move(request));
        job->OverrideBandwidth();
        engine.AddJob(job);
        job->WaitUntilDone(&job_key);
        return job->GetContentText();
    } catch (const URLClassException&) {
        return std::nullopt;  // such as "mailto:"
    } catch (const NotFoundException&) {
        job_key.SetVariable(script_status, "404 - nothing found");
    } catch (const NetworkException&) {
        job_key.SetVariable(script_status, "Network error! Details written to log.");
        Print(fmt::format("Problem fetching {}:", GetLoggableURL(url)));
        PrintException();
    }
    SleepUnlessShuttingDown(2);
    return std::nullopt;
}

}  // namespace

ParseResults ParseNodeContentLink::Parse(NetworkEngine& engine, JobKey& job_key, const std::string& text,
                                         const std::string& referral_url) const {
    ParseResults results;
    const std::vector<std::string> urls = ParseURLs(job_key, text, referral_url);
    int64_t number = 0;
    for (const std::string& url : urls) {
        job_key.SetVariable(script_gauge, {++number, std::ssize(urls)});
        std::optional<std::string> page;
        try {
            page = FetchLinkedPage(engine, job_key, url, referral_url);
        } catch (const CancelledException&) {
            break;
        }
        if (page)
            std::ranges::move(ParseLookupNodes(children_, engine, job_key, *page, url), std::back_inserter(results));
        if (job_key.IsCancelled()) throw CancelledException("Job was cancelled.");
    }
    return results;
}

std::vector<std::string> ParseNodeContentLink::ParseURLs(JobKey& job_key, const std::string& text,
                                                         const std::string& referral_url) const {
    std::vector<std::string> urls = formula_->ParseTexts({}, text);
    for (std::string& url : urls) {
        url = ResolveURL(referral_url, url);
        job_key.AddURL(url);
    }
    return urls;
}

std::array<std::string, 3> ParseNodeContentLink::ToPrettyStrings() const {
    return {name_, "link", ConvertParsableContentToPrettyString(GetParsableContent())};
}

}  // namespace tarvel::client
