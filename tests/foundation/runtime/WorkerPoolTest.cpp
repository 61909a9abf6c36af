#include <atomic>

#include <gtest/gtest.h>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/threads/SerialQueue.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/WorkerPool.h"
#include "foundation/runtime/threads/Workers.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/WaitFor.h"

namespace tarvel {
namespace {

constexpr double long_enough = 20;  // for what should happen at once

// Keeps workers busy until it is opened.
struct Gate {
    Event open;
    std::atomic<int> waiting{0};

    std::function<void()> Call() {
        return [this] {
            ++waiting;
            open.Wait(long_enough);
        };
    }
    void AwaitWaiting(int count) const {
        EXPECT_TRUE(test::WaitFor([&] { return waiting >= count; }));
    }
};

TEST(WorkerPoolTest, QueuesWhenFullButNeverBehindItsOwnWorkers) {
    Gate gate;
    Event ran_inside, ran_outside;
    WorkerPool pool({.worker_name = "worker", .max_workers = 3});
    pool.Put("gate", gate.Call());
    pool.Put("gate", gate.Call());
    gate.AwaitWaiting(2);
    pool.Put("inside", [&] {
        gate.AwaitWaiting(2);
        pool.Put("inner", [&] { ran_inside.Set(); });
        EXPECT_TRUE(ran_inside.Wait(long_enough));
        gate.Call()();
    });
    EXPECT_TRUE(ran_inside.Wait(long_enough));
    gate.AwaitWaiting(3);
    while (pool.GetWorkers().size() > 3) pool.Maintain();  // ends the fourth worker, once it counts as idle
    pool.Put("outside", [&] { ran_outside.Set(); });
    EXPECT_EQ(pool.GetWorkers().size(), 3);
    EXPECT_FALSE(ran_outside.IsSet());
    pool.Maintain();  // must leave the worker with the queued call alone
    gate.open.Set();
    EXPECT_TRUE(ran_outside.Wait(long_enough));
}

TEST(WorkerPoolTest, AFreeWorkerHelpsABusyOne) {
    Gate stuck, busy;
    Event ran;
    std::atomic<int> count{0};
    WorkerPool pool({.worker_name = "worker", .max_workers = 2});
    pool.Put("stuck", stuck.Call());
    pool.Put("busy", busy.Call());
    stuck.AwaitWaiting(1);
    busy.AwaitWaiting(1);
    for (int i = 0; i < 20; ++i) {  // some of them behind the stuck one
        pool.Put("short", [&] {
            if (++count == 20) ran.Set();
        });
    }
    busy.open.Set();
    EXPECT_TRUE(ran.Wait(long_enough));
    stuck.open.Set();
}

TEST(WorkerPoolTest, ErrorsEndOnlyTheirCall) {
    test::ShownErrors shown;
    Gate gate;
    std::atomic<int> ran{0};
    WorkerPool pool({.worker_name = "worker", .max_workers = 1});
    pool.Put("gate", gate.Call());
    pool.Put("fails", [] { throw DataMissing("gone"); });
    pool.Put("ends the thread", [] { throw ShutdownException(); });
    pool.Put("still queued", [&] { ++ran; });
    gate.open.Set();
    EXPECT_TRUE(test::WaitFor([&] { return ran == 1 && pool.GetWorkers().empty(); }));
    EXPECT_EQ(shown.Get(), (std::vector<std::string>{"gone"}));
    Event ran_again;
    pool.Put("on a new worker", [&] { ran_again.Set(); });
    EXPECT_TRUE(ran_again.Wait(long_enough));
}

TEST(WorkerPoolTest, ShutdownDropsOrKeepsWhatHasNotBegun) {
    for (bool keeps : {false, true}) {
        WorkerPool pool({.worker_name = "worker", .max_workers = 1, .keeps_calls_at_shutdown = keeps});
        std::atomic<int> ran{0};
        std::atomic<bool> started{false};
        pool.Put("sleeps until the shutdown", [&] {
            started = true;
            SleepUnlessShuttingDown(1000);
        });
        for (int i = 0; i < 5; ++i) pool.Put("queued", [&] { ++ran; });
        EXPECT_TRUE(test::WaitFor([&] { return started.load(); }));
        pool.Shutdown();
        EXPECT_THROW(pool.Put("late", [] {}), ShutdownException);
        pool.Join();
        EXPECT_EQ(ran, keeps ? 5 : 0);
    }
}

// Upkeep and shutdown while calls come from everywhere: each accepted call runs, or is dropped by the shutdown.
TEST(WorkerPoolTest, LosesNothingWhileWorkersComeAndGo) {
    for (int round = 0; round < 10; ++round) {
        std::atomic<int> accepted{0}, ran{0};
        WorkerPool pool({.worker_name = "worker", .max_workers = 4, .keeps_calls_at_shutdown = true});
        std::vector<std::thread> callers;
        for (int i = 0; i < 4; ++i) {
            callers.emplace_back([&] {
                try {
                    for (int call = 0; call < 200; ++call) {
                        pool.Put("count", [&] { ++ran; });
                        ++accepted;
                        if (call % 20 == 0) pool.Maintain();
                    }
                } catch (const ShutdownException&) {
                }
            });
        }
        if (round % 2) pool.Shutdown();
        for (auto& caller : callers) caller.join();
        pool.Shutdown();
        pool.Join();
        EXPECT_EQ(ran, accepted);
    }
}

TEST(SerialQueueTest, GoesOnAfterAThreadCouldNotBeMade) {
    struct WorkersOfABusyMachine : Workers {
        void CallToThread(std::string, std::function<void()> call) override {
            if (std::exchange(is_busy, false)) throw std::system_error(EAGAIN, std::generic_category());
            call();
        }
        void CallToThreadLongRunning(std::string, std::function<void()>) override {}
        bool is_busy = true;
    } workers;
    SerialQueue queue(workers, "queue");
    std::string ran;
    EXPECT_THROW(queue.Add([&] { ran += "a"; }), std::system_error);
    queue.Add([&] { ran += "b"; });
    EXPECT_EQ(ran, "ab");
}

}  // namespace
}  // namespace tarvel
