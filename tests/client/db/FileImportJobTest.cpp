#include <sys/mount.h>
#include <thread>

#include "client/media/results/MediaResult.h"
#include "client/media/store/FileImportJob.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/runtime/system/FileCopies.h"
#include "tests/support/LostCommits.h"
#include "tests/support/client/FileStore.h"

namespace tarvel::client {

namespace fs = std::filesystem;

class ImportingFiles : public FileStore {};

TEST_F(ImportingFiles, StoreAndRecordANewFileOnce) {
    const Bytes content = MakeJpeg(1);
    ImportFileStatus result = Import(content);
    EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, result.status);

    const Hash hash = *result.hash;
    const fs::path path = files_->GetFilePath(hash, IMAGE_JPEG);
    EXPECT_EQ(location_ / ("f" + hash.ToHex().substr(0, 2)) / (hash.ToHex() + ".jpg"), path);
    EXPECT_EQ(hash, GetHashFromPath(path));
    EXPECT_TRUE(files_->LocklessHasThumbnail(hash));
    EXPECT_EQ(1u, ListStore().size());  // no half copies either

    auto media = GetMedia(hash);
    EXPECT_EQ(std::pair(std::optional(200), std::optional(100)), media->GetResolution());
    EXPECT_EQ(static_cast<int64_t>(content.size()), media->GetSize());
    EXPECT_TRUE(media->GetInbox());
    EXPECT_EQ(1, Ask<int64_t>("SELECT count(*) FROM local_hashes;"));
    EXPECT_LT(0, Ask<int64_t>("SELECT count(*) FROM shape_perceptual_hash_map;"));

    FileImportOptions archiving;
    archiving.automatic_archive = true;
    EXPECT_EQ(STATUS_SUCCESSFUL_BUT_REDUNDANT, Import(content, archiving).status);
    EXPECT_EQ(0, Ask<int64_t>("SELECT count(*) FROM file_inbox;"));
}

// As when a network drive was cut off.
TEST_F(ImportingFiles, ViewsKeepTheirRecordOfAFileThatIsRecordedAgain) {
    const Hash hash = *Import(MakeJpeg(1)).hash;
    const auto held = GetMedia(hash);
    test::LoseCommits(1);
    db_->CommitChanges();
    EXPECT_EQ(held, GetMedia(hash));
}

TEST_F(ImportingFiles, TheSameFileFromManyImportersEndsAsOne) {
    std::atomic<int> num_new{0}, num_redundant{0};
    std::vector<std::thread> importers;
    for (int i = 0; i < 6; ++i) {
        importers.emplace_back([&] {
            for (int number = 0; number < 10; ++number) {
                ImportStatus status = Import(MakeJpeg(number)).status;
                ++(status == STATUS_SUCCESSFUL_AND_NEW ? num_new : num_redundant);
            }
        });
    }
    for (std::thread& importer : importers) importer.join();
    EXPECT_EQ(10, num_new);
    EXPECT_EQ(50, num_redundant);
    for (const fs::path& path : ListStore()) EXPECT_EQ(path.stem(), GetHashFromPath(path).ToHex());
    EXPECT_EQ(10u, ListStore().size());
}

TEST_F(ImportingFiles, NothingStaysOfAFileThatTheOptionsRefuse) {
    FileImportOptions small;
    small.max_size = 10;
    EXPECT_THROW(Import(MakeJpeg(1), small), SizeException);
    EXPECT_THROW(Import(Bytes("no picture")), MimeException);
    EXPECT_TRUE(ListStore().empty());
    EXPECT_EQ(0, Ask<int64_t>("SELECT count(*) FROM files_info;"));
}

TEST_F(ImportingFiles, DeletedFilesComeBackOnlyWhenWanted) {
    const Hash hash = *Import(MakeJpeg(1)).hash;
    const MediaResultPtr shown = GetMedia(hash);  // on a page that stays open
    DeleteForGood(hash);
    ASSERT_TRUE(PassTimeUntil([&] { return ListStore('f').empty() && ListStore('t').empty(); }));

    publisher_.Process();
    EXPECT_FALSE(shown->GetLocationsManager()->IsLocal());

    ImportFileStatus refused = Import(MakeJpeg(1));
    EXPECT_EQ(STATUS_DELETED, refused.status);
    EXPECT_FALSE(refused.note.empty());
    FileImportOptions options;
    options.exclude_deleted = false;
    options.automatic_archive = true;
    EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, Import(MakeJpeg(1), options).status);
    EXPECT_EQ(1u, ListStore().size());
    publisher_.Process();
    EXPECT_TRUE(shown->GetLocationsManager()->IsLocal());
    EXPECT_FALSE(shown->GetInbox());
}

TEST_F(ImportingFiles, AFileThatWasLostIsImportedAgain) {
    const Hash hash = *Import(MakeJpeg(1)).hash;
    const fs::path path = files_->GetFilePath(hash);
    const std::function<void()> losses[] = {[&] { fs::remove(path); }, [&] { fs::resize_file(path, 0); }};
    for (const auto& lose : losses) {
        lose();
        EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, Import(MakeJpeg(1)).status);
        EXPECT_EQ(hash, GetHashFromPath(path));
    }

    // With the whole folder gone nothing is known of the file, and it cannot be stored.
    fs::rename(location_, folder_ / "unplugged");
    EXPECT_EQ(STATUS_SUCCESSFUL_BUT_REDUNDANT, Import(MakeJpeg(1)).status);
    EXPECT_THROW(Import(MakeJpeg(2)), TarvelException);
    EXPECT_FALSE(fs::exists(location_));
    EXPECT_EQ(1, Ask<int64_t>("SELECT count(*) FROM files_info;"));
}

TEST_F(ImportingFiles, ARecordThatFailsTakesTheStoredFileAlong) {
    Execute("ALTER TABLE files_info RENAME TO hidden;");
    EXPECT_THROW(Import(MakeJpeg(1)), DBException);
    Execute("ALTER TABLE hidden RENAME TO files_info;");
    EXPECT_TRUE(PassTimeUntil([&] { return ListStore('f').empty() && ListStore('t').empty(); }));
}

TEST_F(ImportingFiles, AFullDiskKeepsWhatItHas) {
    if (mount("tmpfs", location_.c_str(), "tmpfs", 0, "size=300k") != 0) GTEST_SKIP() << "may not mount a small disk";
    for (const auto& [prefix, location] : db_->Read(action::client_files_locations))
        fs::create_directory(location / prefix);
    std::vector<Hash> stored;
    try {
        for (int i = 0; i < 1000; ++i) stored.push_back(*Import(MakeJpeg(i)).hash);
        ADD_FAILURE();
    } catch (const TarvelException&) {
    }
    EXPECT_LT(0u, stored.size());
    // What came half way goes again.
    EXPECT_TRUE(PassTimeUntil([&] { return ListStore().size() == stored.size(); }));
    for (const Hash& hash : stored) EXPECT_EQ(hash, GetHashFromPath(files_->GetFilePath(hash)));
    EXPECT_EQ(static_cast<int64_t>(stored.size()), Ask<int64_t>("SELECT count(*) FROM files_info;"));

    for (const Hash& hash : stored) DeleteForGood(hash);
    EXPECT_TRUE(PassTimeUntil([&] { return ListStore('f').empty() && ListStore('t').empty(); }));
    EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, Import(MakeJpeg(1001)).status);
    umount2(location_.c_str(), MNT_DETACH);
}

TEST_F(ImportingFiles, AFileThatChangesMeanwhileIsRefused) {
    const fs::path path = WriteTemp(MakeJpeg(1));
    FileImportJob job({*db_, *files_, options_, legacy_options_}, path);
    job.GenerateHashAndStatus();
    const FileStamp stamp(path);
    WriteFile(path, MakeJpeg(2));
    EXPECT_THROW(files_->AddFile(job.GetHash(), IMAGE_JPEG, path, {}, stamp), TarvelException);
    EXPECT_TRUE(ListStore().empty());
}

}  // namespace tarvel::client
