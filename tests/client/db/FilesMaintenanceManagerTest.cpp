#include <fstream>
#include <sys/fsuid.h>

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/maintenance/FileMaintenanceJobTypes.h"
#include "client/media/maintenance/FilesMaintenanceManager.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/files/reading/InputFile.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Processes.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/FileStore.h"

namespace tarvel::client {

namespace fs = std::filesystem;

class FilesMaintenance : public FileStore {
protected:
    void SetUp() override { Execute("DELETE FROM file_maintenance_jobs;"); }
    void TearDown() override { manager_->Shutdown(); }

    void Run(FileMaintenanceJobType job_type, const Hash& hash) {
        manager_->RunJobImmediately({GetMedia(hash)}, job_type);
        db_->Read(action::file_maintenance_get_job_counts);  // behind what was written
    }
    int64_t CountJobs() { return Ask<int64_t>("SELECT count(*) FROM file_maintenance_jobs;"); }
    bool IsInLibrary(const Hash& hash) {
        return !db_->Read(action::filter_hashes, {hash}, COMBINED_LOCAL_FILE_SERVICE_KEY).empty();
    }

    test::ShownErrors shown_;
    std::shared_ptr<FilesMaintenanceManager> manager_ =
        std::make_shared<FilesMaintenanceManager>(*db_, publisher_, workers_, options_, *files_, host_, folder_.path());
    fs::path error_folder_ = folder_ / "missing_and_invalid_files";
};

TEST_F(FilesMaintenance, MetadataFollowsTheFile) {
    const Hash hash = *Import(MakeJpeg(1)).hash;
    const fs::path path = files_->GetFilePath(hash);
    Execute("UPDATE files_info SET mime = 20, width = 1;");  // as an older version took it to be
    fs::rename(path, fs::path(path).replace_extension(".mkv"));
    Execute("DELETE FROM local_hashes;");
    Execute("DELETE FROM shape_perceptual_hash_map;");
    Execute("UPDATE file_modified_timestamps SET file_modified_timestamp = 1;");
    Run(REGENERATE_FILE_DATA_JOB_FILE_METADATA, hash);
    EXPECT_EQ(200, Ask<int64_t>("SELECT width FROM files_info;"));
    EXPECT_EQ(IMAGE_JPEG, GetMedia(hash)->GetMime());
    EXPECT_EQ(std::vector{path}, ListStore());

    Run(REGENERATE_FILE_DATA_JOB_OTHER_HASHES, hash);
    Run(REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA, hash);
    Run(REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP, hash);
    EXPECT_EQ(1, Ask<int64_t>("SELECT count(*) FROM local_hashes;"));
    EXPECT_LT(0, Ask<int64_t>("SELECT count(*) FROM shape_perceptual_hash_map;"));
    EXPECT_LT(1, Ask<int64_t>("SELECT file_modified_timestamp FROM file_modified_timestamps;"));
    EXPECT_EQ(0, CountJobs());
}

TEST_F(FilesMaintenance, BadFilesLeaveTheLibraryButAreNotLost) {
    const Hash good = *Import(MakeJpeg(1)).hash;
    const Hash damaged = *Import(MakeJpeg(2)).hash;
    const Hash missing = *Import(MakeJpeg(3)).hash;
    ContentUpdate urls(CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{{"https://site.example/3"}, {missing}});
    db_->WriteSynchronous(action::content_updates,
                          std::make_shared<const ServiceKeysToContentUpdates>(
                              ServiceKeysToContentUpdates{{COMBINED_LOCAL_FILE_SERVICE_KEY, {urls}}}),
                          true);
    const Hash missing_in_trash = *Import(MakeJpeg(4)).hash;
    const ContentUpdate deletion(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{missing_in_trash}, "ugly");
    WriteContentUpdatesSynchronous(*db_, {{LOCAL_FILE_SERVICE_KEY, {deletion}}});
    fs::remove(files_->GetFilePath(missing_in_trash));
    const std::string name = files_->GetFilePath(damaged).filename();
    WriteFile(files_->GetFilePath(damaged), Bytes("damaged"));
    fs::remove(files_->GetFilePath(missing));

    for (const Hash& hash : {good, damaged, missing, missing_in_trash}) {
        manager_->ScheduleJob({hash}, REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA);
    }
    manager_->ForceMaintenance();
    EXPECT_TRUE(IsInLibrary(good));
    EXPECT_FALSE(IsInLibrary(damaged) || IsInLibrary(missing));
    EXPECT_TRUE(fs::exists(error_folder_ / name));
    std::ifstream file(error_folder_ / (missing.ToHex() + ".urls.txt"));
    EXPECT_EQ("https://site.example/3\n", std::string(std::istreambuf_iterator(file), {}));
    EXPECT_EQ(2u, shown_.Get().size());  // one for each kind of trouble
    EXPECT_EQ(0, CountJobs());

    manager_->ForceMaintenance();
    EXPECT_EQ("No file maintenance due!", shown_.Get().back());

    EXPECT_EQ(STATUS_DELETED, Import(MakeJpeg(4)).status);
    // The user finds the lost files in a backup, and later deletes one without giving a reason.
    for (int number : {2, 3}) EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, Import(MakeJpeg(number)).status);
    DeleteForGood(missing);
    EXPECT_EQ(STATUS_DELETED, Import(MakeJpeg(3)).status);
}

// A record that goes takes the bytes with it.
TEST_F(FilesMaintenance, AFileThatCannotBeLookedAtIsNotMissing) {
    const Hash hash = *Import(MakeJpeg(1)).hash;
    const auto media = GetMedia(hash);
    const fs::path path = files_->GetFilePath(hash);
    FileMaintenanceWork work(*db_, *files_, options_, folder_.path());
    FileMaintenanceWork::Counts counts;
    JobKey job_key;
    const auto check = [&] { work.Do(REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA, *media, job_key, counts); };

    // It can be seen, but not opened. Root would open it all the same, so this thread is somebody else for a moment.
    for (const fs::path& folder : {folder_.path(), path.parent_path().parent_path(), path.parent_path()}) {
        fs::permissions(folder, fs::perms::group_exec | fs::perms::others_exec, fs::perm_options::add);
    }
    fs::permissions(path, fs::perms::none);
    setfsuid(65534);
    EXPECT_TRUE(fs::exists(path));
    EXPECT_THROW(check(), TarvelException);
    try {
        files_->RegenerateThumbnail(*media);
        ADD_FAILURE();
    } catch (const FileMissingException& error) {
        EXPECT_NE(std::string::npos, std::string(error.what()).find("Permission denied"));
    }
    setfsuid(geteuid());
    EXPECT_TRUE(IsInLibrary(hash));

    fs::remove(path);
    fs::create_symlink(path, path);  // an error of the disk, as far as a test can make one
    EXPECT_THROW(check(), TarvelException);
    EXPECT_TRUE(IsInLibrary(hash));
}

TEST_F(FilesMaintenance, OnlyAFileOfTheLibraryCanBeMissing) {
    const Hash deleted = *Import(MakeJpeg(1)).hash, only_in_a_repository = *Import(MakeJpeg(2)).hash;
    const std::vector<MediaResultPtr> batch = {GetMedia(deleted), GetMedia(only_in_a_repository)};
    for (const Hash& hash : {deleted, only_in_a_repository}) DeleteForGood(hash);
    ASSERT_TRUE(PassTimeUntil([&] { return ListStore().empty(); }));
    Execute("DELETE FROM deleted_files WHERE hash_id = 2;");
    manager_->RunJobImmediately(batch, REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE);
    EXPECT_THAT(shown_.Get(), testing::IsEmpty());
    EXPECT_EQ(STATUS_DELETED, Import(MakeJpeg(1)).status);
    EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, Import(MakeJpeg(2)).status);
}

TEST_F(FilesMaintenance, ASoundNeighbourTakesThePlaceOfADamagedFile) {
    const Hash hash = *Import(MakeJpeg(1)).hash;
    const fs::path path = files_->GetFilePath(hash);
    CopyFile(path, fs::path(path).replace_extension(".webm"));
    WriteFile(path, Bytes("damaged"));
    Run(REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA, hash);
    ASSERT_TRUE(IsInLibrary(hash));
    EXPECT_EQ(hash, GetHashFromPath(path));
}

TEST_F(FilesMaintenance, AForcedRunEndsWhenItsResultsCannotBeStored) {
    manager_->ScheduleJob({*Import(MakeJpeg(1)).hash}, REGENERATE_FILE_DATA_JOB_FIX_PERMISSIONS);
    Execute(
        "CREATE TEMP TRIGGER no_room BEFORE DELETE ON file_maintenance_jobs BEGIN SELECT raise(ABORT, 'full'); END;");
    EXPECT_THROW(manager_->ForceMaintenance(), DBException);
    EXPECT_EQ(1, CountJobs());
}

TEST_F(FilesMaintenance, AMissingDriveStopsTheRunAndKeepsTheJobs) {
    std::vector<Hash> hashes;
    for (int i = 0; i < 5; ++i) hashes.push_back(*Import(MakeJpeg(i)).hash);
    manager_->ScheduleJob(hashes, REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE);
    fs::rename(location_, folder_ / "unplugged");
    manager_->ForceMaintenance();
    EXPECT_EQ(1u, shown_.Get().size());
    EXPECT_EQ(5, CountJobs());
    for (const Hash& hash : hashes) EXPECT_TRUE(IsInLibrary(hash));

    fs::rename(folder_ / "unplugged", location_);
    manager_->ForceMaintenance();
    EXPECT_EQ(0, CountJobs());
    for (const Hash& hash : hashes) EXPECT_TRUE(IsInLibrary(hash));
}

TEST_F(FilesMaintenance, AFilmOnWhichFFMPEGGivesNoVerdictIsReadAnotherDay) {
    const fs::path clip = folder_ / "clip.mp4";
    RunProcess({"ffmpeg", "-f", "lavfi", "-i", "color=s=64x48:r=10:d=1", clip});
    const auto bytes = InputFile(clip).ReadAt(0, 1 << 20);
    const Hash film = *Import(Bytes(bytes.data(), bytes.size())).hash, picture = *Import(MakeJpeg(1)).hash;
    const auto count_outdated = [&] { return Ask<int64_t>("SELECT count(*) FROM files_info WHERE width = 1;"); };
    for (const char* program : {
             "#!/bin/sh\nexit 255\n",                            // killed, as at the end of a session
             "#!/bin/sh\necho no such library >&2\nexit 127\n",  // broken
             "#!/no/such/program\n",                             // cannot be started
         }) {
        SCOPED_TRACE(program);
        Execute("UPDATE files_info SET width = 1;");
        manager_->ScheduleJob({film, picture}, REGENERATE_FILE_DATA_JOB_FILE_METADATA);
        manager_->ScheduleJob({film, picture}, REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL);
        {
            const test::TemporaryFolder programs;
            WriteFile(programs / "ffmpeg", Bytes(program));
            fs::permissions(programs / "ffmpeg", fs::perms::owner_all);
            const std::string path = getenv("PATH");
            setenv("PATH", fmt::format("{}:{}", programs.path().string(), path).c_str(), 1);
            const ScopeExit restore([&] { setenv("PATH", path.c_str(), 1); });
            manager_->ForceMaintenance();
        }
        EXPECT_EQ(1, count_outdated());
        EXPECT_EQ(2, CountJobs());

        clock_.Advance(86400 + 1);
        manager_->ForceMaintenance();
        EXPECT_EQ(0, count_outdated());
        EXPECT_EQ(0, CountJobs());
    }
}

TEST_F(FilesMaintenance, TheBackgroundLoopWorksWhenItMay) {
    std::vector<Hash> hashes;
    for (int i = 0; i < 3; ++i) hashes.push_back(*Import(MakeJpeg(i)).hash);
    host_.idle = false;
    options_.SetBoolean("file_maintenance_during_active", false);
    manager_->ScheduleJob(hashes, REGENERATE_FILE_DATA_JOB_OTHER_HASHES);
    manager_->Start();
    EXPECT_TRUE(PassTimeUntil([&] { return host_.num_questions > 1; }));
    EXPECT_EQ(3, CountJobs());

    options_.SetBoolean("file_maintenance_during_active", true);
    EXPECT_TRUE(PassTimeUntil([&] { return CountJobs() == 0; }));
}

}  // namespace tarvel::client
