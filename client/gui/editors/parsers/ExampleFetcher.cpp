#include "client/gui/editors/parsers/ExampleFetcher.h"

#include <fmt/format.h>

#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"
#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

namespace {

using Outcome = FetchedExample::Outcome;

// Call it inside a catch block.
FetchedExample ReportFailure() {
    ShowException();
    return {Outcome::FAILED, fmt::format("fetch failed:\n\n{}", DescribeError().text)};
}

FetchedExample WaitForPage(NetworkJob& job) {
    try {
        job.WaitUntilDone();
        return {Outcome::FETCHED, job.GetContentText()};
    } catch (const ShutdownException&) {
        throw;
    } catch (const CancelledException&) {
        return {Outcome::CANCELLED, "fetch cancelled"};
    } catch (const std::exception&) {
        return ReportFailure();
    }
}

}  // namespace

ExampleFetcher::~ExampleFetcher() {
    if (job_) job_->Cancel();
}

void ExampleFetcher::Fetch(const std::string& url, const std::optional<std::string>& referral_url,
                           NetworkJobControl* job_control, const std::function<void(FetchedExample)>& then) {
    tasks_.CancelAll();
    if (job_) job_->Cancel();
    if (job_control) job_control->ClearNetworkJob();

    try {
        job_ = std::make_shared<NetworkJob>("GET", url, NetworkJobArguments{.referral_url = referral_url});
    } catch (const URLClassException&) {
        return then(ReportFailure());
    }
    job_->OverrideBandwidth();
    if (job_control) job_control->SetNetworkJob(job_);
    context_.network_engine().AddJob(job_);

    tasks_.Run(
        "fetch example data", [job = job_] { return WaitForPage(*job); },
        [this, job_control, then](FetchedExample fetched) {
            job_.reset();
            if (job_control) job_control->ClearNetworkJob();
            then(std::move(fetched));
        });
}

}  // namespace tarvel::client
