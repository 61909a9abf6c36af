#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <sys/inotify.h>
#include <sys/mount.h>
#include <unistd.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/importers/HDDImport.h"
#include "client/downloader/importers/ImportDaemons.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/downloader/importers/RegisterImporterObjects.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/files/reading/FileHashes.h"
#include "foundation/files/reading/Sha256.h"
#include "tests/support/downloader/ImporterTest.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;

constexpr int NUM_FILES = 13;  // an import folder acts after every ten

// Has the kernel kill this process in the system call that causes one of these events.
void KillAt(const fs::path& path, uint32_t events) {
    const int watcher = inotify_init();
    inotify_add_watch(watcher, path.c_str(), events);
    fcntl(watcher, F_SETOWN, getpid());
    fcntl(watcher, F_SETSIG, SIGKILL);
    fcntl(watcher, F_SETFL, O_ASYNC);
}

// ImporterTest will not do here: its threads would not come along into the process that is killed.
class InterruptedImports : public FileStore {
protected:
    InterruptedImports() {
        RegisterImporterObjects();
        for (int i = 1; i <= NUM_FILES; ++i) {
            std::ofstream(GetSource(i)) << test::MakeTestPicture(i);
            std::ofstream(GetSource(i).string() + ".txt") << "cat";
        }
    }

    fs::path GetSource(int number) const { return source_ / fmt::format("{}.png", number); }

    // As at the end of the client: workers may still use the database.
    void End() {
        if (db_) db_->Shutdown();
        workers_.Shutdown();
        workers_.Join();
        Close();
        std::destroy_at(&workers_);
        std::construct_at(&workers_);
    }

    // As a start of the client.
    void Reopen() {
        End();
        Open();
        OpenStore();
    }

    void WithImporters(const std::function<void(JobSchedulers&)>& work) {
        ServicesManager services(publisher_);
        services.Refresh(*db_);
        const auto engine = std::make_shared<NetworkEngine>(
            NetworkEngine::Client{publisher_, workers_, options_, services},
            std::make_shared<NetworkBandwidthManager>(), std::make_shared<NetworkSessionManager>(),
            std::make_shared<NetworkDomainManager>(), std::make_shared<NetworkLoginManager>());
        JobSchedulers schedulers(workers_);
        const NoTagRules rules;
        ImporterHost host;
        const ScopedImportContext context(
            {*db_, *files_, options_, legacy_options_, services, rules, publisher_, schedulers, *engine, host});
        work(schedulers);
    }

    void RunKilledAt(const fs::path& path, uint32_t events, const std::function<void(JobSchedulers&)>& work) {
        RunUntilKilled([&] {
            Reopen();
            KillAt(path, events);
            WithImporters(work);
        });
        Reopen();
    }

    void StoreFolder(ImportFolderAction action) {
        ImportFolder folder("watched", source_.path());
        ImportFolder::Settings settings = folder.ToTuple();
        for (ImportStatus status : ImportFolder::ACTIONABLE_STATUSES) {
            settings.actions[status] = action;
            settings.action_locations[status] = destination_.path();
        }
        settings.tag_service_keys_to_filename_tagging_options[DEFAULT_LOCAL_TAG_SERVICE_KEY]
            .load_from_neighbouring_txt_files = true;
        folder.SetTuple(settings);
        db_->WriteSynchronous(action::write_serialisable, StoredObject::From(folder));
    }

    // Every source that is gone must be in the library, whole and with its tag.
    int CheckAndCountGoneSources() {
        int count = 0;
        for (int i = 1; i <= NUM_FILES; ++i) {
            SCOPED_TRACE(i);
            if (fs::exists(GetSource(i)) && fs::exists(GetSource(i).string() + ".txt")) continue;
            ++count;
            const Hash hash = GetSHA256(Bytes(test::MakeTestPicture(i)));
            EXPECT_EQ(1u, db_->Read(action::filter_hashes, {hash}, LOCAL_FILE_SERVICE_KEY).size());
            EXPECT_EQ(hash, GetHashFromPath(files_->GetFilePath(hash)));
            EXPECT_TRUE(GetMedia(hash)->GetTagsManager()->HasTag("cat"));
        }
        return count;
    }

    test::TemporaryFolder source_;
    test::TemporaryFolder destination_;
};

class KilledImportFolder : public InterruptedImports, public testing::WithParamInterface<ImportFolderAction> {};

TEST_P(KilledImportFolder, LosesNothingAndFinishesAtTheNextStart) {
    StoreFolder(GetParam());
    const auto check_folders = [](JobSchedulers&) { DAEMONCheckImportFolders(); };

    RunKilledAt(GetSource(5), IN_ACCESS, check_folders);  // four are imported
    EXPECT_EQ(0, CheckAndCountGoneSources());
    RunKilledAt(source_.path(), IN_DELETE | IN_MOVED_FROM, check_folders);
    EXPECT_EQ(1, CheckAndCountGoneSources());

    WithImporters(check_folders);
    EXPECT_EQ(NUM_FILES, CheckAndCountGoneSources());
}

INSTANTIATE_TEST_SUITE_P(Actions, KilledImportFolder, testing::Values(IMPORT_FOLDER_DELETE, IMPORT_FOLDER_MOVE));

TEST_F(InterruptedImports, AKilledPageHasRecordedWhatItDeletes) {
    RunKilledAt(source_.path(), IN_DELETE, [&](JobSchedulers& schedulers) {
        const auto import = std::make_shared<HDDImport>(
            std::vector{GetSource(1), GetSource(2)}, std::make_shared<FileImportOptions>(),
            std::map<fs::path, ServiceKeysToTags>{
                {GetSource(1), ServiceKeysToTags({{DEFAULT_LOCAL_TAG_SERVICE_KEY, {"cat"}}})}},
            true);
        import->Start(GenerateKey());
        clock_.Advance(2);  // the job is due, and no regular commit is
        schedulers.Start();
        std::this_thread::sleep_for(std::chrono::minutes(1));
        _exit(1);
    });
    EXPECT_EQ(1, CheckAndCountGoneSources());
}

TEST_F(InterruptedImports, AFullDatabaseDiskLosesNothing) {
    Close();
    const char* disk = folder_.path().c_str();
    if (mount("tmpfs", disk, "tmpfs", 0, "size=1g") != 0) {
        Reopen();
        GTEST_SKIP() << "may not mount a small disk";
    }
    ScopeExit unmount([&] { umount2(disk, MNT_DETACH); });
    test::ShownErrors shown;
    const auto check_folders = [](JobSchedulers&) { DAEMONCheckImportFolders(); };

    // The disk fills up at another step each time.
    for (uintmax_t free_kilobytes : {20, 150, 400, 1000}) {
        Reopen();
        StoreFolder(IMPORT_FOLDER_DELETE);
        db_->CommitChanges();
        const fs::space_info space = fs::space(disk);
        const std::string size = fmt::format("size={}", space.capacity - space.free + free_kilobytes * 1024);
        ASSERT_EQ(0, mount("tmpfs", disk, "tmpfs", MS_REMOUNT, size.c_str()));
        WithImporters(check_folders);
        End();
        ASSERT_EQ(0, mount("tmpfs", disk, "tmpfs", MS_REMOUNT, "size=1g"));
        Reopen();
        CheckAndCountGoneSources();
    }
    EXPECT_THAT(shown.Get(), testing::Contains(testing::HasSubstr("disk is full")));

    StoreFolder(IMPORT_FOLDER_DELETE);
    WithImporters(check_folders);
    EXPECT_EQ(NUM_FILES, CheckAndCountGoneSources());
}

}  // namespace
}  // namespace tarvel::client
