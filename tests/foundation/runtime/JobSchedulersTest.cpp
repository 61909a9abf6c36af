#include <gtest/gtest.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/WaitFor.h"

namespace tarvel {
namespace {

constexpr double long_enough = 20;  // for what should happen at once

struct JobSchedulersTest : testing::Test {
    WorkerPools workers;
    JobSchedulers schedulers{workers};
    std::atomic<int> runs{0};

    void SetUp() override { schedulers.Start(); }
    void TearDown() override {
        schedulers.Shutdown();
        workers.Shutdown();
        workers.Join();
    }
    void AwaitRuns(int count) const {
        EXPECT_TRUE(test::WaitFor([&] { return runs >= count; })) << runs;
    }
    std::function<void()> CountRuns() {
        return [this] { ++runs; };
    }
};

TEST_F(JobSchedulersTest, RunsManyJobsInTheirTimes) {
    EXPECT_EQ(schedulers.GetAppropriateJobScheduler(1.0).get(), &schedulers.fast());
    EXPECT_EQ(schedulers.GetAppropriateJobScheduler(1.01).get(), &schedulers.slow());
    auto later = schedulers.CallLater(1000, "later", CountRuns());
    auto cancelled = schedulers.CallLater(0.05, "cancelled", CountRuns());
    cancelled->Cancel();
    for (int i = 0; i < 25; ++i) schedulers.CallLater(0.01, "soon", CountRuns());
    schedulers.CallLater(0.1, "when the cancelled one would have run", CountRuns());
    AwaitRuns(26);
    EXPECT_EQ(runs, 26);
    EXPECT_EQ(schedulers.slow().GetPrettyJobSummary(), "1 jobs:\nSchedulableJob: later next in 16 minutes 39 seconds");
    later->Wake();
    AwaitRuns(27);
}

TEST_F(JobSchedulersTest, GoesOnWhenTheSystemTimeIsSetBack) {
    static struct : Clock {
        std::atomic<double> set_back{0};
        double Now() const override { return Clock::Now() - set_back; }
    } clock;  // static, as threads may still ask it for the time when this test ends
    ScopedClock scoped(clock);
    schedulers.CallRepeating(0, 0.01, "repeats", CountRuns());
    AwaitRuns(1);
    clock.set_back = 86400;
    AwaitRuns(runs + 10);
}

TEST_F(JobSchedulersTest, RepeatsAfterErrorsUntilCancelled) {
    test::ShownErrors shown;
    auto job = schedulers.CallRepeating(0, 0.01, "fails", [this] {
        ++runs;
        throw DataMissing("again");
    });
    AwaitRuns(3);
    job->Cancel();
    EXPECT_TRUE(job->IsFinishedWorking());
    EXPECT_TRUE(test::WaitFor([&] { return !job->CurrentlyWorking(); }));
    int last = runs;
    Sleep(0.05);
    EXPECT_EQ(runs, last);
    EXPECT_EQ(shown.Get().size(), last);
}

TEST_F(JobSchedulersTest, AWakeUpDuringARunIsNotLost) {
    Event begun, go_on;
    auto job = schedulers.CallRepeating(0, 1000, "slow", [&] {
        ++runs;
        begun.Set();
        go_on.Wait(long_enough);
    });
    ASSERT_TRUE(begun.Wait(long_enough));
    job->Wake();
    go_on.Set();
    AwaitRuns(2);
    EXPECT_TRUE(test::WaitFor([&] { return !job->CurrentlyWorking(); }));
    EXPECT_GT(job->GetTimeDeltaUntilDue(), 990);
}

TEST_F(JobSchedulersTest, SlotsLimitAndAlwaysComeBack) {
    schedulers.slots().SetMaximum("narrow", 1);
    ASSERT_TRUE(schedulers.slots().AcquireThreadSlot("narrow"));
    auto waits = schedulers.CallLater(0.02, "waits", CountRuns());
    waits->SetThreadSlotType("narrow");
    EXPECT_TRUE(test::WaitFor([&] { return waits->GetTimeDeltaUntilDue() > 5; }));  // put off by ten seconds
    EXPECT_EQ(runs, 0);
    schedulers.slots().ReleaseThreadSlot("narrow");
    waits->Wake();
    AwaitRuns(1);

    // Cancelled after it was given the slot: nothing runs, and the slot is free again.
    auto job = std::make_shared<SchedulableJob>(schedulers.GetAppropriateJobScheduler(0), 0, "cancelled", CountRuns());
    job->SetThreadSlotType("narrow");
    EXPECT_TRUE(test::WaitFor([&] { return job->SlotOK(); }));
    job->Cancel();
    job->StartWork();
    EXPECT_TRUE(schedulers.slots().AcquireThreadSlot("narrow"));
    EXPECT_FALSE(schedulers.slots().AcquireThreadSlot("narrow"));
    EXPECT_EQ(runs, 1);
    EXPECT_TRUE(schedulers.slots().AcquireThreadSlot("never heard of"));
}

// Everything at once, and a shutdown in the middle.
TEST_F(JobSchedulersTest, BearsChangesFromAllThreads) {
    std::atomic<bool> stop{false};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            while (!stop) {
                std::vector<std::shared_ptr<RepeatingJob>> jobs;
                for (int j = 0; j < 20; ++j)
                    jobs.push_back(schedulers.CallRepeating(j % 2 ? 0 : 1000, 0.001, "busy", CountRuns()));
                for (int j = 0; j < 200; ++j) j % 3 ? jobs[j % 20]->Wake() : jobs[j % 20]->Delay(0.002);
                std::this_thread::yield();
                for (const auto& job : jobs) job->Cancel();
            }
        });
    }
    AwaitRuns(1000);
    schedulers.Shutdown();
    stop = true;
    for (auto& thread : threads) thread.join();
}

}  // namespace
}  // namespace tarvel
