#pragma once

#include <gmock/gmock.h>

#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"
#include "tests/support/WaitFor.h"
#include "tests/support/web/WebServer.h"

namespace tarvel::client {

// An engine without limits, a web server, and a clock that stands still. The test makes the engine's passes itself.
class EngineFixture : public testing::Test {
protected:
    ~EngineFixture() override {
        for (const auto& [status, job] : engine_->GetJobsSnapshot()) job->Cancel();
        engine_->Shutdown();
        workers_.Shutdown();
        workers_.Join();
    }

    template <class Condition>
    bool RunUntil(const Condition& condition) {
        return test::WaitFor([&] {
            engine_->ProcessJobs();
            publisher_.Process();
            return condition();
        });
    }

    static NetworkJobPtr Make(std::string url, std::string method = "GET", NetworkJobArguments arguments = {}) {
        return std::make_shared<NetworkJob>(std::move(method), std::move(url), std::move(arguments));
    }
    NetworkJobPtr Add(NetworkJobPtr job) {
        engine_->AddJob(job);
        return job;
    }

    // Runs the job to its end. Returns its text, or the kind and text of its error. Waits for retries are skipped.
    std::string Finish(const NetworkJobPtr& job) {
        if (job->NoEngineYet()) Add(job);
        waits_.clear();
        EXPECT_TRUE(RunUntil([&] {
            if (job->CurrentlyWaitingOnConnectionError()) {
                waits_.push_back(job->GetStatus().text);
                job->OverrideConnectionErrorWait();
            }
            return job->IsDone();
        }));
        try {
            job->WaitUntilDone();
            return job->GetContentText();
        } catch (...) {
            return fmt::format("{}: {}", DescribeError().kind, DescribeError().text);
        }
    }
    std::string Get(std::string_view target) { return Finish(Make(server_.GetURL(target))); }

    test::TestClock clock_;
    test::TemporaryFolder folder_;
    test::WebServer server_;
    Publisher publisher_;
    WorkerPools workers_;
    ClientOptions options_;
    std::shared_ptr<ServicesManager> services_ = std::make_shared<ServicesManager>(publisher_);
    std::shared_ptr<NetworkEngine> engine_ = std::make_shared<NetworkEngine>(
        NetworkEngine::Client{publisher_, workers_, options_, *services_}, std::make_shared<NetworkBandwidthManager>(),
        std::make_shared<NetworkSessionManager>(), std::make_shared<NetworkDomainManager>(),
        std::make_shared<NetworkLoginManager>());
    std::vector<std::string> waits_;  // the statuses of the retry waits of the last Finish
};

}  // namespace tarvel::client
