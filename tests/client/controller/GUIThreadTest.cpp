#include <gtest/gtest.h>

#include "client/controller/GUIThread.h"
#include "client/controller/WXAwareJob.h"
#include "foundation/base/Clock.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "tests/support/WaitFor.h"
#include "tests/support/controller/HeadlessGUI.h"

namespace tarvel::client {
namespace {

// Runs code on another thread while this one is in the main loop.
void RunBesideLoop(ClientGUI& gui, const std::function<void()>& code) {
    std::thread other([&] {
        code();
        gui.EndMainLoop();
    });
    gui.RunMainLoop();
    other.join();
}

TEST(GUIThread, AnswersOtherThreads) {
    HeadlessGUI gui;
    GUIThread gui_thread(gui);
    auto window = std::make_shared<int>(1);
    const auto main_thread = std::this_thread::get_id();
    EXPECT_EQ(gui_thread.CallBlocking([] { return 5; }), 5);  // would wait for itself
    RunBesideLoop(gui, [&] {
        EXPECT_EQ(gui_thread.CallBlocking([] { return std::this_thread::get_id(); }), main_thread);
        EXPECT_THROW(gui_thread.CallBlocking([] { throw DataMissing("no such thing"); }), DataMissing);
        EXPECT_EQ(gui_thread.CallBlocking(window, [] { return std::string("lives"); }), "lives");
        WindowToken token = window;
        gui_thread.CallBlocking([&] { window.reset(); });
        EXPECT_THROW(gui_thread.CallBlocking(token, [] {}), WXDeadWindowException);
    });
}

TEST(GUIThread, CallersDoNotOutwaitIt) {
    HeadlessGUI gui;
    GUIThread gui_thread(gui);
    auto called = std::make_shared<std::atomic<int>>(0);
    std::thread caller([&] {
        EXPECT_THROW(gui_thread.CallBlocking([called] { ++*called; }), ShutdownException);
        EXPECT_THROW(gui_thread.CallBlocking([called] { ++*called; }), ShutdownException);
    });
    Sleep(0.05);
    gui_thread.Close();
    caller.join();
    RunBesideLoop(gui, [&] { Sleep(0.01); });
    EXPECT_EQ(*called, 0);  // nobody waits for it any more
}

TEST(GUIThread, JobsEndWithTheirWindow) {
    HeadlessGUI gui;
    GUIThread gui_thread(gui);
    WorkerPools workers;
    JobSchedulers schedulers(workers);
    schedulers.Start();
    auto window = std::make_shared<int>(0);
    std::atomic<int> runs = 0;
    auto scheduler = schedulers.GetAppropriateJobScheduler(0.01);
    auto job = std::make_shared<WXAwareRepeatingJob>(gui_thread, window, scheduler, 0, 0.01, "blink", [&] {
        if (++runs == 3) window.reset();
    });
    scheduler->AddJob(job);
    RunBesideLoop(gui, [&] {
        EXPECT_TRUE(test::WaitFor([&] { return job->IsDead(); }));
        Sleep(0.05);
    });
    EXPECT_EQ(runs, 3);
    EXPECT_TRUE(job->IsCancelled());
    schedulers.Shutdown();
}

}  // namespace
}  // namespace tarvel::client
