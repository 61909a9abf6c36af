#include "client/downloader/services/RepositoryProcessing.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/jobs/SplashTopics.h"
#include "client/core/services/ServiceRepository.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/UpdateFiles.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "client/media/db_actions/RepositoryUpdateRows.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/Clock.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

constexpr int64_t ROWS_BEFORE_ANALYSIS = 1000;

struct Budget {
    double work;  // seconds
    double rest;
};
constexpr Budget ACTIVE_BUDGET{0.45, 0.05};
constexpr Budget IDLE_BUDGET{9.5, 0.5};
constexpr Budget VERY_IDLE_BUDGET{29.5, 0.5};

std::string GetSpeedText(int64_t num_rows, double start_time) {
    const double seconds = std::max(GetNowPrecise() - start_time, 1e-6);
    return fmt::format("{} rows/s", ToHumanInt(static_cast<int64_t>(static_cast<double>(num_rows) / seconds)));
}

}  // namespace

RepositorySync::Processing::Processing(RepositorySync& sync, const ServiceRepository& service, MaintenanceMode mode,
                                       std::optional<int64_t> stop_time)
    : sync_(sync),
      client_(sync.client_),
      service_key_(service.GetServiceKey()),
      name_(service.GetName()),
      title_(fmt::format("{} sync: processing updates", name_)),
      mode_(mode),
      stop_time_(stop_time),
      state_(sync.GetState(service_key_)),
      job_key_(std::make_shared<JobKey>(
          JobKeyOptions{.cancellable = true, .maintenance_mode = mode, .stop_time = stop_time})) {}

bool RepositorySync::Processing::Run() {
    try {
        ProcessAll();
    } catch (const ShutdownException&) {
    } catch (...) {
        if (auto service = sync_.FindRepository(service_key_)) {
            ShowText(fmt::format("Failed to process updates for the {} repository! {} The error follows:", name_,
                                 GetPausedText(name_)));
            ShowException();
            service->Pause();
        }
    }
    Finish();
    return did_work_;
}

void RepositorySync::Processing::ProcessAll() {
    const RepositoryWork work = client_.db.Read(action::repository_update_hashes_to_process, service_key_);
    num_updates_ = std::ssize(work.definition_hashes) + std::ssize(work.content_hashes);
    if (num_updates_ == 0) return;

    Print(title_);
    job_key_->SetVariable(popup_title, title_);
    client_.publisher.pub(topic::message, job_key_);
    client_.publisher.pub(topic::splash_set_title_text_quietly, title_);
    if (ProcessStage({APPLICATION_TARVEL_UPDATE_DEFINITIONS, "definitions", work.definition_hashes,
                      work.first_definitions_work})) {
        ProcessStage({APPLICATION_TARVEL_UPDATE_CONTENT, "content rows", work.content_hashes, work.first_content_work});
    }
}

bool RepositorySync::Processing::ProcessStage(Stage stage) {
    ScopeExit log_speed([&, start_time = GetNowPrecise()] {
        if (stage.num_rows == 0) return;
        Print(fmt::format("{} processed {} {} at {}", name_, ToHumanInt(stage.num_rows), stage.row_name,
                          GetSpeedText(stage.num_rows, start_time)));
    });
    for (const Hash& hash : stage.hashes) {
        const std::string progress = ConvertValueRangeToPrettyString(num_updates_done_ + 1, num_updates_);
        client_.publisher.pub(topic::splash_set_title_text_quietly, fmt::format("{} {}", title_, progress));
        job_key_->SetVariable(popup_text_1, fmt::format("processing {}", progress));
        job_key_->SetVariable(popup_gauge_1, {num_updates_done_, num_updates_});
        if (!ProcessUpdate(stage, hash)) return false;
        ++num_updates_done_;
    }
    if (!stage.hashes.empty()) Analyze(stage);
    return !MustStop();
}

bool RepositorySync::Processing::ProcessUpdate(Stage& stage, const Hash& hash) {
    const auto [rows, total_rows] = LoadUpdate(hash, stage.mime);
    changed_siblings_ |= !rows->new_siblings.IsFinished() || !rows->deleted_siblings.IsFinished();
    changed_parents_ |= !rows->new_parents.IsFinished() || !rows->deleted_parents.IsFinished();
    const auto& write = stage.mime == APPLICATION_TARVEL_UPDATE_DEFINITIONS ? action::process_repository_definitions
                                                                            : action::process_repository_content;
    int64_t rows_done = 0;
    do {  // also for an update without rows, which only the write marks as processed
        const bool idle = sync_.pace_.is_idle();
        const Budget budget = !idle ? ACTIVE_BUDGET : sync_.pace_.is_very_idle() ? VERY_IDLE_BUDGET : IDLE_BUDGET;
        // A long slice has to end when the user comes back, even though a forced pass then goes on.
        const JobKeyPtr slice_key = idle && mode_ == MAINTENANCE_FORCED
                                        ? std::make_shared<JobKey>(JobKeyOptions{.maintenance_mode = MAINTENANCE_IDLE})
                                        : job_key_;
        const double start_time = GetNowPrecise();
        const int64_t num_rows = client_.db.WriteSynchronous(write, service_key_, hash, rows, slice_key, budget.work);
        const bool time_is_used = TimeHasPassedPrecise(start_time + budget.work);
        did_work_ = true;
        rows_done += num_rows;
        stage.num_rows += num_rows;

        const std::string speed =
            fmt::format("{} {}: processing at {}", stage.row_name,
                        ConvertValueRangeToPrettyString(rows_done, total_rows), GetSpeedText(num_rows, start_time));
        client_.publisher.pub(topic::splash_set_status_text_quietly, speed);
        job_key_->SetVariable(popup_text_2, speed);

        if (stage.num_rows > ROWS_BEFORE_ANALYSIS) Analyze(stage);
        if (MustStop()) return false;
        if (time_is_used) {
            SleepUnlessShuttingDown(budget.rest);
            client_.host.WaitUntilViewFree();
        }
    } while (!rows->IsFinished());
    return true;
}

RepositorySync::Processing::Update RepositorySync::Processing::LoadUpdate(const Hash& hash, Mime mime) {
    auto schedule = [this](FileMaintenanceJobType job_type, const char* problem, const char* check, const char* verb) {
        client_.db.WriteSynchronous(action::schedule_repository_update_file_maintenance, service_key_, job_type);
        return DataMissing(fmt::format(
            "An unusual error has occurred during repository processing: an update file {}. Your repository should be "
            "paused, and all update files have been scheduled for {}. Please permit file maintenance to {} them, or "
            "tell it to do so manually, before unpausing your repository.",
            problem, check, verb));
    };
    SerialisablePtr object;
    try {
        object = CreateFromNetworkBytes(ReadFileBytes(client_.files.GetFilePath(hash, mime)));
    } catch (const FileMissingException&) {
        throw schedule(REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_PRESENCE, "was missing", "a presence check", "check");
    } catch (const DirectoryMissingException&) {
        throw;  // an unplugged drive says nothing about the files on it
    } catch (const ShutdownException&) {
        throw;
    } catch (const std::exception&) {
        throw schedule(REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA, "was invalid", "an integrity check", "check");
    }
    if (GetUpdateMime(*object) != mime) {
        throw schedule(REGENERATE_FILE_DATA_JOB_FILE_METADATA, "has incorrect metadata", "a metadata rescan", "fix");
    }
    auto take = [](const auto& update) {
        return Update{std::make_shared<RepositoryUpdateRows>(update), static_cast<int64_t>(update.GetNumRows())};
    };
    return mime == APPLICATION_TARVEL_UPDATE_DEFINITIONS ? take(static_cast<repository::DefinitionsUpdate&>(*object))
                                                         : take(static_cast<repository::ContentUpdate&>(*object));
}

void RepositorySync::Processing::Analyze(Stage& stage) {
    if (std::exchange(stage.needs_analysis, false)) {
        client_.db.WriteSynchronous(action::analyze, mode_, stop_time_, false);
    }
}

bool RepositorySync::Processing::MustStop() {
    auto service = sync_.FindRepository(service_key_);
    return !service || !service->CanSyncProcess() || state_.waiting_resets > 0 ||
           sync_.pace_.should_stop(mode_, stop_time_) || job_key_->IsCancelled();
}

void RepositorySync::Processing::Finish() {
    if (did_work_) {
        state_.ClearCache();
        if (changed_siblings_) client_.publisher.pub(topic::notify_new_siblings_data);
        if (changed_parents_) client_.publisher.pub(topic::notify_new_parents);
        client_.publisher.pub(topic::notify_new_force_refresh_tags_data);
        client_.publisher.pub(topic::notify_new_pending);  // others may have uploaded what was pending here
        if (auto service = sync_.FindRepository(service_key_)) service->SetDirty();
    }
    job_key_->DeleteVariable(popup_text_1);
    job_key_->DeleteVariable(popup_text_2);
    job_key_->DeleteVariable(popup_gauge_1);
    job_key_->Finish();
    job_key_->Delete(3);
}

}  // namespace tarvel::client
