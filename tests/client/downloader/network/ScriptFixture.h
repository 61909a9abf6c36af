#pragma once

#include <algorithm>
#include <future>

#include "client/downloader/network/RegisterLoginObjects.h"
#include "client/downloader/parsing/RegisterParsingObjects.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "tests/client/downloader/network/EngineFixture.h"
#include "tests/support/ShownErrors.h"

namespace tarvel::client {

// For login and lookup scripts, which wait for their jobs and sleep between them.
class ScriptFixture : public EngineFixture {
protected:
    ScriptFixture() {
        RegisterBaseObjects();
        RegisterParsingObjects();
        RegisterLoginObjects();
    }

    // Lets time pass whenever no request is under way.
    template <class Condition>
    bool PassTimeUntil(const Condition& condition) {
        return RunUntil([&] {
            const auto jobs = engine_->GetJobsSnapshot();
            if (std::ranges::none_of(jobs, [](const auto& job) { return job.first == JOB_STATUS_RUNNING; })) {
                clock_.Advance(0.5);
                ThreadRecord nobody{false};
                ShutdownThread(nobody);  // wakes sleeping threads, so that they see the new time
            }
            return condition();
        });
    }

    // Runs the work on another thread and returns its result.
    template <class Work>
    auto RunScript(Work work) {
        auto result = std::async(std::launch::async, work);
        EXPECT_TRUE(
            PassTimeUntil([&] { return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        return result.get();
    }

    test::ShownErrors shown_;
};

}  // namespace tarvel::client
