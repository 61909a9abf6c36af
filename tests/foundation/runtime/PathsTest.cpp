#include <array>
#include <csignal>
#include <fstream>
#include <linux/capability.h>
#include <sys/mount.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gmock/gmock.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/model/Constants.h"
#include "foundation/runtime/BootOptions.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Machine.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/system/TemporaryFiles.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

namespace fs = std::filesystem;

TEST(Paths, StoredPathsAreRelativeInsideTheirBaseOnly) {
    struct Case {
        const char* path;
        const char* portable;
    };
    for (auto [path, portable] : {
             Case{"/home/db/client_files/f00", "client_files/f00"},
             {"/home/db", "."},
             {"/home/db/..odd", "..odd"},
             {"/home/db2/files", "/home/db2/files"},
             {"/home", "/home"},
             {"/mnt/../home/db/a/", "a"},
         }) {
        EXPECT_EQ(ConvertAbsPathToPortablePath(path, "/home/db/"), portable);
        EXPECT_EQ(ConvertPortablePathToAbsPath(portable, "/home/db"), ConvertPortablePathToAbsPath(path, "/"));
    }
}

TEST(Paths, TellWhatLiesInAFolder) {
    test::TemporaryFolder folder;
    for (auto name : {"a/inner", "ab"}) fs::create_directories(folder / name);
    fs::create_directory_symlink(folder / "a", folder / "link");
    fs::create_directory_symlink(folder / "ab", folder / "a/out");
    struct Case {
        const char* path;
        bool on_disk, by_name;
    };
    for (auto [path, on_disk, by_name] : {
             Case{"a", true, true},
             {"a/", true, true},
             {"a/not/there", true, true},
             {"ab/../a/inner", true, true},
             {"ab", false, false},
             {"a/../ab", false, false},
             {"", false, false},
             {"link/inner", true, false},
             {"a/out/not_there", false, true},
         }) {
        SCOPED_TRACE(path);
        for (auto name : {"a", "a/", "link"}) EXPECT_EQ(PathIsSameOrInside(folder / path, folder / name), on_disk);
        for (auto name : {"a", "a/", "ab/../a"}) EXPECT_EQ(PathBeginsWith(folder / path, folder / name), by_name);
    }
}

TEST(Paths, StoredPathsOfWindowsWork) {
    test::TemporaryFolder folder;
    fs::create_directories(folder / "odd\\base/client_files/f00");
    fs::path base = folder / "odd\\base";
    EXPECT_EQ(ConvertPortablePathToAbsPath("client_files\\f00", base), base / "client_files/f00");
    fs::create_directory(base / "a\\b");
    EXPECT_EQ(ConvertPortablePathToAbsPath("a\\b", base), base / "a\\b");
}

TEST(Paths, AppendPathUntilNoConflicts) {
    test::TemporaryFolder folder;
    EXPECT_EQ(AppendPathUntilNoConflicts(folder / "a.jpg"), folder / "a.jpg");
    for (auto name : {"a.jpg", "a_0.jpg"}) std::ofstream(folder / name) << name;
    EXPECT_EQ(AppendPathUntilNoConflicts(folder / "a.jpg"), folder / "a_1.jpg");
}

TEST(TemporaryFiles, GoWithTheirObjects) {
    test::TemporaryFolder folder;
    {
        TemporaryFile file = GetTempPath(".png", folder.path());
        std::string name = file.path().filename();
        EXPECT_TRUE(name.starts_with("tarvel") && name.ends_with(".png"));
        EXPECT_EQ(fs::status(file.path()).permissions(), fs::perms::owner_read | fs::perms::owner_write);
        TemporaryDirectory directory = GetTempDir(folder.path());
        std::ofstream(directory.path() / "file") << "text";
        GetTempPath({}, folder.path()).MoveTo(folder / "kept");
        TemporaryFile moved = std::move(file);
        EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 3);
    }
    EXPECT_EQ(fs::directory_iterator(folder.path())->path().filename(), "kept");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

TEST(TemporaryFiles, AreDeletedLaterWhenStillInUse) {
    struct FixedClock : Clock {
        double now = 1'000'000;
        double Now() const override { return now; }
    } clock;
    ScopedClock scope(clock);
    test::TemporaryFolder folder;
    fs::path path;
    auto block = [&] {
        TemporaryFile file = GetTempPath({}, folder.path());
        path = file.path();
        fs::remove(path);
        fs::create_directories(path / "in the way");  // cannot be deleted as a file
    };
    auto is_deleted_after = [&](double seconds) {
        clock.now += seconds;
        CleanUpOldTempPaths();
        return !fs::exists(path);
    };
    block();
    fs::remove(path / "in the way");
    EXPECT_FALSE(is_deleted_after(59));
    EXPECT_TRUE(is_deleted_after(1));
    block();
    EXPECT_FALSE(is_deleted_after(601));  // forgotten
    fs::remove(path / "in the way");
    EXPECT_FALSE(is_deleted_after(300));
}

TEST(TemporaryFiles, SetEnvTempDir) {
    test::TemporaryFolder folder;
    std::ofstream(folder / "file") << "text";
    auto refusal = [](const fs::path& path) -> std::string {
        try {
            SetEnvTempDir(path);
            return "none";
        } catch (const TarvelException& error) {
            return error.what();
        }
    };
    std::string start = "The given temp directory, \"" + folder.path().string();
    EXPECT_EQ(refusal(folder / "missing"), start + "/missing\", does not exist!");
    EXPECT_EQ(refusal(folder / "file"), start + "/file\", does not seem to be a directory!");

    const char* before = getenv("TMPDIR");
    std::string saved = before ? before : "/tmp";
    unsetenv("TMPDIR");
    EXPECT_EQ(refusal(folder.path()), "none");
    EXPECT_EQ(getenv("TMPDIR"), folder.path());
    EXPECT_EQ(GetTempPath().path().parent_path(), folder.path());
    setenv("TMPDIR", saved.c_str(), 1);
}

TEST(TemporaryFiles, GoToOneFolderThoughNoneWasChosen) {
    const char* before = getenv("TMPDIR");
    std::string saved = before ? before : "/tmp";
    test::TemporaryFolder folder;
    unsetenv("TMPDIR");
    ApplyBootOptions({}, folder.path());
    EXPECT_STREQ(getenv("TMPDIR"), "/tmp");  // else SQLite takes another one
    setenv("TMPDIR", saved.c_str(), 1);
    SetDatabaseFolder(fs::current_path());
}

TEST(BootOptions, APathCountsFromWhereItIsTyped) {
    const test::TemporaryFolder folder;
    const fs::path before = fs::current_path();
    fs::current_path(folder.path());
    const auto choose = [](const std::string& typed) {
        std::string program = "client", argument = "-d=" + typed;
        char* arguments[] = {program.data(), argument.data(), nullptr};
        return ChooseDatabaseFolder(ReadCommandLine(2, arguments, ""));
    };
    EXPECT_EQ(choose("library"), folder / "library");
    EXPECT_EQ(choose("../library/"), folder.path().parent_path() / "library");
    EXPECT_EQ(choose("~/library"), fs::path(getenv("HOME")) / "library");
    EXPECT_EQ(choose("/srv/tarvel"), "/srv/tarvel");

    // A database beside the program, where such paths once counted from, is found unless there is one here.
    const std::string name = folder.path().filename();
    const fs::path former = GetInstallation().base_dir / name;
    fs::create_directory(name);
    fs::create_directory(former);
    EXPECT_EQ(choose(name), folder / name);
    WriteFile(former / "client.db", {});
    EXPECT_EQ(choose(name), former);
    WriteFile(folder / name / "server.db", {});
    EXPECT_EQ(choose(name), folder / name);
    fs::remove_all(former);
    fs::current_path(before);
}

// Root may write to every folder, unless this thread gives that right up for a moment.
void SetMayOverridePermissions(bool may) {
    __user_cap_header_struct header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
    std::array<__user_cap_data_struct, _LINUX_CAPABILITY_U32S_3> rights{};
    ASSERT_EQ(syscall(SYS_capget, &header, rights.data()), 0);
    const uint32_t right = 1U << CAP_DAC_OVERRIDE;
    rights[0].effective = may ? rights[0].effective | (rights[0].permitted & right) : rights[0].effective & ~right;
    ASSERT_EQ(syscall(SYS_capset, &header, rights.data()), 0);
}

TEST(BootOptions, ALibraryThatCannotBeWrittenIsNotReplacedByANewOne) {
    const fs::path folder = GetInstallation().default_db_dir, home_folder = GetInstallation().userpath_db_dir;
    const auto choose_when_read_only = [&] {
        fs::permissions(folder, fs::perms::owner_read | fs::perms::owner_exec);
        SetMayOverridePermissions(false);
        const fs::path chosen = ChooseDatabaseFolder({});
        SetMayOverridePermissions(true);
        fs::permissions(folder, fs::perms::owner_all);
        return chosen;
    };
    fs::create_directory(folder);
    EXPECT_EQ(ChooseDatabaseFolder({}), folder);
    EXPECT_EQ(choose_when_read_only(), home_folder);
    WriteFile(folder / "client.db", {});
    EXPECT_EQ(choose_when_read_only(), folder);
    fs::remove_all(folder);

    EXPECT_EQ(ChooseDatabaseFolder({}), home_folder);
    fs::create_directory_symlink("not there", folder);
    EXPECT_EQ(ChooseDatabaseFolder({}), folder);
    EXPECT_THROW(ApplyBootOptions({}, folder), TarvelException);
    fs::remove(folder);
}

TEST(BootOptions, NoDatabaseBeginsWhereTheDriveOfAnotherIsAway) {
    const test::TemporaryFolder folder;
    const fs::path point = folder / "my stick", library = point / "library", link = folder / "link";
    fs::create_directory(point);
    const auto connect = [&] { return mount("stick", point.c_str(), "tmpfs", 0, "size=1m") == 0; };
    if (!connect()) GTEST_SKIP() << "may not mount a drive";
    const std::string state = getenv("XDG_STATE_HOME");
    setenv("XDG_STATE_HOME", (folder / "state").c_str(), 1);
    const ScopeExit restore([&] {
        umount2(point.c_str(), MNT_DETACH);
        setenv("XDG_STATE_HOME", state.c_str(), 1);
        SetDatabaseFolder(fs::current_path());
    });
    const auto choose = [](const fs::path& typed) {
        BootOptions options;
        options.db_dir = typed;
        return ChooseDatabaseFolder(options);
    };

    ApplyBootOptions({}, choose(library));
    fs::create_directory_symlink(library, link);
    umount2(point.c_str(), 0);
    for (const fs::path& place : {library, point, link}) EXPECT_THROW(choose(place), TarvelException) << place;
    EXPECT_EQ(choose(folder / "my stick 2"), folder / "my stick 2");
    WriteFile(point / "client.db", {});  // it was copied to this disk
    EXPECT_EQ(choose(point), point);
    fs::remove(point / "client.db");
    connect();
    EXPECT_EQ(choose(library), library);
}

TEST(Machine, TellsDrivesOfANetworkFromProgramsThatShowALocalFolder) {
    constexpr std::string_view table =
        "22 1 8:1 / / rw - ext4 /dev/sda1 rw\n"
        "23 22 0:40 / /m/nas rw shared:1 - nfs4 nas:/files rw\n"
        "31 22 0:48 / /m/my\\040nas rw - cifs //nas/my\\040files rw\n"
        "32 22 0:49 / /m/disk rw - nfs4 nas:/files rw\n"
        "33 32 8:17 / /m/disk rw - ext4 /dev/sdb1 rw\n"  // hides it
        "24 22 0:41 / /m/ssh rw - fuse.sshfs me@nas:/files rw\n"
        "25 22 0:42 / /m/stick rw - fuseblk /dev/sdb1 rw\n"
        "26 22 0:43 / /m/pool rw - fuse.mergerfs 1:2 rw\n"
        "27 22 0:44 / /m/plain rw - fuse.gocryptfs /home/my\\040secrets rw\n"
        "28 22 0:45 / /m/far rw - fuse.gocryptfs /m/nas/secrets rw\n"
        "29 22 0:46 / /m/itself rw - fuse /m/itself rw\n"
        "30 22 0:47 / /m/cloud rw - fuse /dev/fuse rw\n";
    std::set<std::string> silent;
    for (const char* place :
         {"home", "nas", "nasty", "my nas", "disk", "ssh", "stick", "pool", "plain", "far", "itself", "cloud"})
        if (MayFallSilent(fs::path("/m") / place / "a", table)) silent.insert(place);
    EXPECT_EQ(silent, (std::set<std::string>{"nas", "my nas", "ssh", "far", "itself", "cloud"}));
}

TEST(Machine, Measures) {
    EXPECT_GT(GetFreeSpace("/tmp/not/there"), 0);
    EXPECT_GT(GetAvailableMemory(), 1'000'000);
    ProcessorUsage usage;
    EXPECT_FALSE(usage.Sample().empty());
    usage.Sample("cpu  9 9 9 9 9 9 9 9\ncpu0 100 0 100 500 0 0 0 0 0 0\ncpu1 0 0 0 100 0 0 0 0 0 0\nintr 5\n");
    EXPECT_EQ(usage.Sample("cpu0 150 0 110 520 20 0 0 0 0 0\ncpu1 0 0 0 200 0 0 0 0 0 0\n"),
              (std::vector<double>{60, 0}));
}

}  // namespace
}  // namespace tarvel
