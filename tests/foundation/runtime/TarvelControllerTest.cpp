#include <fstream>

#include <gtest/gtest.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/RuntimeTopics.h"
#include "foundation/runtime/TarvelController.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"
#include "tests/support/WaitFor.h"

namespace tarvel {
namespace {

constexpr double long_enough = 20;  // for what should happen at once

constexpr ReadAction<int()> count_rows{"count_rows"};
constexpr WriteAction<void()> add_row{"add_row"};
constexpr Topic<int> number{"number"};

class NumbersDB : public TarvelDB {
public:
    NumbersDB(TarvelController& controller)
        : TarvelDB(controller.publisher(), controller.workers(), controller.GetDBDir(), controller.GetName()) {
        Serve(count_rows, [this] { return *db_.QueryOne<int>("SELECT COUNT(*) FROM numbers;"); });
        Serve(add_row, [this] { db_.Execute("INSERT INTO numbers VALUES (1);"); });
    }
    ~NumbersDB() override { Stop(); }

protected:
    void CreateDB() override {
        db_.Execute("CREATE TABLE version (version INTEGER);");
        db_.Execute("INSERT INTO version VALUES (?);", SOFTWARE_VERSION);
        db_.Execute("CREATE TABLE numbers (number INTEGER);");
    }
    void UpdateDB(int) override {}
    void ManageDBError(JobDatabase& job, std::exception_ptr error) override { job.PutResult(error); }
};

class NumbersController : public TarvelController {
public:
    explicit NumbersController(const std::filesystem::path& folder) : TarvelController(folder, "numbers") {}
    ~NumbersController() override { JoinThreads(); }

    std::unique_ptr<TarvelDB> InitDB() override { return std::make_unique<NumbersDB>(*this); }
    using TarvelController::StartDaemon;
};

TEST(TarvelControllerTest, LivesAndLosesNothing) {
    test::TemporaryFolder folder;
    for (int run = 0; run < 2; ++run) {
        NumbersController controller(folder.path());
        EXPECT_EQ(TG::controller, &controller);
        EXPECT_THROW(controller.Read(count_rows), ShutdownException);
        controller.Start();
        controller.InitModel();
        controller.InitView();
        EXPECT_EQ(controller.IsFirstStart(), run == 0);
        EXPECT_EQ(controller.Read(count_rows), 100 * run);

        auto token = std::make_shared<int>();
        std::atomic<int> sum{0};
        controller.publisher().sub(number, std::weak_ptr(token), [&](int value) { sum += value; });
        controller.pub(number, 1);
        controller.WaitUntilModelFree();
        EXPECT_EQ(sum, 1);

        for (int i = 0; i < 100; ++i) controller.Write(add_row);
        controller.ShutdownView();
        EXPECT_THROW(controller.CallToThread("late", [] {}), ShutdownException);
        controller.ShutdownModel();
        EXPECT_THROW(controller.Write(add_row), ShutdownException);
        controller.pub(number, 10);
        EXPECT_EQ(sum, 11);
        EXPECT_TRUE(controller.JoinThreads(long_enough));
    }
}

// A shutdown while another thread is anywhere in the start, with daemons, calls and jobs about.
TEST(TarvelControllerTest, ShutsDownAtAnyMoment) {
    for (int round = 0; round < 20; ++round) {
        test::TemporaryFolder folder;
        NumbersController controller(folder.path());
        controller.Start();
        controller.CallToThreadLongRunning("boot", [&] {
            controller.InitModel();
            controller.InitView();
            controller.StartDaemon("daemon", [&] { controller.Write(add_row); }, {.period = 0, .initial_wait = 0});
            for (int i = 0; i < 1000; ++i) {
                controller.CallToThread("call", [&] { controller.Read(count_rows); });
                controller.CallLater(0, "job", [&] { controller.WriteSynchronous(add_row); });
            }
        });
        Sleep(0.002 * round);
        EXPECT_TRUE(controller.JoinThreads(long_enough));
    }
}

TEST(TarvelControllerTest, DaemonsRunWhenWokenAndOutliveErrors) {
    test::ShownErrors shown;
    test::TemporaryFolder folder;
    NumbersController controller(folder.path());
    controller.Start();
    std::atomic<int> runs{0};
    auto daemon = controller.StartDaemon("Grumbler",
                                         [&] {
                                             ++runs;
                                             throw DataMissing("grumble");
                                         },
                                         {.period = 1000, .initial_wait = 0});
    for (int run = 1; run <= 3; ++run) {
        EXPECT_TRUE(test::WaitFor([&] { return runs >= run; }));
        controller.pub(topic::wake_daemons);
    }
    controller.ShutdownView();
    EXPECT_FALSE(daemon->IsAlive());
    auto texts = shown.Get();
    ASSERT_GE(texts.size(), 2);
    EXPECT_EQ(texts[0], "Daemon Grumbler encountered an exception:");
    EXPECT_EQ(texts[1], "grumble");
}

// As at the end of a session, when the GUI thread, which delivers the messages, waits for the daemons.
TEST(TarvelControllerTest, EndsDaemonsThatWaitForMessagesWhichNobodyTakes) {
    struct WithoutReceiver : NumbersController {
        using NumbersController::NumbersController;
        void ProcessPubSub() override { throw ShutdownException("closed"); }
        bool MayHoldUpThreads() override { return true; }  // so that a daemon that stays fails the test, not its end
    };
    test::TemporaryFolder folder;
    WithoutReceiver controller(folder.path());
    controller.Start();
    controller.pub(number, 1);
    Event begun;
    const auto wait = [&] {
        begun.Set();
        controller.WaitUntilPubSubsEmpty();
    };
    controller.StartDaemon("daemon", wait, {.period = 1000, .initial_wait = 0});
    EXPECT_TRUE(begun.Wait(long_enough));
    EXPECT_TRUE(controller.JoinThreads(long_enough));
}

TEST(TarvelControllerTest, NoticesThatTheMachineSlept) {
    test::TestClock clock;
    test::TemporaryFolder folder;
    NumbersController controller(folder.path());
    EXPECT_FALSE(controller.JustWokeFromSleep());
    clock.Advance(600);
    EXPECT_FALSE(controller.JustWokeFromSleep());
    clock.Advance(601);
    EXPECT_TRUE(controller.JustWokeFromSleep());
    EXPECT_FALSE(controller.GoodTimeToStartForegroundWork());
    clock.Advance(15);
    EXPECT_TRUE(controller.JustWokeFromSleep());
    clock.Advance(1);
    EXPECT_FALSE(controller.JustWokeFromSleep());
    controller.SimulateWakeFromSleepEvent();
    EXPECT_FALSE(controller.GoodTimeToStartBackgroundWork());
}

TEST(TarvelControllerTest, KnowsWhenMaintenanceShouldStop) {
    struct Busy : NumbersController {
        using NumbersController::NumbersController;
        bool CurrentlyIdle() override { return false; }
    };
    test::TemporaryFolder folder;
    Busy controller(folder.path());
    EXPECT_TRUE(controller.ShouldStopThisWork(MAINTENANCE_IDLE));
    EXPECT_TRUE(controller.ShouldStopThisWork(MAINTENANCE_SHUTDOWN));
    TG::do_idle_shutdown_work = true;
    EXPECT_FALSE(controller.ShouldStopThisWork(MAINTENANCE_SHUTDOWN));
    TG::do_idle_shutdown_work = false;
    EXPECT_FALSE(controller.ShouldStopThisWork(MAINTENANCE_ACTIVE, GetNow() + 10));
    EXPECT_TRUE(controller.ShouldStopThisWork(MAINTENANCE_ACTIVE, GetNow() - 10));
}

TEST(TarvelControllerTest, WritesProfilesBesideTheDatabase) {
    test::TemporaryFolder folder;
    NumbersController controller(folder.path());
    controller.Start();
    Profile("adding", [] {});
    std::filesystem::directory_iterator files(folder.path());
    ASSERT_NE(files, std::filesystem::directory_iterator());
    EXPECT_TRUE(files->path().filename().string().starts_with("numbers profile - 20"));
    std::ifstream file(files->path());
    std::string line;
    std::getline(file, line);
    EXPECT_NE(line.find(": adding - It took "), std::string::npos) << line;
}

}  // namespace
}  // namespace tarvel
