#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/core/Ids.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "client/media/maintenance/FileMaintenanceWork.h"
#include "client/media/store/FileStoreHost.h"
#include "foundation/base/Globals.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/Snapshot.h"
#include "foundation/network/bandwidth/BandwidthRules.h"
#include "foundation/network/bandwidth/BandwidthTracker.h"

namespace tarvel::client {

// Looks after single files: reads them again, makes thumbnails, checks that they are there and sound. The database
// keeps the queue of such jobs. A loop in the background does them one by one, as slowly as the user's options say; a
// user can also have them done at once.
//
// The controller owns one in a shared_ptr and calls Start once there is a window. No operation that the GUI thread
// needs waits for a job. The database's thread never calls it.
class FilesMaintenanceManager : public std::enable_shared_from_this<FilesMaintenanceManager> {
public:
    // All arguments must outlive this object.
    FilesMaintenanceManager(TarvelDB& db, Publisher& publisher, Workers& workers, const ClientOptions& options,
                            ClientFilesManager& files, FileStoreHost& host, const std::filesystem::path& db_dir);

    void Start();
    void Shutdown() { TellLoop(shutdown_); }
    void NotifyNewOptions();

    // ---- the queue. Any thread; the database does it soon
    void ScheduleJob(const std::vector<Hash>& hashes, FileMaintenanceJobType job_type, int64_t time_can_start = 0);
    void ScheduleJobHashIds(const std::vector<HashId>& hash_ids, FileMaintenanceJobType job_type,
                            int64_t time_can_start = 0);
    // These wait for the database.
    void ClearJobs(const std::vector<Hash>& hashes, FileMaintenanceJobType job_type);
    void CancelJobs(FileMaintenanceJobType job_type);

    // ---- at once, on the caller's thread, which is a worker's. The user sees how it goes, and may cancel

    void RunJobImmediately(const std::vector<MediaResultPtr>& media_results, FileMaintenanceJobType job_type,
                           bool pub_job_key = true);
    // Runs all due jobs of these types. An empty list selects all types.
    void ForceMaintenance(const std::vector<FileMaintenanceJobType>& mandated_job_types = {});

    // This is the background loop that Start runs. It returns when the client exits.
    void MainLoopBackgroundWork();

private:
    struct Batch {
        std::vector<MediaResultPtr> files;
        FileMaintenanceJobType job_type;
    };
    struct WorkRules {
        BandwidthRules idle;
        BandwidthRules active;
    };

    // Of a job type over all its batches, for the popup.
    struct Progress {
        int64_t done = 0;
        int64_t total = 0;
        FileMaintenanceWork::Counts counts;
    };

    std::optional<Batch> GetBatch(const std::vector<FileMaintenanceJobType>& job_types);
    // Returns false when a drive is missing. The jobs of its files, and all later ones, stay queued.
    bool RunJob(const std::vector<MediaResultPtr>& media_results, FileMaintenanceJobType job_type,
                const JobKeyPtr& job_key, Progress& progress, bool wait_for_results = false);
    std::optional<FinishedMaintenanceJob> RunJobOnFile(const MediaResult& media, FileMaintenanceJobType job_type,
                                                       JobKey& job_key, FileMaintenanceWork::Counts& counts);
    void FinishPopup(const JobKeyPtr& job_key);

    bool RunBackgroundBatch(const Batch& batch);
    bool MayWorkNow() const;

    // Lets the background loop wait until the condition holds or the time is up. Throws ShutdownException when the
    // client exits.
    void WaitFor(double seconds, const std::function<bool()>& condition);
    void TellLoop(std::atomic<bool>& flag);

    TarvelDB& db_;
    Publisher& publisher_;
    Workers& workers_;
    const ClientOptions& options_;
    FileStoreHost& host_;

    Mutex maintenance_lock_;                            // held while a thread works through the queue
    Mutex job_lock_ ACQUIRED_AFTER(maintenance_lock_);  // held during the job of one file
    FileMaintenanceWork work_ GUARDED_BY(job_lock_);

    Snapshot<WorkRules> rules_;
    BandwidthTracker work_tracker_;  // counts the weight of finished jobs as requests
    std::atomic<bool> told_of_missing_drive_{false};
    std::atomic<bool> told_of_ffmpeg_{false};

    Mutex loop_lock_;
    Condition loop_changed_;  // notified when any of the fields below changes
    uint64_t loop_changes_ GUARDED_BY(loop_lock_) = 0;
    std::atomic<bool> shutdown_{false};
    std::atomic<bool> work_waits_{false};       // set when jobs were queued
    std::atomic<bool> batch_abandoned_{false};  // set when the jobs of the current batch may be out of date
    HeldFlag forced_run_waits_;                 // held while ForceMaintenance waits for maintenance_lock_
};

}  // namespace tarvel::client
