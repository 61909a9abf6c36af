#include "client/media/maintenance/FilesMaintenanceManager.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/maintenance/FileMaintenanceJobTypes.h"
#include "client/media/store/FileStoreTopics.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/files/video/FFMPEGProgram.h"
#include "foundation/runtime/RuntimeTopics.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

constexpr double START_DELAY = 15;  // seconds, all of these
constexpr double QUEUE_CHECK_PERIOD = 600;
constexpr double BATCH_PAUSE = 2;
constexpr double PROGRESS_PERIOD = 1;  // of the counts that a window shows during a forced run
constexpr double WAIT_STEP = 1;
constexpr size_t RECORDED_AT_ONCE = 100;
constexpr double POPUP_LIFETIME = 5;
constexpr int64_t PUT_OFF_TIME = 86400;  // after a fault of ffmpeg, which the same film may cause again

std::vector<FinishedMaintenanceJob> MakeEmptyResults(const std::vector<Hash>& hashes, FileMaintenanceJobType job_type) {
    std::vector<FinishedMaintenanceJob> results;
    for (const Hash& hash : hashes) results.push_back({hash, job_type});
    return results;
}

JobKeyPtr MakePopup() {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job_key->SetVariable(popup_title, "regenerating file data");
    return job_key;
}

}  // namespace

FilesMaintenanceManager::FilesMaintenanceManager(TarvelDB& db, Publisher& publisher, Workers& workers,
                                                 const ClientOptions& options, ClientFilesManager& files,
                                                 FileStoreHost& host, const std::filesystem::path& db_dir)
    : db_(db),
      publisher_(publisher),
      workers_(workers),
      options_(options),
      host_(host),
      work_(db, files, options, db_dir) {
    NotifyNewOptions();
}

void FilesMaintenanceManager::Start() {
    publisher_.sub(topic::shutdown, weak_from_this(), &FilesMaintenanceManager::Shutdown);
    publisher_.sub(topic::notify_new_options, weak_from_this(), &FilesMaintenanceManager::NotifyNewOptions);
    workers_.CallToThreadLongRunning("file maintenance",
                                     [self = shared_from_this()] { self->MainLoopBackgroundWork(); });
}

void FilesMaintenanceManager::NotifyNewOptions() {
    auto rules = std::make_shared<WorkRules>();
    rules->idle.AddRule(BANDWIDTH_TYPE_REQUESTS, options_.GetInteger("file_maintenance_idle_throttle_time_delta"),
                        options_.GetInteger("file_maintenance_idle_throttle_files") * NORMALISED_BIG_JOB_WEIGHT);
    rules->active.AddRule(BANDWIDTH_TYPE_REQUESTS, options_.GetInteger("file_maintenance_active_throttle_time_delta"),
                          options_.GetInteger("file_maintenance_active_throttle_files") * NORMALISED_BIG_JOB_WEIGHT);
    rules_.Store(rules);
}

// ---- the queue

void FilesMaintenanceManager::ScheduleJob(const std::vector<Hash>& hashes, FileMaintenanceJobType job_type,
                                          int64_t time_can_start) {
    db_.Write(action::file_maintenance_add_jobs_hashes, hashes, job_type, time_can_start);
    TellLoop(work_waits_);
}

void FilesMaintenanceManager::ScheduleJobHashIds(const std::vector<HashId>& hash_ids, FileMaintenanceJobType job_type,
                                                 int64_t time_can_start) {
    db_.Write(action::file_maintenance_add_jobs, hash_ids, job_type, time_can_start);
    TellLoop(work_waits_);
}

void FilesMaintenanceManager::ClearJobs(const std::vector<Hash>& hashes, FileMaintenanceJobType job_type) {
    if (!hashes.empty()) db_.WriteSynchronous(action::file_maintenance_clear_jobs, MakeEmptyResults(hashes, job_type));
    TellLoop(batch_abandoned_);
}

void FilesMaintenanceManager::CancelJobs(FileMaintenanceJobType job_type) {
    db_.WriteSynchronous(action::file_maintenance_cancel_jobs, job_type);
    TellLoop(batch_abandoned_);
}

std::optional<FilesMaintenanceManager::Batch> FilesMaintenanceManager::GetBatch(
    const std::vector<FileMaintenanceJobType>& job_types) {
    const auto job = db_.Read(action::file_maintenance_get_job, job_types);
    if (!job) return std::nullopt;
    const auto& [hashes, job_type] = *job;
    Batch batch{db_.Read(action::media_results, hashes, false), job_type};

    std::set<Hash> without_record(hashes.begin(), hashes.end());
    for (const MediaResultPtr& media : batch.files) without_record.erase(media->GetHash());
    if (!without_record.empty()) {
        db_.WriteSynchronous(action::file_maintenance_clear_jobs,
                             MakeEmptyResults({without_record.begin(), without_record.end()}, job_type));
    }
    return batch;
}

// ---- jobs

std::optional<FinishedMaintenanceJob> FilesMaintenanceManager::RunJobOnFile(const MediaResult& media,
                                                                            FileMaintenanceJobType job_type,
                                                                            JobKey& job_key,
                                                                            FileMaintenanceWork::Counts& counts) {
    std::optional<FinishedMaintenanceJob> result({media.GetHash(), job_type});
    const auto report = [&](const std::exception& error, std::string_view prospect) {
        PrintException();
        ShowText(
            fmt::format("There was a problem performing maintenance task {} on file {}! The job will {}. A full "
                        "traceback of this error should be written to the log.\n\n{}",
                        regen_file_enum_to_str_lookup[job_type], media.GetHash().ToHex(), prospect, error.what()));
    };
    try {
        Lock lock(job_lock_);
        result->data = work_.Do(job_type, media, job_key, counts);
    } catch (const ShutdownException&) {
        throw;
    } catch (const DirectoryMissingException&) {
        throw;
    } catch (const FFMPEGFaultException& error) {
        ScheduleJob({media.GetHash()}, job_type, GetNow() + PUT_OFF_TIME);
        result.reset();
        if (!told_of_ffmpeg_.exchange(true)) {
            report(error, "be tried again tomorrow, like any other that fails because of ffmpeg");
        }
    } catch (const std::exception& error) {
        report(error, "not be reattempted");
    }
    work_tracker_.ReportRequestUsed(GetJobWeight(job_type));
    return result;
}

bool FilesMaintenanceManager::RunJob(const std::vector<MediaResultPtr>& media_results, FileMaintenanceJobType job_type,
                                     const JobKeyPtr& job_key, Progress& progress, bool wait_for_results) {
    // Its destructor records the finished jobs even if the run ends with an exception.
    struct Results {
        TarvelDB& db;
        std::vector<FinishedMaintenanceJob> jobs;
        ~Results() {
            try {
                if (!jobs.empty()) db.Write(action::file_maintenance_clear_jobs, std::move(jobs));
            } catch (...) {
                PrintException();
            }
        }
    } results{db_, {}};

    progress.total = std::max(progress.total, progress.done + static_cast<int64_t>(media_results.size()));
    for (const MediaResultPtr& media : media_results) {
        if (job_key->IsCancelled()) break;
        ++progress.done;
        job_key->SetVariable(popup_text_1, fmt::format("{}: {}", regen_file_enum_to_str_lookup[job_type],
                                                       ConvertValueRangeToPrettyString(progress.done, progress.total)));
        job_key->SetVariable(popup_gauge_1, PopupGauge{progress.done, progress.total});
        try {
            auto result = RunJobOnFile(*media, job_type, *job_key, progress.counts);
            if (result) results.jobs.push_back(std::move(*result));
        } catch (const DirectoryMissingException&) {
            if (!told_of_missing_drive_.exchange(true)) ShowException();
            return false;
        }
        if (results.jobs.size() > RECORDED_AT_ONCE || (wait_for_results && media == media_results.back())) {
            db_.WriteSynchronous(action::file_maintenance_clear_jobs, std::exchange(results.jobs, {}));
        }
    }
    return true;
}

void FilesMaintenanceManager::FinishPopup(const JobKeyPtr& job_key) {
    job_key->SetVariable(popup_text_1, "done!");
    job_key->DeleteVariable(popup_gauge_1);
    job_key->Finish();
    job_key->Delete(POPUP_LIFETIME);
    publisher_.pub(topic::notify_files_maintenance_done);
}

void FilesMaintenanceManager::RunJobImmediately(const std::vector<MediaResultPtr>& media_results,
                                                FileMaintenanceJobType job_type, bool pub_job_key) {
    const JobKeyPtr job_key = MakePopup();
    if (pub_job_key) publisher_.pub(topic::message, job_key);
    TellLoop(batch_abandoned_);
    told_of_missing_drive_ = told_of_ffmpeg_ = false;  // a user who starts maintenance by hand is told again
    Progress progress;
    try {
        RunJob(media_results, job_type, job_key, progress);
    } catch (...) {
        FinishPopup(job_key);
        throw;
    }
    FinishPopup(job_key);
}

void FilesMaintenanceManager::ForceMaintenance(const std::vector<FileMaintenanceJobType>& mandated_job_types) {
    const JobKeyPtr job_key = MakePopup();
    std::optional<HeldFlag::Holder> waiting(std::in_place, forced_run_waits_);
    TellLoop(batch_abandoned_);
    told_of_missing_drive_ = told_of_ffmpeg_ = false;
    std::optional<FileMaintenanceJobType> job_type;
    Progress progress;
    double published_at = GetUptime();
    try {
        Lock lock(maintenance_lock_);
        waiting.reset();
        while (!job_key->IsCancelled()) {
            const auto batch = GetBatch(mandated_job_types);
            if (!batch) break;
            if (!job_type) publisher_.pub(topic::message, job_key);
            if (std::exchange(job_type, batch->job_type) != batch->job_type) {
                progress = {.total = db_.Read(action::file_maintenance_get_job_counts)[batch->job_type], .counts = {}};
            }
            // Without this, jobs whose results cannot be stored would be handed out again and again.
            if (!RunJob(batch->files, batch->job_type, job_key, progress, true)) break;
            if (GetUptime() - published_at < PROGRESS_PERIOD) continue;
            published_at = GetUptime();
            publisher_.pub(topic::notify_files_maintenance_done);
        }
    } catch (...) {
        FinishPopup(job_key);
        throw;
    }
    FinishPopup(job_key);
    if (!job_type) ShowText("No file maintenance due!");
}

// ---- the background loop

bool FilesMaintenanceManager::MayWorkNow() const {
    const auto rules = rules_.Load();
    if (host_.CurrentlyIdle()) {
        return options_.GetBoolean("file_maintenance_during_idle") && host_.GoodTimeToStartBackgroundWork() &&
               rules->idle.CanStartRequest(work_tracker_);
    }
    return options_.GetBoolean("file_maintenance_during_active") && rules->active.CanStartRequest(work_tracker_);
}

void FilesMaintenanceManager::WaitFor(double seconds, const std::function<bool()>& condition) {
    const double end = GetNowPrecise() + seconds;
    for (;;) {
        CheckIfThreadShuttingDown();
        uint64_t seen_changes;
        {
            Lock lock(loop_lock_);
            seen_changes = loop_changes_;
        }
        if (shutdown_) throw ShutdownException("File maintenance is shutting down!");
        if (condition()) return;
        Lock lock(loop_lock_);
        const double left = end - GetNowPrecise();
        if (left <= 0) return;
        if (loop_changes_ == seen_changes) loop_changed_.WaitFor(loop_lock_, std::min(left, WAIT_STEP));
    }
}

void FilesMaintenanceManager::MainLoopBackgroundWork() {
    const auto never = [] { return false; };
    WaitFor(START_DELAY, never);
    for (;;) {
        bool goes_on = false;
        ReportErrors([&] {  // after an error of the database, the loop tries again later
            Lock lock(maintenance_lock_);
            batch_abandoned_ = false;
            if (const auto batch = GetBatch({})) goes_on = RunBackgroundBatch(*batch);
        });
        if (!goes_on) {
            WaitFor(QUEUE_CHECK_PERIOD, [this] { return work_waits_.exchange(false); });
        }
        WaitFor(BATCH_PAUSE, never);
    }
}

bool FilesMaintenanceManager::RunBackgroundBatch(const Batch& batch) {
    const auto job_key = std::make_shared<JobKey>();  // it has no popup
    bool goes_on = true;
    Progress progress;
    for (const MediaResultPtr& media : batch.files) {
        WaitFor(std::numeric_limits<double>::infinity(),
                [this] { return forced_run_waits_ || batch_abandoned_ || MayWorkNow(); });
        if (forced_run_waits_ || batch_abandoned_.exchange(false)) break;
        goes_on = RunJob({media}, batch.job_type, job_key, progress, true);
        if (!goes_on) break;
        if (progress.done % 100 == 0) publisher_.pub(topic::notify_files_maintenance_done);
    }
    publisher_.pub(topic::notify_files_maintenance_done);
    return goes_on;
}

void FilesMaintenanceManager::TellLoop(std::atomic<bool>& flag) {
    flag = true;
    Lock lock(loop_lock_);
    ++loop_changes_;
    loop_changed_.NotifyAll();
}

}  // namespace tarvel::client
