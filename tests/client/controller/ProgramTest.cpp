#include <csignal>
#include <fstream>
#include <sys/mount.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/base/Clock.h"
#include "foundation/base/serialisation/SerialisableTypes.h"
#include "foundation/runtime/database/Sqlite.h"
#include "foundation/runtime/system/RunningMarker.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/controller/ClientProgram.h"

namespace tarvel::client {
namespace {

using test::ClientProgram;
using testing::HasSubstr;

constexpr const char* RUNS = "client is running";

class ClientProgramTest : public testing::Test {
protected:
    // Starts, runs and ends without a fault.
    static void ExpectHealthy(const std::filesystem::path& folder) {
        ClientProgram client(folder);
        EXPECT_TRUE(client.AwaitOutput(RUNS)) << client.GetOutput();
        client.Signal(SIGTERM);
        EXPECT_EQ(client.AwaitEnd(), 0) << client.GetOutput();
        EXPECT_FALSE(LastShutdownWasBad(folder, "client"));
        EXPECT_EQ(Sqlite(folder / "client.db").QueryOne<std::string>("PRAGMA integrity_check;"), "ok");
    }

    static void EndAtAnyMoment(int signal);

    test::TemporaryFolder folder_;
};

TEST_F(ClientProgramTest, StartsOnceInAFolderAndEndsOnAnInterrupt) {
    ClientProgram client(folder_.path());
    ASSERT_TRUE(client.AwaitOutput(RUNS)) << client.GetOutput();
    EXPECT_TRUE(IsAlreadyRunning(folder_.path(), "client"));

    ClientProgram second(folder_.path());
    EXPECT_EQ(second.AwaitEnd(), 1);
    EXPECT_THAT(second.GetOutput(), HasSubstr("It looks like another instance of this client is already running"));
    EXPECT_TRUE(IsAlreadyRunning(folder_.path(), "client"));

    client.Signal(SIGINT);
    client.Signal(SIGINT);  // impatience changes nothing
    EXPECT_EQ(client.AwaitEnd(), 0) << client.GetOutput();
    EXPECT_FALSE(LastShutdownWasBad(folder_.path(), "client"));
}

TEST_F(ClientProgramTest, SavesWhenTheDisplayGoesAway) {
    ClientProgram client(folder_.path());
    ASSERT_TRUE(client.AwaitOutput(RUNS)) << client.GetOutput();
    client.StopDisplay();
    EXPECT_EQ(client.AwaitEnd(), 1);
    EXPECT_THAT(client.GetOutput(), HasSubstr("The connection to the display was lost."));
    EXPECT_FALSE(LastShutdownWasBad(folder_.path(), "client")) << client.GetOutput();
}

TEST_F(ClientProgramTest, OfTwoStartedAtOnceOneRuns) {
    ClientProgram first(folder_.path()), second(folder_.path());
    bool first_runs = first.AwaitOutput(RUNS);
    EXPECT_NE(first_runs, second.AwaitOutput(RUNS));
    EXPECT_EQ((first_runs ? second : first).AwaitEnd(), 1);
    EXPECT_TRUE(IsAlreadyRunning(folder_.path(), "client"));
}

// Ends the first start by the signal at ever later moments. The next start is as if nothing had happened.
void ClientProgramTest::EndAtAnyMoment(int signal) {
    const bool killed = signal == SIGKILL;
    bool was_running = false;
    for (int i = 0; !was_running; ++i) {
        test::TemporaryFolder folder;
        {
            ClientProgram client(folder.path());
            ASSERT_TRUE(client.AwaitOutput("booting controller"));  // from here on it catches interrupts
            Sleep(0.08 * i * i);
            client.Signal(signal);
            EXPECT_EQ(client.AwaitEnd(), killed ? 128 + SIGKILL : 0) << client.GetOutput();
            if (!killed) EXPECT_FALSE(LastShutdownWasBad(folder.path(), "client")) << i;
            was_running = client.GetOutput().find(RUNS) != std::string::npos;
        }
        ExpectHealthy(folder.path());
    }
}

// These take longest, so each is a suite, which runs beside the others.
using InterruptedClientTest = ClientProgramTest;
TEST_F(InterruptedClientTest, LosesNothing) {
    EndAtAnyMoment(SIGINT);
}
using KilledClientTest = ClientProgramTest;
TEST_F(KilledClientTest, LosesNothing) {
    EndAtAnyMoment(SIGKILL);
}

using ClientProgramFaultsTest = ClientProgramTest;

TEST_F(ClientProgramFaultsTest, SaysWhyItCannotUseAFolder) {
    std::ofstream(folder_ / "file") << "text";
    ClientProgram client(folder_ / "file");
    EXPECT_EQ(client.AwaitEnd(), 1);
    EXPECT_THAT(client.GetOutput(), HasSubstr("is not a directory!"));

    ClientProgram wrong_switch(folder_.path(), {"--db_synchronous_override", "4"});
    EXPECT_EQ(wrong_switch.AwaitEnd(), 1);
    EXPECT_THAT(wrong_switch.GetOutput(), HasSubstr("db_synchronous_override must be in the range 0-3"));
    EXPECT_TRUE(std::filesystem::exists(folder_ / "crash.log"));
}

TEST_F(ClientProgramFaultsTest, SaysInOneLineThatThereIsNoDisplay) {
    ClientProgram client(folder_.path(), {}, false);
    EXPECT_EQ(client.AwaitEnd(), 1);
    EXPECT_EQ(client.GetOutput(), "The client needs a display, and could not open one (see DISPLAY).\n");

    ClientProgram wrong_switch(folder_.path(), {"--db_synchronous_override", "4"}, false);
    EXPECT_EQ(wrong_switch.AwaitEnd(), 1);
    EXPECT_THAT(wrong_switch.GetOutput(), HasSubstr("db_synchronous_override must be in the range 0-3"));
}

// As after one start by another user. Without its log, the client runs all the same.
TEST_F(ClientProgramFaultsTest, SaysWhichFileItCannotWrite) {
    ExpectHealthy(folder_.path());
    std::vector<std::filesystem::path> files{folder_ / "client.db", folder_ / "client.master.db"};
    for (const auto& entry : std::filesystem::directory_iterator(folder_.path())) {
        if (entry.path().extension() == ".log") files.push_back(entry);
    }
    for (const auto& file : files) {
        if (mount(file.c_str(), file.c_str(), nullptr, MS_BIND, nullptr) != 0) GTEST_SKIP() << "may not mount a file";
        EXPECT_EQ(mount(nullptr, file.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
        {
            const bool is_log = file.extension() == ".log";
            ClientProgram client(folder_.path());
            EXPECT_EQ(client.AwaitOutput(RUNS), is_log) << file;
            client.Signal(SIGTERM);
            EXPECT_EQ(client.AwaitEnd(), is_log ? 0 : 1) << file;
            EXPECT_THAT(client.GetOutput(), HasSubstr(file.string()));
        }
        umount(file.c_str());
    }
    ExpectHealthy(folder_.path());
}

TEST_F(ClientProgramFaultsTest, SaysThatTheDiskIsFull) {
    if (mount("tmpfs", folder_.path().c_str(), "tmpfs", 0, "size=30m") != 0)
        GTEST_SKIP() << "may not mount a small disk";
    {
        ClientProgram client(folder_.path());
        EXPECT_EQ(client.AwaitEnd(), 1);
        EXPECT_THAT(client.GetOutput(), HasSubstr("please free up some space"));
        EXPECT_FALSE(LastShutdownWasBad(folder_.path(), "client"));
    }
    umount(folder_.path().c_str());
}

// The last changes cannot be saved then. Whoever started the client learns it, and the rest is safe.
TEST_F(ClientProgramFaultsTest, FailsWhenTheDiskIsFullAtTheEnd) {
    const char* disk = folder_.path().c_str();
    if (mount("tmpfs", disk, "tmpfs", 0, "size=1g") != 0) GTEST_SKIP() << "may not mount a small disk";
    {
        ClientProgram client(folder_.path());
        EXPECT_TRUE(client.AwaitOutput(RUNS)) << client.GetOutput();
        auto space = std::filesystem::space(folder_.path());
        std::string size = "size=" + std::to_string(space.capacity - space.free);
        EXPECT_EQ(mount("tmpfs", disk, "tmpfs", MS_REMOUNT, size.c_str()), 0);
        client.Signal(SIGTERM);
        EXPECT_EQ(client.AwaitEnd(), 1) << client.GetOutput();
        EXPECT_THAT(client.GetOutput(), HasSubstr("disk is full"));
    }
    EXPECT_EQ(mount("tmpfs", disk, "tmpfs", MS_REMOUNT, "size=1g"), 0);
    ExpectHealthy(folder_.path());
    umount(disk);
}

TEST_F(ClientProgramFaultsTest, StartsWithDamagedOptions) {
    ExpectHealthy(folder_.path());
    Sqlite(folder_ / "client.db")
        .Execute("UPDATE json_dumps SET dump = substr(dump, 1, 100) WHERE dump_type = ?;",
                 SERIALISABLE_TYPE_CLIENT_OPTIONS);
    Sqlite(folder_ / "client.db").Execute("UPDATE options SET options = 'x: [';");
    {
        ClientProgram client(folder_.path());
        EXPECT_TRUE(client.AwaitOutput(RUNS)) << client.GetOutput();
        EXPECT_THAT(client.GetOutput(), HasSubstr("Your options were missing or damaged on boot!"));
        client.Signal(SIGTERM);
        EXPECT_EQ(client.AwaitEnd(), 0) << client.GetOutput();
    }
    ClientProgram client(folder_.path());
    EXPECT_TRUE(client.AwaitOutput(RUNS)) << client.GetOutput();
}

}  // namespace
}  // namespace tarvel::client
