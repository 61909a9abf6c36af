#include <csignal>
#include <fstream>
#include <sys/mount.h>
#include <sys/wait.h>

#include <gmock/gmock.h>

#include "client/controller/DatabaseMove.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ScopeExit.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::HasSubstr;
namespace fs = std::filesystem;

// Moving reads nothing of a file, so a few short ones stand for a library.
class DatabaseMoveTest : public testing::Test {
protected:
    const std::map<fs::path, std::string> files_ = {
        {"client.db", "main"},
        {"client.db-wal", "journal"},
        {"client.master.db", std::string(2 << 20, 'm')},
        {"client_secrets.key", "key"},
        {"client_files/f00/a.jpg", "a"},
        {"client_files/thumbs/t00/a.thumbnail", "t"},
        {"f01/b.jpg", "stored in the database folder itself"},
    };

    // A new library, and an empty destination.
    DatabaseMove Prepare() {
        const fs::path source = folder_ / "old";
        for (const char* name : {"old", "new", "elsewhere"}) fs::remove_all(folder_ / name);
        for (const auto& [path, content] : files_) Write(source / path, content);
        Write(source / "client.log", "stays");
        Write(folder_ / "elsewhere/f02/c.jpg", "stays");
        return {
            source,
            folder_ / "new",
            {source, source / "client_files", source / "client_files/thumbs", source / "gone", folder_ / "elsewhere"}};
    }

    static void Write(const fs::path& path, const std::string& content) {
        fs::create_directories(path.parent_path());
        std::ofstream(path) << content;
    }

    bool IsWhole(const fs::path& db_dir) const {
        return std::ranges::all_of(files_, [&](const auto& file) {
            std::ifstream stream(db_dir / file.first);
            return std::string(std::istreambuf_iterator<char>(stream), {}) == file.second;
        });
    }

    const ProgressHook quiet_ = [](std::string_view) {};
    TemporaryFolder folder_;
};

TEST_F(DatabaseMoveTest, MovesTheDatabaseAndWhatIsPortableAndBack) {
    DatabaseMove move = Prepare();
    move.destination = move.source / "deeper";
    fs::create_directory_symlink("../elsewhere", move.source / "linked");
    move.locations.insert(move.source / "linked");
    move.Run(quiet_);

    EXPECT_TRUE(IsWhole(move.destination));
    for (const auto& [path, content] : files_) EXPECT_FALSE(fs::exists(move.source / path)) << path;
    EXPECT_TRUE(fs::exists(move.source / "client.log"));
    EXPECT_TRUE(fs::equivalent(move.destination / "linked/f02/c.jpg", folder_ / "elsewhere/f02/c.jpg"));
    EXPECT_FALSE(FindDatabaseMoveNotice(move.destination));
    EXPECT_FALSE(FindDatabaseMoveNotice(move.source).value().may_start);

    DatabaseMove{move.destination, move.source, {move.destination, move.destination / "client_files"}}.Run(quiet_);
    EXPECT_TRUE(IsWhole(move.source));
    EXPECT_FALSE(FindDatabaseMoveNotice(move.source));
}

TEST_F(DatabaseMoveTest, RefusesAnOccupiedOrOverlappingTarget) {
    DatabaseMove move = Prepare();
    Write(folder_ / "new/client.mappings.db", "another library");
    fs::create_directory_symlink(move.source, folder_ / "link");
    Write(folder_ / "trap/x", "");
    fs::create_directory_symlink(move.source / "client_files", folder_ / "trap/client_files");
    for (const char* name : {"new", "old/", "link", "old/client_files/new", "link/f01", "trap"}) {
        move.destination = folder_ / name;
        EXPECT_THROW(move.Check(), VetoException) << name;
        EXPECT_THROW(move.Run(quiet_), TarvelException) << name;
    }
    EXPECT_TRUE(IsWhole(move.source));
    EXPECT_EQ(fs::file_size(folder_ / "new/client.mappings.db"), 15u);
}

TEST_F(DatabaseMoveTest, KeepsTheOriginalsUnlessTheCopiesAreSoundAndSeparate) {
    const DatabaseMove move = Prepare();
    const auto stays_whole = testing::ThrowsMessage<TarvelException>(HasSubstr("still whole"));
    const fs::path copy = move.destination / "client_files/f00/a.jpg";
    Write(copy, "a file in its place prevents a hard link");
    const ProgressHook damage_copy = [&](std::string_view text) {
        if (text.starts_with("checking")) Write(copy, "b");
    };
    EXPECT_THAT([&] { move.Run(damage_copy); }, stays_whole);
    EXPECT_TRUE(IsWhole(move.source));

    fs::remove_all(copy.parent_path());
    fs::create_directory_symlink(move.source / "client_files/f00", copy.parent_path());
    EXPECT_THAT([&] { move.Run(quiet_); }, stays_whole);
    EXPECT_TRUE(IsWhole(move.source));
}

TEST_F(DatabaseMoveTest, AFullDiskLeavesEverythingAsItWas) {
    const DatabaseMove move = Prepare();
    fs::create_directory(move.destination);
    const char* disk = move.destination.c_str();
    if (mount("small disk", disk, "tmpfs", 0, "size=16k") != 0) GTEST_SKIP() << "may not mount a small disk";
    ScopeExit unmount([disk] { umount(disk); });
    const auto resize = [disk](const char* size) { ASSERT_EQ(mount("tmpfs", disk, "tmpfs", MS_REMOUNT, size), 0); };

    // SQLite cannot make its files there. A drive that lacks locks or shared memory looks the same.
    EXPECT_THAT([&] { move.Check(); }, testing::ThrowsMessage<VetoException>(HasSubstr("cannot work in")));
    resize("size=400m");  // enough for all files, but the client would not start
    EXPECT_THAT([&] { move.Check(); }, testing::ThrowsMessage<VetoException>(HasSubstr("needs 5")));
    resize("size=600m");
    const ProgressHook fill_disk = [&](std::string_view) { resize("size=1m"); };
    EXPECT_THAT([&] { move.Run(fill_disk); }, testing::ThrowsMessage<TarvelException>(HasSubstr("still whole")));
    EXPECT_TRUE(IsWhole(move.source));
    EXPECT_TRUE(fs::is_empty(move.destination));
    EXPECT_FALSE(FindDatabaseMoveNotice(move.source));

    resize("size=600m");
    move.Run(quiet_);
    EXPECT_TRUE(IsWhole(move.destination));
}

TEST_F(DatabaseMoveTest, AKillAtAnyStepLeavesOneWholeDatabaseThatTheUserIsToldOf) {
    for (int fatal_step = 0;; ++fatal_step) {
        SCOPED_TRACE(fatal_step);
        const DatabaseMove move = Prepare();
        const pid_t child = fork();
        if (child == 0) {
            int step = 0;
            move.Run([&](std::string_view) {
                if (step++ == fatal_step) raise(SIGKILL);
            });
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);

        // The client starts in exactly one of the folders, and the other one names it.
        const auto at_destination = FindDatabaseMoveNotice(move.destination);
        const DatabaseMoveNotice at_source = FindDatabaseMoveNotice(move.source).value();
        EXPECT_THAT(at_source.text, HasSubstr(move.destination.string()));
        ASSERT_EQ(at_source.may_start, at_destination && !at_destination->may_start);
        EXPECT_TRUE(IsWhole(at_source.may_start ? move.source : move.destination));

        if (at_source.may_start) {
            move.Run(quiet_);
            EXPECT_TRUE(IsWhole(move.destination));
        }
        if (!WIFSIGNALED(status)) break;
    }
}

}  // namespace

}  // namespace tarvel::client
