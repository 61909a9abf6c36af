// Clients that do everything at once to a small library on several drives, while drives come and go and writes fail,
// until they are ended or killed. Nothing here damages a file, so none may ever be lost.
//
// For a longer search: --gtest_repeat=1000 --gtest_shuffle, which gives each run another seed.

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <iostream>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/media/RegisterMediaObjects.h"
#include "client/media/maintenance/FileMaintenanceJobTypes.h"
#include "client/media/maintenance/FilesMaintenanceManager.h"
#include "foundation/base/Globals.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/files/reading/FileHashes.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "tests/support/Dice.h"
#include "tests/support/client/FileStore.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;
using test::Dice;

constexpr int NUM_CLIENTS = 8;  // one after the other
constexpr int NUM_DRIVES = 3;
constexpr int NUM_FOLDERS = 4;  // hold all files, so that each move matters
constexpr int NUM_FILES = 100;
constexpr int NUM_DELETABLE = 8;  // the first ones; the others are never deleted

// Two hours ahead, so that no file is too new to be an orphan.
class FastClock : public Clock {
public:
    double Now() const override { return start_ + 7200 + (Clock::Now() - start_) * SPEED; }
    double Precise() const override { return Clock::Precise() * SPEED; }
    double Uptime() const override { return Clock::Uptime() * SPEED; }
    void Sleep(double seconds) override { Clock::Sleep(seconds / SPEED); }

private:
    static constexpr double SPEED = 400;
    const double start_ = Clock::Now();
    ScopedClock scoped_{*this};
};

struct Library : RunningClient, FileStoreHost {
    explicit Library(const fs::path& folder)
        : db(publisher, workers, folder, this, {.retry_wait = 0.01, .max_retries = 1000, .redoes_lost_changes = true}) {
        legacy_options.Update([](const auto& old) {
            auto changed = std::make_shared<LegacyOptions>(*old);
            changed->delete_to_recycle_bin = false;
            return changed;
        });
        db.Start();
        files->Initialise();
    }
    ~Library() override {
        db.Shutdown();
        workers.Shutdown();
        workers.Join();
    }

    bool IsFileMissing(const Hash& hash, Mime mime) override { return files->LocklessIsFileMissing(hash, mime); }
    void SyncNewFiles() override {}  // nobody pulls the plug here
    void DeletePhysicalFiles(std::vector<Hash> hashes, std::vector<Hash> thumbnails) override {
        files->DeletePhysicalFiles(std::move(hashes), std::move(thumbnails));
    }

    Publisher publisher;
    WorkerPools workers;
    ClientOptions options;
    LegacyOptionsSnapshot legacy_options{std::make_shared<LegacyOptions>()};
    DB db;
    const std::shared_ptr<ClientFilesManager> files =
        std::make_shared<ClientFilesManager>(db, publisher, workers, options, legacy_options, *this);
};

class RandomFileStore : public testing::Test {
protected:
    RandomFileStore() {
        TG::db_synchronous_override = 0;
        RegisterBaseObjects();
        RegisterNetworkObjects();
        RegisterCoreObjects();
        RegisterMediaObjects();

        const std::string jpeg = MakeJpeg(1, 40, 40).str();
        for (int ending = 0; hashes_.size() < NUM_FILES; ++ending) {
            const Bytes content(jpeg + std::to_string(ending));
            const Hash hash = GetSHA256(content);
            if (static_cast<uint8_t>(hash.data()[0]) >= NUM_FOLDERS) continue;
            WriteFile(GetOriginal(static_cast<int>(hashes_.size())), content, OnDisk::LATER);
            hashes_.push_back(hash);
        }
        for (int drive = 0; drive < NUM_DRIVES; ++drive) {
            fs::create_directories(folder_ / ("disk" + std::to_string(drive)));
            Plug(drive, true);
        }
        fs::create_directory(folder_ / "orphans");
        Library library(folder_.path());
        for (int number = 0; number < NUM_FOLDERS; ++number) {
            const std::string prefix = "f0" + std::to_string(number);
            fs::rename(folder_ / "client_files" / prefix, GetLocation(0) / prefix);
            library.db.WriteSynchronous(action::relocate_client_files, prefix, GetLocation(0));
        }
    }
    ~RandomFileStore() override {
        if (HasFailure())
            std::cout << "The last client's log:\n"
                      << std::string(std::istreambuf_iterator<char>(std::ifstream(folder_ / "log").rdbuf()), {})
                      << '\n';
        munmap(committed_, NUM_FILES);
    }

    fs::path GetOriginal(int number) const { return folder_ / ("original" + std::to_string(number)); }
    fs::path GetLocation(int drive) const { return folder_ / ("drive" + std::to_string(drive)); }

    void Plug(int drive, bool in) {
        fs::remove(folder_ / "link");
        fs::create_directory_symlink(in ? "disk" + std::to_string(drive) : "nowhere", folder_ / "link");
        fs::rename(folder_ / "link", GetLocation(drive));
    }

    // ---- in the process of a client

    void Import(Library& library, int number) {
        auto options = std::make_shared<FileImportOptions>();
        options->exclude_deleted = false;
        FileImportJob({library.db, *library.files, library.options, library.legacy_options}, GetOriginal(number),
                      options)
            .DoWork();
        if (number < NUM_DELETABLE || number % 2 == 0) return;
        library.db.CommitChanges();
        if (!library.db.HasLostChanges()) committed_[number] = true;
    }

    void Delete(Library& library, Dice& dice) {
        const ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE,
                                   Hashes{hashes_[dice.Below(NUM_DELETABLE)]});
        const ServiceKey service = dice.Below(3) ? COMBINED_LOCAL_FILE_SERVICE_KEY : LOCAL_FILE_SERVICE_KEY;
        library.db.WriteSynchronous(
            action::content_updates,
            std::make_shared<const ServiceKeysToContentUpdates>(ServiceKeysToContentUpdates{{service, {update}}}),
            true);
        ThreadRecord nobody{false};
        ShutdownThread(nobody);  // who sleeps before deleting bytes looks at the clock again
    }

    void Rebalance(Library& library, Dice& dice) {
        IdealLocations ideal{{{folder_ / "client_files", 256 - NUM_FOLDERS}}, {}};
        for (int i = 0; i < NUM_FOLDERS; ++i) ideal.weights[GetLocation(dice.Below(NUM_DRIVES))] += 1;
        library.db.WriteSynchronous(action::write_ideal_client_files_locations, ideal);
        const auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
        std::jthread user([&] {
            dice.Pause(30);
            if (dice.Below(4) == 0) job_key->Cancel();
        });
        library.files->Rebalance(job_key);
    }

    void Maintain(Library& library, FilesMaintenanceManager& maintenance, Dice& dice) {
        std::vector<Hash> some;
        for (int i = 0; i < 10; ++i) some.push_back(hashes_[dice.Below(i < 2 ? NUM_DELETABLE : NUM_FILES)]);
        some = library.db.Read(action::filter_hashes, some, COMBINED_LOCAL_FILE_SERVICE_KEY);
        const auto& types = ALL_REGEN_JOBS_IN_PREFERRED_ORDER;  // the checks come first
        maintenance.ScheduleJob(some, types[dice.Below(dice.Below(2) ? 2 : static_cast<int>(types.size()))]);
        if (!some.empty() && dice.Below(2)) library.files->ChangeFileExt(some.front(), IMAGE_JPEG, IMAGE_PNG);
        maintenance.ForceMaintenance();
    }

    void CauseTrouble(Dice& dice) {
        dice.Pause(60);
        if (dice.Below(4)) {
            const int drive = dice.Below(NUM_DRIVES);
            Plug(drive, false);
            dice.Pause(10);
            Plug(drive, true);
            return;
        }
        // As on a full disk, for the database too.
        rlimit usual;
        getrlimit(RLIMIT_FSIZE, &usual);
        const rlimit small{100, usual.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
        dice.Pause(3);
        setrlimit(RLIMIT_FSIZE, &usual);
    }

    void RunClient(unsigned seed, int turn) {
        Dice fate(seed);
        if (fate.Below(4) == 0) Plug(fate.Below(NUM_DRIVES), false);
        Library library(folder_.path());
        if (!library.files->GetMissing().empty()) return;
        FilesMaintenanceManager maintenance(library.db, library.publisher, library.workers, library.options,
                                            *library.files, library, folder_.path());
        const int known_files = NUM_FILES * (turn + 1) / NUM_CLIENTS;  // each client brings new ones
        const std::function<void(Dice&)> activities[] = {
            [&](Dice& dice) { Import(library, dice.Below(known_files)); },
            [&](Dice& dice) { Import(library, dice.Below(NUM_DELETABLE)); },
            [&](Dice& dice) { Delete(library, dice); },
            [&](Dice& dice) { Rebalance(library, dice); },
            [&](Dice& dice) { Maintain(library, maintenance, dice); },
            [&](Dice& dice) {
                library.files->ClearOrphans(dice.Below(2) ? std::optional(folder_ / "orphans") : std::nullopt);
            },
            [&](Dice& dice) { CauseTrouble(dice); }};
        std::vector<std::jthread> threads;
        for (const auto& activity : activities) {
            threads.emplace_back([&activity, dice = Dice(++seed)]() mutable {
                while (!TG::model_shutdown) {
                    try {
                        activity(dice);
                    } catch (const std::exception&) {
                        ShowException();  // anything may fail
                    }
                    dice.Pause(8);
                }
            });
        }
        fate.Pause(500);
        if (fate.Below(3)) raise(SIGKILL);
        RaiseModelShutdown();
    }

    // ---- in that of the test

    void RunClientProcess(unsigned seed, int turn) {
        fflush(nullptr);
        const pid_t child = fork();
        if (child == 0) {
            alarm(120);  // it hangs
            signal(SIGXFSZ, SIG_IGN);
            const int log = open((folder_ / "log").c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND, 0600);
            dup2(log, STDOUT_FILENO);
            dup2(log, STDERR_FILENO);
            setvbuf(stdout, nullptr, _IONBF, 0);
            try {
                RunClient(seed, turn);
            } catch (...) {
                ShowException();
                _exit(1);
            }
            _exit(0);
        }
        int status = 0;
        ASSERT_EQ(child, waitpid(child, &status, 0));
        ASSERT_TRUE(status == 0 || (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL)) << status;
    }

    void Check() {
        for (int drive = 0; drive < NUM_DRIVES; ++drive) Plug(drive, true);
        Library library(folder_.path());
        ASSERT_TRUE(library.files->GetMissing().empty());
        const auto listed = library.db.Read(action::filter_hashes, hashes_, COMBINED_LOCAL_FILE_SERVICE_KEY);
        for (int number = 0; number < NUM_FILES; ++number) {
            const Hash& hash = hashes_[number];
            SCOPED_TRACE("file " + std::to_string(number) + ", " + hash.ToHex());
            if (Contains(listed, hash)) {
                ASSERT_EQ(hash, GetHashFromPath(library.files->LocklessGetFilePath(hash)));
            } else if (number >= NUM_DELETABLE) {
                ASSERT_FALSE(committed_[number]);
                ASSERT_EQ(STATUS_UNKNOWN, library.db.Read(action::hash_status, "sha256", hash, "").status);
            }
        }
        ASSERT_FALSE(fs::exists(folder_ / "missing_and_invalid_files"));
    }

    FastClock clock_;
    test::TemporaryFolder folder_;
    std::vector<Hash> hashes_;
    // For each file, whether a client knew its record to be on the disk. Shared with the clients.
    bool* const committed_ =
        static_cast<bool*>(mmap(nullptr, NUM_FILES, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
};

TEST_F(RandomFileStore, NoFileIsEverLost) {
    const unsigned seed = test::GetRunSeed();
    for (int turn = 0; turn < NUM_CLIENTS; ++turn) {
        SCOPED_TRACE("seed " + std::to_string(seed) + ", client " + std::to_string(turn));
        ASSERT_NO_FATAL_FAILURE(RunClientProcess(seed * 1000 + static_cast<unsigned>(turn) * 100, turn));
        ASSERT_NO_FATAL_FAILURE(Check());
    }
}

}  // namespace
}  // namespace tarvel::client
