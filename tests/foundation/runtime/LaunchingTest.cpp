#include <arpa/inet.h>
#include <fstream>
#include <sys/socket.h>
#include <sys/stat.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/Launching.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/system/RecycleBin.h"
#include "foundation/runtime/system/RunningMarker.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/WaitFor.h"

namespace tarvel {
namespace {

namespace fs = std::filesystem;

std::string ReadFile(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

std::string WaitForFile(const fs::path& path) {
    EXPECT_TRUE(test::WaitFor([&] { return !ReadFile(path).empty(); }));
    return ReadFile(path);
}

TEST(Launching, SplitsTheTemplateBeforeThePathIsPutIn) {
    using Arguments = std::vector<std::string>;
    fs::path path = "/a \"b\" 'c' $(d)\\.png";
    EXPECT_EQ(SplitLaunchCommand("xdg-open \"%path%\"", path), (Arguments{"xdg-open", path}));
    EXPECT_EQ(SplitLaunchCommand("  view --file=%path%  -t '' ", path),
              (Arguments{"view", "--file=" + path.string(), "-t", ""}));
    EXPECT_EQ(SplitLaunchCommand(R"('a "b" \' "c \" \d" e\ f %path%%path%)", "%path%"),
              (Arguments{"a \"b\" \\", "c \" \\d", "e f", "%path%%path%"}));
    EXPECT_EQ(SplitLaunchCommand("vlc --loop", path), (Arguments{"vlc", "--loop", path}));
    EXPECT_EQ(SplitLaunchCommand(" ", path), Arguments());
    EXPECT_THROW(SplitLaunchCommand("view \"%path%", path), ParseException);
}

TEST(Launching, OpensFilesInTheDesktopsProgram) {
    test::TemporaryFolder folder;
    std::ofstream(folder / "xdg-open") << "#!/bin/sh\nprintf '%s' \"$1\" > \"$RECORD\"\nexit $CODE\n";
    chmod((folder / "xdg-open").c_str(), 0755);
    std::string path = getenv("PATH");
    setenv("PATH", (folder.path().string() + ":" + path).c_str(), 1);
    setenv("RECORD", (folder / "record").c_str(), 1);
    setenv("CODE", "0", 1);
    LaunchFile(folder / "a 'file'.png");
    EXPECT_EQ(WaitForFile(folder / "record"), folder / "a 'file'.png");

    std::string shown;
    Event was_shown;
    SetShowHooks({.show_text =
                      [&](std::string_view text) {
                          shown = text;
                          was_shown.Set();
                      },
                  .show_exception = {}});
    setenv("CODE", "3", 1);
    LaunchDirectory(folder.path());
    EXPECT_TRUE(was_shown.Wait(20));
    EXPECT_THAT(shown, testing::StartsWith("Could not launch a file! Command used was:\nxdg-open /"));
    was_shown.Clear();
    LaunchFile("/file", "no-such-program %path%");
    EXPECT_TRUE(was_shown.Wait(20));
    EXPECT_THAT(shown, testing::StartsWith("Could not launch a file! Command used was:\nno-such-program /file\n"));
    EXPECT_THROW(OpenFileLocation("/file"), TarvelException);

    // A program that runs on does not hold up the end, and is not ended.
    LaunchFile(folder / "pid", "sh -c 'echo $$ > \"$0\"; exec sleep 60' %path%");
    std::string pid = WaitForFile(folder / "pid");
    FinishLaunching();
    EXPECT_EQ(kill(std::stoi(pid), 0), 0);
    kill(std::stoi(pid), SIGKILL);
    SetShowHooks({});
    setenv("PATH", path.c_str(), 1);
}

TEST(RecycleBin, KeepsWhatIsDeletedWithItsPlace) {
    test::TemporaryFolder folder;
    const char* before = getenv("XDG_DATA_HOME");
    std::string saved = before ? before : "";
    setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1);
    fs::path bin = folder / "data/Trash";
    for (int i = 0; i < 2; ++i) {
        fs::create_directories(folder / "odd näme");
        std::ofstream(folder / "odd näme/file.txt") << i;
        RecyclePath(folder / "odd näme/file.txt");
    }
    RecyclePath(folder / "odd näme/");
    EXPECT_FALSE(fs::exists(folder / "odd näme"));
    EXPECT_EQ(ReadFile(bin / "files/file.txt"), "0");
    EXPECT_EQ(ReadFile(bin / "files/file_2.txt"), "1");
    EXPECT_TRUE(fs::is_directory(bin / "files/odd näme"));
    EXPECT_THAT(ReadFile(bin / "info/file.txt.trashinfo"),
                testing::MatchesRegex(
                    "\\[Trash Info\\]\nPath=/.*/odd%20n%C3%A4me/file.txt\nDeletionDate=....-..-..T..:..:..\n"));

    // One has lost its note, and the note of the other would have too long a name.
    std::ofstream(bin / "files/kept") << "old";
    std::ofstream(folder / "kept") << "new";
    RecyclePath(folder / "kept");
    EXPECT_EQ(ReadFile(bin / "files/kept") + ReadFile(bin / "files/kept_2"), "oldnew");
    std::string title;
    while (title.size() < 246) title += "猫";
    for (int i = 1; i <= 2; ++i) {
        std::ofstream(folder / (title + ".jpg")) << "text";
        RecyclePath(folder / (title + ".jpg"));
        EXPECT_EQ(std::distance(fs::directory_iterator(bin / "files"), {}), 5 + i);
    }

    // No bin can be made: deleted for good, which is shown once.
    std::ofstream(folder / "no folder") << "text";
    setenv("XDG_DATA_HOME", (folder / "no folder").c_str(), 1);
    test::ShownErrors shown;
    for (const char* name : {"file", "other"}) {
        std::ofstream(folder / name) << "text";
        RecyclePath(folder / name);
        EXPECT_FALSE(fs::exists(folder / name));
        EXPECT_THAT(shown.Get(), testing::ElementsAre(testing::HasSubstr("file could not be moved")));
    }
    saved.empty() ? unsetenv("XDG_DATA_HOME") : setenv("XDG_DATA_HOME", saved.c_str(), 1);
}

TEST(RunningMarker, CountsOnlyTheLivingProcessThatWroteIt) {
    test::TemporaryFolder folder;
    fs::path marker = folder / "server_running";
    EXPECT_FALSE(LastShutdownWasBad(folder.path(), "server"));
    EXPECT_EQ(GetSiblingProcessPorts(folder.path(), "server"), std::nullopt);
    EXPECT_TRUE(RecordRunningStart(folder.path(), "server"));
    EXPECT_TRUE(LastShutdownWasBad(folder.path(), "server"));
    EXPECT_FALSE(IsAlreadyRunning(folder.path(), "server"));

    int listener = socket(AF_INET, SOCK_STREAM, 0);
    listen(listener, 1);
    sockaddr_in address = {};
    socklen_t size = sizeof(address);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    EXPECT_THAT(GetSiblingProcessPorts(folder.path(), "server").value(), testing::Contains(ntohs(address.sin_port)));
    close(listener);

    ChildProcess other({"sh", "-c", "read line < /proc/self/stat; echo $line; exec sleep 60"});
    std::vector<std::byte> buffer(20);
    other.Read(buffer, 20);
    std::string id(reinterpret_cast<const char*>(buffer.data()), buffer.size());
    id.resize(id.find(' '));
    std::istringstream stat(ReadFile("/proc/" + id + "/stat"));
    std::vector<std::string> fields{std::istream_iterator<std::string>(stat), {}};
    const std::string& created = fields[21];
    std::ofstream(marker) << id << "\n" << created;
    EXPECT_TRUE(IsAlreadyRunning(folder.path(), "server"));
    EXPECT_FALSE(RecordRunningStart(folder.path(), "server"));
    CleanRunningFile(folder.path(), "server");
    EXPECT_TRUE(IsAlreadyRunning(folder.path(), "server"));
    std::ofstream(marker) << id << "\n" << created << "1";  // the id was given out again
    EXPECT_FALSE(IsAlreadyRunning(folder.path(), "server"));
    std::ofstream(marker) << id << "\n" << created << "\nhere\nan-earlier-start";  // of the machine, just like this one
    EXPECT_FALSE(IsAlreadyRunning(folder.path(), "server"));
    std::ofstream(marker) << id << "\n" << created;
    other.Kill();
    EXPECT_FALSE(IsAlreadyRunning(folder.path(), "server"));
    for (auto text : {"", "nonsense", "-1\n1", "1"}) {
        std::ofstream(marker) << text;
        EXPECT_FALSE(IsAlreadyRunning(folder.path(), "server"));
    }
    std::ofstream(marker) << "1\n1\nlaptop";
    EXPECT_EQ(FindOtherMachine(folder.path(), "server"), "laptop");
    EXPECT_FALSE(IsAlreadyRunning(folder.path(), "server"));  // a server always comes up after a crash

    EXPECT_TRUE(RecordRunningStart(folder.path(), "server"));
    const std::string own = ReadFile(marker);
    std::ofstream(marker) << "1\n1" << own.substr(own.find('\n', own.find('\n') + 1));
    EXPECT_EQ(FindOtherMachine(folder.path(), "server"), std::nullopt);
    std::ofstream(marker) << own;
    CleanRunningFile(folder.path(), "server");
    EXPECT_FALSE(fs::exists(marker));
}

}  // namespace
}  // namespace tarvel
