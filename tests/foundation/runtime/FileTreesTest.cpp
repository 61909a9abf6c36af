#include <fcntl.h>
#include <fstream>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/database/DiskFull.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/FileTrees.h"
#include "foundation/runtime/system/RecycleBin.h"
#include "foundation/runtime/system/TemporaryFiles.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

namespace fs = std::filesystem;

void WriteFile(const fs::path& path, std::string_view text, int64_t time = 1'000'000) {
    fs::create_directories(path.parent_path());
    std::ofstream(path) << text;
    timespec times[] = {{time, 0}, {time, 123456789}};
    utimensat(AT_FDCWD, path.c_str(), times, 0);
}

std::string ReadFile(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// All files below a folder with their contents.
std::map<std::string, std::string> ReadTree(const fs::path& folder) {
    std::map<std::string, std::string> files;
    if (!fs::exists(folder)) return files;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        if (entry.is_regular_file()) files[fs::relative(entry, folder)] = ReadFile(entry);
    }
    return files;
}

using Files = std::map<std::string, std::string>;

// A small disk of its own, for root only.
class SmallDisk {
public:
    explicit SmallDisk(const char* options) {
        mounted_ = mount("tmpfs", folder_.path().c_str(), "tmpfs", 0, options) == 0;
    }
    ~SmallDisk() {
        if (mounted_) umount2(folder_.path().c_str(), MNT_DETACH);
    }
    explicit operator bool() const { return mounted_; }
    fs::path operator/(const char* name) const { return folder_ / name; }

private:
    test::TemporaryFolder folder_;
    bool mounted_ = false;
};

class FileTrees : public testing::Test {
protected:
    void SetUp() override {
        SetShowHooks({.show_text = [this](std::string_view text) { shown_ += std::string(text) + "\n"; },
                      .show_exception = [this](std::exception_ptr error) { shown_ += DescribeError(error).text; }});
    }
    void TearDown() override { SetShowHooks({}); }

    test::TemporaryFolder folder_;
    fs::path source_ = folder_ / "source";
    fs::path destination_ = folder_ / "destination";
    std::string shown_;
};

TEST_F(FileTrees, MirrorFileCopiesOnlyWhatDiffers) {
    WriteFile(source_, "new!");
    chmod(source_.c_str(), 0640);
    ASSERT_TRUE(MirrorFile(source_, destination_));
    EXPECT_EQ(ReadFile(destination_), "new!");
    struct stat status;
    stat(destination_.c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0640);
    EXPECT_EQ(status.st_mtim.tv_nsec, 123456789);

    WriteFile(destination_, "old!");  // same size and time
    EXPECT_TRUE(MirrorFile(source_, destination_));
    EXPECT_EQ(ReadFile(destination_), "old!");
    WriteFile(destination_, "old!", 1'000'001);
    EXPECT_TRUE(MirrorFile(source_, destination_));
    EXPECT_EQ(ReadFile(destination_), "new!");
    WriteFile(source_, "odd!", 1'000'003);
    WriteFile(destination_, "even", 1'000'002);  // a copy on a FAT drive
    EXPECT_TRUE(MirrorFile(source_, destination_));
    EXPECT_EQ(ReadFile(destination_), "even");
    for (const int64_t time : {1'000'002 + 3600, 1'000'002 - 3600}) {  // the same after a change of summer time
        WriteFile(destination_, "hour", time);
        EXPECT_TRUE(MirrorFile(source_, destination_));
        EXPECT_EQ(ReadFile(destination_), "hour");
    }

    fs::create_directory(folder_ / "in the way");
    EXPECT_FALSE(MirrorFile(source_, folder_ / "in the way"));
    EXPECT_THAT(shown_, testing::HasSubstr("Trying to copy " + source_.string() + " to "));
    EXPECT_EQ(std::distance(fs::directory_iterator(folder_.path()), {}), 3);  // no half copy stays
}

TEST_F(FileTrees, DatabaseFilesAreReplacedTogether) {
    const fs::path backup = folder_ / "backup", current = folder_ / "current";
    for (const std::string name : {"a.db", "b.db"}) {
        WriteFile(backup / name, "whole");
        WriteFile(current / name, "wrong");  // damaged: the same size and time
        WriteFile(current / (name + "-wal"), "journal of the damaged file");
    }
    WriteFile(backup / "b.db-wal", "changes that are not in the file yet");
    const Files before = ReadTree(current);
    EXPECT_ANY_THROW(ReplaceDatabaseFiles(backup, current, {"a.db", "b.db", "missing.db"}));
    EXPECT_EQ(ReadTree(current), before);
    fs::permissions(backup / "a.db", fs::perms::owner_read | fs::perms::others_read);
    ReplaceDatabaseFiles(backup, current, {"a.db", "b.db"});
    EXPECT_EQ(ReadTree(current), ReadTree(backup));
    EXPECT_EQ(fs::status(current / "a.db").permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST_F(FileTrees, MergeFile) {
    WriteFile(source_, "new");
    WriteFile(destination_, "older");
    EXPECT_TRUE(MergeFile(source_, destination_));
    EXPECT_EQ(ReadTree(folder_.path()), (Files{{"destination", "new"}}));

    // The same file under another name is no duplicate to delete.
    fs::create_directory_symlink(folder_.path(), folder_ / "link");
    EXPECT_TRUE(MergeFile(destination_, folder_ / "link/destination"));
    EXPECT_TRUE(MergeFile(destination_, folder_ / "./destination"));
    fs::create_symlink(destination_, folder_ / "name");
    EXPECT_TRUE(MergeFile(destination_, folder_ / "name"));
    EXPECT_EQ(ReadFile(folder_ / "name"), "new");
    EXPECT_FALSE(fs::is_symlink(folder_ / "name"));

    EXPECT_FALSE(MergeFile(source_, destination_));
    EXPECT_THAT(shown_, testing::HasSubstr("Trying to move " + source_.string() + " to "));
}

TEST_F(FileTrees, MergeTreeMovesAll) {
    for (const fs::path& target : {folder_ / "new", folder_ / "empty", folder_ / "filled"}) {
        WriteFile(source_ / "a/deep/file", "1");
        WriteFile(source_ / "a/same", "2");
        WriteFile(source_ / "changed", "3");
        fs::create_directories(source_ / "nothing");
        Files expected = ReadTree(source_);
        if (target.filename() == "empty") fs::create_directory(target);
        if (target.filename() == "filled") {
            WriteFile(target / "a/same", "2");
            WriteFile(target / "changed", "other");
            WriteFile(target / "own", "4");
            expected["own"] = "4";
        }
        MergeTree(source_, target);
        EXPECT_FALSE(fs::exists(source_));
        EXPECT_EQ(ReadTree(target), expected);
        EXPECT_TRUE(fs::is_directory(target / "nothing"));
    }
}

TEST_F(FileTrees, MergeTreeNeverDeletesAFolderUnderAnotherName) {
    WriteFile(source_ / "a/file", "only copy");
    fs::create_directory_symlink(source_, folder_ / "link");
    MergeTree(source_, folder_ / "link");
    MergeTree(folder_ / "link", source_);
    EXPECT_THROW(MergeTree(source_, source_ / "a/inside"), TarvelException);
    EXPECT_THROW(MergeTree(source_, folder_ / "link/a/inside"), TarvelException);

    // A part of the destination is a link back to the source.
    fs::create_directories(destination_);
    fs::create_directory_symlink(source_ / "a", destination_ / "a");
    EXPECT_THROW(MergeTree(source_, destination_), TarvelException);
    EXPECT_EQ(ReadTree(source_), (Files{{"a/file", "only copy"}}));
}

TEST_F(FileTrees, MergeTreeReportsAnyFailureAndKeepsTheSource) {
    for (int i = 0; i < 10; ++i) WriteFile(source_ / std::to_string(i), "content");
    Files all = ReadTree(source_);
    for (int failing : {1, 6}) {
        for (int i = 0; i < failing; ++i) fs::create_directories(destination_ / std::to_string(i));
        try {
            MergeTree(source_, destination_);
            FAIL();
        } catch (const TarvelException& error) {
            EXPECT_EQ(std::string_view("Too many errors, directory move abandoned.") == error.what(), failing == 6);
        }
        EXPECT_EQ(ReadTree(source_), all);
        fs::remove_all(destination_);
    }
}

TEST_F(FileTrees, BetweenDisks) {
    SmallDisk disk("size=200k");
    if (!disk) GTEST_SKIP() << "only root can mount a disk";
    WriteFile(source_ / "a/file", std::string(50000, 'a'));
    WriteFile(source_ / "b", std::string(50000, 'b'));
    Files all = ReadTree(source_);
    MergeTree(source_, disk / "store");
    EXPECT_FALSE(fs::exists(source_));
    EXPECT_EQ(ReadTree(disk / "store"), all);
    EXPECT_TRUE(MergeFile(disk / "store/b", destination_));
    EXPECT_EQ(ReadFile(destination_), all["b"]);
    EXPECT_FALSE(fs::exists(disk / "store/b"));

    // The disk gets full: the source keeps everything, the destination gets no half file.
    for (char name : {'c', 'd', 'e', 'f'}) WriteFile(source_ / std::string(1, name), std::string(50000, name));
    all = ReadTree(source_);
    EXPECT_THROW(MergeTree(source_, disk / "store"), TarvelException);
    EXPECT_EQ(ReadTree(source_), all);
    for (const auto& [name, content] : ReadTree(disk / "store")) EXPECT_EQ(content.size(), 50000) << name;
    WriteFile(destination_, std::string(150000, 'x'));
    EXPECT_FALSE(MirrorFile(destination_, disk / "store/c"));
    EXPECT_FALSE(MergeFile(destination_, disk / "store/c"));
    EXPECT_EQ(ReadFile(disk / "store/c"), all["c"]);
    EXPECT_TRUE(fs::exists(destination_));
}

TEST_F(FileTrees, AFullDiskStillHasARecycleBin) {
    const SmallDisk disk("size=4k");
    if (!disk) GTEST_SKIP() << "may not mount a small disk";
    const std::string content(4096, 'x');
    std::ofstream(disk / "a.jpg") << content;
    RecyclePath(disk / "a.jpg");
    EXPECT_EQ(ReadTree(disk / "")[fmt::format(".Trash-{}/files/a.jpg", getuid())], content);
    EXPECT_EQ(shown_, "");
}

TEST_F(FileTrees, MirrorTree) {
    WriteFile(source_ / "a/file", "1");
    WriteFile(source_ / "b", "2");
    WriteFile(folder_ / "elsewhere/c", "3");
    fs::create_directory_symlink(folder_ / "elsewhere", source_ / "linked");
    fs::create_directory_symlink(source_, source_ / "a/loop");
    WriteFile(destination_ / "b/was a folder", "old");
    WriteFile(destination_ / "a/extra", "old");
    EXPECT_FALSE(MirrorTree(source_, destination_));  // the loop is told
    fs::remove(source_ / "a/loop");
    const TemporaryFile unfinished = GetTempPath({}, source_ / "a");
    std::string folders;
    EXPECT_TRUE(MirrorTree(source_, destination_, [&](std::string_view text) { folders += text; }));
    EXPECT_EQ(ReadTree(destination_), (Files{{"a/file", "1"}, {"b", "2"}, {"linked/c", "3"}}));
    EXPECT_THAT(folders, testing::HasSubstr("Copying " + (source_ / "a").string() + "."));

    int asked = 0;
    fs::remove_all(destination_);
    EXPECT_FALSE(MirrorTree(source_, destination_, {}, [&](const auto&) { return ++asked > 1; }));
    EXPECT_LT(ReadTree(destination_).size(), 3);

    // What would delete the source or the whole copy is refused.
    EXPECT_THROW(MirrorTree(source_ / "a", source_), TarvelException);
    EXPECT_THROW(MirrorTree(source_, source_ / "a"), TarvelException);
    EXPECT_THROW(MirrorTree(folder_ / "missing", source_), DirectoryMissingException);
    EXPECT_EQ(ReadTree(source_).size(), 3);
}

TEST_F(FileTrees, MirrorTreeGivesUpAfterFiveFailures) {
    fs::create_directory(source_);
    WriteFile(source_ / "file", "content");
    for (int i = 0; i < 5; ++i) fs::create_symlink("missing", source_ / std::to_string(i));
    EXPECT_FALSE(MirrorTree(source_, destination_));
    EXPECT_EQ(ReadTree(destination_).size(), 1);
    fs::create_symlink("missing", source_ / "one more");
    EXPECT_THROW(MirrorTree(source_, destination_), TarvelException);
}

TEST_F(FileTrees, MirrorTreeToAFullDisk) {
    const SmallDisk disk("size=200k");
    if (!disk) GTEST_SKIP() << "only root can mount a disk";
    const fs::path copy = disk / "copy";
    for (int i = 0; i < 12; ++i) WriteFile(source_ / "a" / std::to_string(i), std::string(10000, 'x'));
    fs::create_directory(source_ / "b");
    WriteFile(copy / "b/deleted", std::string(150000, 'x'));
    EXPECT_TRUE(MirrorTree(source_, copy));
    EXPECT_EQ(ReadTree(copy), ReadTree(source_));

    // Without room for all, one error tells it.
    WriteFile(source_ / "a/large", std::string(100000, 'x'));
    WriteFile(source_ / "a/larger", std::string(100000, 'x'));
    EXPECT_THROW(MirrorTree(source_, copy), DiskFullException);
    EXPECT_EQ(shown_, "");
}

TEST_F(FileTrees, MirrorTreeEndsWhenADriveGoesAway) {
    for (const char* folder : {"a", "b", "c"}) WriteFile(source_ / folder / "file", "content");
    for (const fs::path& drive : {source_, destination_}) {
        std::string last;
        const auto unplug = [&](std::string_view text) {
            last = text;
            if (text.ends_with("b.")) fs::rename(drive, folder_ / "unplugged");
        };
        EXPECT_THROW(MirrorTree(source_, destination_, unplug), DirectoryMissingException);
        EXPECT_EQ(last, "Copying " + (source_ / "b").string() + ".");
        fs::rename(folder_ / "unplugged", drive);
    }
}

}  // namespace
}  // namespace tarvel
