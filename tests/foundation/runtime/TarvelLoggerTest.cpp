#include <fcntl.h>
#include <fstream>
#include <iostream>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "foundation/base/Clock.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/TarvelLogger.h"
#include "foundation/runtime/system/Processes.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

namespace fs = std::filesystem;

struct FixedClock : Clock {
    std::atomic<double> now = 1568840000;  // 2019/09/18
    double Now() const override { return now; }
};

class TarvelLoggerTest : public testing::Test {
protected:
    void SetUp() override { testing::internal::CaptureStdout(); }
    void TearDown() override {
        SetPrintTarget(nullptr);
        testing::internal::GetCapturedStdout();
    }

    std::string ReadLog(const char* month) {
        std::ostringstream text;
        text << std::ifstream(folder_ / ("client - " + std::string(month) + ".log")).rdbuf();
        return text.str();
    }

    FixedClock clock_;
    ScopedClock scope_{clock_};
    test::TemporaryFolder folder_;
};

TEST_F(TarvelLoggerTest, StampsWhatIsPrintedAndWhatLibrariesWrite) {
    {
        TarvelLogger logger(folder_.path(), "client");
        Print("two\nlines");
        Print("");
        (void)!write(STDOUT_FILENO, "from a library\nno end", 21);
        fprintf(stderr, " yet\n");
        std::cout << "stream" << std::endl;
        EXPECT_EQ(RunProcess({"echo", "a child"}).output, "a child\n");
    }
    Print("later");
    std::string log = ReadLog("2019-9");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), log.substr(3));
    testing::internal::CaptureStdout();
    std::string stamp = log.substr(3, 21);
    EXPECT_THAT(stamp, testing::MatchesRegex("2019/09/1[78] ..:..:..: "));
    EXPECT_EQ(log, "\uFEFF" + stamp + "two\nlines\n\n" + stamp + "from a library\n" + stamp + "no end yet\n" + stamp +
                       "stream\n");
    EXPECT_EQ(fs::status(folder_ / "client - 2019-9.log").permissions(),
              fs::perms::owner_read | fs::perms::owner_write);
}

TEST_F(TarvelLoggerTest, LeavesTheStampsOfTheJournalToIt) {
    struct stat status = {};
    fstat(STDOUT_FILENO, &status);
    setenv("JOURNAL_STREAM", (std::to_string(status.st_dev) + ":" + std::to_string(status.st_ino)).c_str(), 1);
    {
        TarvelLogger logger(folder_.path(), "client");
        Print("text");
    }
    unsetenv("JOURNAL_STREAM");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "text\n");
    testing::internal::CaptureStdout();
    EXPECT_THAT(ReadLog("2019-9"), testing::HasSubstr(": text\n"));
}

TEST_F(TarvelLoggerTest, StartsANewFileWithTheMonthAndGoesOnWithAnOldOne) {
    for (int run = 0; run < 2; ++run) {
        TarvelLogger logger(folder_.path(), "client");
        clock_.now = 1568840000;
        FlushPrinted();
        Print("September");
        clock_.now = 1568840000 + 20 * 86400;
        Print("not yet");
        FlushPrinted();
        Print("October");
    }
    EXPECT_THAT(ReadLog("2019-9"), testing::MatchesRegex("\uFEFF.*: September\n.*not yet\n.*September\n.*not yet\n"));
    EXPECT_THAT(ReadLog("2019-10"), testing::MatchesRegex("\uFEFF.*: October\n.*October\n"));
}

TEST_F(TarvelLoggerTest, WritesToTheConsoleUntilItsFileCanBeOpened) {
    const fs::path obstacle = folder_ / "client - 2019-9.log";
    fs::create_directory(obstacle);
    TarvelLogger logger(folder_.path(), "client");
    Print("early");
    fs::remove(obstacle);
    FlushPrinted();
    Print("late");
    EXPECT_THAT(ReadLog("2019-9"), testing::MatchesRegex("\uFEFF[^\n]+: late\n"));
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::MatchesRegex("Could not open the log .+early\n.+late\n"));
    testing::internal::CaptureStdout();
}

TEST_F(TarvelLoggerTest, GoesOnInItsFileWhenTheDriveIsBack) {
    const fs::path path = folder_ / "client - 2019-9.log";
    fs::create_symlink("/dev/full", path);
    TarvelLogger logger(folder_.path(), "client");
    fs::remove(path);
    Print("lost");
    EXPECT_TRUE(fs::is_empty(folder_.path()));  // it may be an empty mount point
    std::ofstream(path) << "before\n";
    Print("back");
    Print("more");
    EXPECT_THAT(ReadLog("2019-9"), testing::MatchesRegex("before\n[^\n]+: back\n[^\n]+: more\n"));
}

TEST_F(TarvelLoggerTest, IsLongUntilTheNextMonth) {
    {
        const TarvelLogger logger(folder_.path(), "client");
        EXPECT_FALSE(TarvelLogger::IsLong());
    }
    fs::resize_file(folder_ / "client - 2019-9.log", 100'000'000);
    const TarvelLogger logger(folder_.path(), "client");
    Print("one line more");
    EXPECT_TRUE(TarvelLogger::IsLong());
    clock_.now = clock_.now + 30 * 86400;
    FlushPrinted();
    EXPECT_FALSE(TarvelLogger::IsLong());
}

TEST_F(TarvelLoggerTest, KeepsLinesWholeFromManyThreads) {
    {
        TarvelLogger logger(folder_.path(), "client");
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 8; ++thread) {
            threads.emplace_back([thread] {
                std::string line(300, static_cast<char>('a' + thread));
                for (int i = 0; i < 200; ++i) {
                    thread % 2 ? Print(line) : (void)!write(STDERR_FILENO, (line + "\n").data(), line.size() + 1);
                }
            });
        }
    }
    std::istringstream log(ReadLog("2019-9").substr(3));
    std::map<std::string, int> lines;
    for (std::string line; std::getline(log, line);) ++lines[line.substr(21)];
    EXPECT_EQ(lines.size(), 8);
    for (const auto& [line, count] : lines) EXPECT_EQ(count, 200) << line;
}

TEST_F(TarvelLoggerTest, OutlivesItsConsole) {
    int saved = dup(STDOUT_FILENO);
    for (bool gone : {true, false}) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        dup2(ends[1], STDOUT_FILENO);
        close(ends[1]);
        if (gone) close(ends[0]);
        {
            TarvelLogger logger(folder_.path(), "client");
            for (int i = 0; i < 50; ++i) Print(std::string(5000, 'x'));  // more than a pipe holds: nobody reads
        }
        dup2(saved, STDOUT_FILENO);
        if (!gone) close(ends[0]);
    }
    close(saved);
    EXPECT_EQ(std::ranges::count(ReadLog("2019-9"), '\n'), 100);
}

TEST_F(TarvelLoggerTest, KeepsTheLastWordsOfAProcess) {
    pid_t child = fork();
    if (child == 0) {
        TarvelLogger logger(folder_.path(), "client");
        (void)!write(STDERR_FILENO, "out of memory\n", 14);
        abort();
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_THAT(ReadLog("2019-9"), testing::HasSubstr(": out of memory\n"));
}

TEST(Profile, ReportsWhatTakesLong) {
    std::string summary, details;
    SetProfileHook([&](std::string_view text, std::string_view more) { summary = text, details = more; });
    Profile("quick", [] {}, 1000);
    EXPECT_THAT(summary, testing::StartsWith("quick - It took "));
    EXPECT_EQ(details, "");
    Profile("slow", [] { Sleep(0.03); });
    EXPECT_EQ(summary, "slow");
    EXPECT_THAT(details, testing::StartsWith("Stats\n\n"));
    SetProfileHook({});
}

}  // namespace
}  // namespace tarvel
