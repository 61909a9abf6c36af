#include <fcntl.h>
#include <fstream>
#include <unistd.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/Processes.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/WaitFor.h"

namespace tarvel {
namespace {

std::vector<std::string> Shell(std::string script) {
    return {"sh", "-c", std::move(script)};
}

bool Exists(const std::string& pid) {
    std::error_code error;  // it may end at any moment
    return !std::filesystem::read_symlink("/proc/" + pid + "/exe", error).empty();
}

TEST(Processes, ReadsBothStreamsHoweverMuchTheyHold) {
    auto result = RunProcess(Shell("head -c 3000000 /dev/zero >&2; head -c 3000000 /dev/zero; cat; exit 7"));
    EXPECT_EQ(result.exit_code, 7);
    EXPECT_EQ(result.output.size(), 3000000);
    EXPECT_EQ(result.errors.size(), 3000000);
    EXPECT_EQ(RunProcess(Shell("head -c 3000000 /dev/zero"), {.max_output = 1000}).output.size(), 1000);
    EXPECT_EQ(RunProcess(Shell("kill -9 $$")).exit_code, 137);
}

TEST(Processes, InheritsNoOpenFile) {
    int leaked = open("/dev/null", O_RDONLY);  // without close-on-exec, as libraries do it
    auto result = RunProcess({"ls", "/proc/self/fd"});
    close(leaked);
    EXPECT_EQ(result.output, "0\n1\n2\n3\n");  // 3 is the folder being listed
}

TEST(Processes, MissingProgram) {
    EXPECT_THROW(RunProcess({"no-such-program"}), FileMissingException);
    EXPECT_THROW(RunProcess({"/etc/passwd"}), FileMissingException);
}

TEST(Processes, KillsWhatDoesNotFinishWithItsChildren) {
    double start = GetNowPrecise();
    test::TemporaryFolder folder;
    auto script = Shell("sleep 60 & echo $! > " + (folder / "pid").string() + "; wait");
    try {
        RunProcess(script, {.timeout = 1});
        FAIL();
    } catch (const TarvelException& error) {
        EXPECT_STREQ(error.what(), "Process did not finish within 1 seconds!");
    }
    std::string child;
    std::ifstream(folder / "pid") >> child;
    EXPECT_TRUE(test::WaitFor([&] { return !Exists(child); }));
    EXPECT_THROW(RunProcess(Shell("yes"), {.cancelled = [] { return true; }}), CancelledException);
    EXPECT_LT(GetNowPrecise() - start, 20);
}

TEST(Processes, EndsWithTheProgramThoughAChildKeepsItsStreams) {
    double start = GetNowPrecise();
    EXPECT_EQ(RunProcess(Shell("sleep 30 & echo done")).output, "done\n");
    EXPECT_EQ(RunProcess(Shell("exec >&- 2>&-; sleep 0.2; exit 3")).exit_code, 3);
    EXPECT_LT(GetNowPrecise() - start, 20);
}

TEST(Processes, ReadsPieceByPiece) {
    ChildProcess process(Shell("head -c 200000 /dev/zero >&2; printf last >&2; printf abc; sleep 0.1; printf defg"));
    std::vector<std::byte> buffer(5);
    EXPECT_EQ(process.Read(buffer, 20), 5);
    EXPECT_EQ(buffer[4], std::byte{'e'});
    EXPECT_EQ(process.Read(buffer, 20), 2);
    EXPECT_EQ(process.Read(buffer, 20), 0);
    EXPECT_TRUE(process.GetErrors().ends_with("last"));
    EXPECT_LE(process.GetErrors().size(), 65536);

    ChildProcess silent({"sleep", "30"});
    EXPECT_THROW(silent.Read(buffer, 0.1), TarvelException);
    silent.Kill();
    EXPECT_EQ(silent.Read(buffer, 20), 0);
}

TEST(Processes, UndoesTheLibraryPathOfABundle) {
    auto find = [](std::string_view name) -> std::string {
        for (const auto& variable : GetSubprocessEnv()) {
            if (variable.starts_with(name)) return variable.substr(name.size());
        }
        return "none";
    };
    setenv("LD_LIBRARY_PATH", "/theirs", 1);
    EXPECT_EQ(find("LD_LIBRARY_PATH="), "/theirs");
    setenv("LD_LIBRARY_PATH_ORIG", "/before", 1);
    std::string path = getenv("PATH");
    setenv("PATH", "/usr/bin:/opt", 1);
    EXPECT_EQ(find("LD_LIBRARY_PATH="), "/before");
    EXPECT_EQ(find("PATH="), "/usr/local/bin:/usr/bin:/opt");
    setenv("LD_LIBRARY_PATH_ORIG", "", 1);
    EXPECT_EQ(find("LD_LIBRARY_PATH="), "none");
    unsetenv("LD_LIBRARY_PATH");
    unsetenv("LD_LIBRARY_PATH_ORIG");
    setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace tarvel
