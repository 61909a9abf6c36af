#include "foundation/runtime/TarvelController.h"

#include <cmath>
#include <ctime>
#include <fcntl.h>
#include <malloc.h>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/RuntimeTopics.h"
#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel {

namespace {

constexpr double PATIENCE_AT_SHUTDOWN = 3;  // seconds, before it looks what holds up a thread

std::string FormatLocalTime(int64_t timestamp, const char* format) {
    std::time_t time = timestamp;
    std::tm parts{};
    localtime_r(&time, &parts);
    char text[64];
    return {text, std::strftime(text, sizeof text, format, &parts)};
}

}  // namespace

TarvelController::TarvelController(std::filesystem::path db_dir, std::string name)
    : db_dir_(std::move(db_dir)),
      name_(std::move(name)),
      boot_time_(GetNow()),
      schedulers_(workers_, [this] { return JustWokeFromSleep(); }),
      last_sleep_check_(GetUptime()) {
    TG::controller = this;
    schedulers_.slots().SetMaximum("misc", 10);
}

TarvelController::~TarvelController() {
    JoinThreads();
    SetProfileHook({});
    TG::controller = nullptr;
    // No thread is left to see them; a test may make the next one.
    TG::program_is_shutting_down = TG::view_shutdown = TG::model_shutdown = false;
}

// ---- its life

void TarvelController::Start() {
    SetProfileHook([this](std::string_view summary, std::string_view details) { PrintProfile(summary, details); });
    workers_.CallToThreadLongRunning("DAEMONPubSub", [this] { DAEMONPubSub(); });
}

void TarvelController::DAEMONPubSub() {
    while (!TG::model_shutdown) {
        publisher_.WaitOnPub();
        if (!publisher_.WorkToDo()) continue;
        try {
            ProcessPubSub();
        } catch (const ShutdownException&) {
            return;  // whoever takes the messages has ended
        } catch (...) {
            ShowException();
        }
    }
}

void TarvelController::InitModel() {
    std::optional<TemporaryDirectory> temp_dir;
    try {
        temp_dir = GetTempDir();
    } catch (...) {
        Print("Failed to initialise temp folder.");
    }
    schedulers_.Start();
    auto db = InitDB();
    {
        Lock lock(model_lock_);
        if (model_ended_) throw ShutdownException("Application has shut down!");
        temp_dir_ = std::move(temp_dir);
        db_ = db.get();
        owned_db_ = std::move(db);
    }
    db_.load()->Start();
}

void TarvelController::InitView() {
    auto maintain_db = StartDaemonJob(60, 300, "maintain_db", [this] { MaintainDB(MAINTENANCE_IDLE); });
    maintain_db->ShouldDelayOnWakeup(true);
    maintain_db->WakeOnPubSub(publisher_, topic::wake_idle_workers);

    StartDaemonJob(10, 120, "sleep_check", [this] { SleepCheck(); });
    StartDaemonJob(10, 60, "maintain_memory_fast", [this] { MaintainMemoryFast(); });
    StartDaemonJob(10, 300, "maintain_memory_slow", [this] { MaintainMemorySlow(); });
    StartDaemonJob(10, 43200, "services_upnp", [this] { RefreshUPnP(); });
}

void TarvelController::ShutdownView() {
    RaiseViewShutdown();
    try {
        publisher_.pubimmediate(topic::shutdown);
    } catch (...) {
        ShowException();
    }
    ShutdownDaemons();
    workers_.Shutdown();
}

void TarvelController::ShutdownModel() {
    {
        Lock lock(model_lock_);
        model_ended_ = true;
    }
    if (auto* db = db_.load()) db->Stop();
    schedulers_.Shutdown();
    {
        Lock lock(model_lock_);
        temp_dir_.reset();
    }
    RaiseModelShutdown();
    publisher_.Close();
}

bool TarvelController::JoinThreads(double seconds) {
    TarvelController::ShutdownView();
    TarvelController::ShutdownModel();
    const double end = GetNowPrecise() + seconds;
    while (!workers_.Join(std::min(PATIENCE_AT_SHUTDOWN, end - GetNowPrecise()))) {
        if (std::isfinite(seconds) && (TimeHasPassedPrecise(end) || MayHoldUpThreads())) return false;
    }
    Lock lock(daemons_lock_);
    if (std::isfinite(seconds)) return held_up_daemons_.empty();
    held_up_daemons_.clear();  // waits for them
    return true;
}

void TarvelController::ShutdownFromServer() {
    throw TarvelException("This tarvel application cannot be shut down from the server!");
}

TarvelDB& TarvelController::db() const {
    if (auto* db = db_.load()) return *db;
    throw ShutdownException("Application has shut down!");
}

// ---- when to work

bool TarvelController::GoodTimeToStartBackgroundWork() {
    return CurrentlyIdle() && !JustWokeFromSleep() && !SystemBusy();
}

bool TarvelController::GoodTimeToStartForegroundWork() {
    return !JustWokeFromSleep();
}

bool TarvelController::ShouldStopThisWork(MaintenanceMode mode, std::optional<int64_t> stop_time) {
    // A program that ends counts as idle, but somebody waits for it.
    if (mode == MAINTENANCE_IDLE && (TG::program_is_shutting_down || !CurrentlyIdle())) return true;
    if (mode == MAINTENANCE_SHUTDOWN && !TG::do_idle_shutdown_work) return true;
    return TimeHasPassed(stop_time);
}

void TarvelController::ResetIdleTimer() {
    last_user_action_ = GetUptime();
}

bool TarvelController::JustWokeFromSleep() {
    SleepCheck();
    Lock lock(sleep_lock_);
    return just_woke_from_sleep_;
}

void TarvelController::SleepCheck() {
    Lock lock(sleep_lock_);
    const double now = GetUptime();
    if (now > now_awake_) {
        just_woke_from_sleep_ = now > last_sleep_check_ + 600;
        if (just_woke_from_sleep_) {
            ResetIdleTimer();
            now_awake_ = now + 15;
        }
    }
    last_sleep_check_ = now;
}

void TarvelController::SimulateWakeFromSleepEvent() {
    Lock lock(sleep_lock_);
    last_sleep_check_ = GetUptime() - 3600;
}

// ---- maintenance

void TarvelController::MaintainMemoryFast() {
    FlushPrinted();
    pub(topic::memory_maintenance_pulse);
    schedulers_.ClearOutDead();
    publisher_.ClearOutDead();
}

void TarvelController::MaintainMemorySlow() {
    malloc_trim(0);
    CleanUpOldTempPaths();
    workers_.MaintainCallToThreads();
}

std::shared_ptr<RepeatingJob> TarvelController::StartDaemonJob(double initial_delay, double period,
                                                               const std::string& name, std::function<void()> work) {
    auto job = CallRepeating(initial_delay, period, name, std::move(work));
    AddDaemonJob(name, job);
    return job;
}

void TarvelController::AddDaemonJob(const std::string& name, std::shared_ptr<RepeatingJob> job) {
    Lock lock(daemons_lock_);
    daemon_jobs_[name] = std::move(job);
}

void TarvelController::WakeDaemon(const std::string& name) {
    std::shared_ptr<RepeatingJob> job;
    {
        Lock lock(daemons_lock_);
        if (auto found = daemon_jobs_.find(name); found != daemon_jobs_.end()) job = found->second;
    }
    if (job) job->Wake();
}

std::shared_ptr<DAEMONWorker> TarvelController::StartDaemon(std::string name, std::function<void()> function,
                                                            DAEMONWorker::Settings settings) {
    auto daemon = std::make_shared<DAEMONWorker>(std::move(name), std::move(function), std::move(settings));
    daemon->WakeOnPubSub(publisher_, topic::wake_daemons);
    Lock lock(daemons_lock_);
    if (TG::view_shutdown) throw ShutdownException("Application shutting down!");
    daemon->Start();
    daemons_.push_back(daemon);
    return daemon;
}

void TarvelController::ShutdownDaemons() {
    std::vector<std::shared_ptr<DAEMONWorker>> daemons;
    std::map<std::string, std::shared_ptr<RepeatingJob>> jobs;
    {
        Lock lock(daemons_lock_);
        daemons.swap(daemons_);
        jobs.swap(daemon_jobs_);
    }
    for (const auto& [name, job] : jobs) job->Cancel();
    for (const auto& daemon : daemons) daemon->shutdown();
    double next_look = GetNowPrecise() + PATIENCE_AT_SHUTDOWN;
    while (true) {
        std::erase_if(daemons, [](const auto& daemon) { return !daemon->IsAlive(); });
        if (daemons.empty()) return;
        if (TimeHasPassedPrecise(next_look)) {
            if (MayHoldUpThreads()) {
                Lock lock(daemons_lock_);
                held_up_daemons_ = std::move(daemons);
                return;
            }
            next_look = GetNowPrecise() + PATIENCE_AT_SHUTDOWN;
        }
        std::vector<std::string> names;
        for (const auto& daemon : daemons) names.push_back(daemon->GetName());
        ReportShutdownDaemonsStatus(names);
        daemons.front()->WaitForEnd(0.1);
    }
}

// ---- what is going on

std::optional<std::filesystem::path> TarvelController::GetTemporaryFolder() const {
    Lock lock(model_lock_);
    return temp_dir_ ? std::optional(temp_dir_->path()) : std::nullopt;
}

bool TarvelController::IsFirstStart() const {
    auto* db = db_.load();
    return db && db->IsFirstStart();
}

bool TarvelController::DBCurrentlyDoingJob() const {
    auto* db = db_.load();
    return db && db->CurrentlyDoingJob();
}

std::pair<std::string, std::string> TarvelController::GetDBStatus() const {
    auto* db = db_.load();
    return db ? db->GetStatus() : std::pair<std::string, std::string>();
}

ThreadsSnapshot TarvelController::GetThreadsSnapshot() const {
    ThreadsSnapshot snapshot;
    {
        Lock lock(daemons_lock_);
        for (const auto& daemon : daemons_) snapshot.daemons.push_back(daemon->GetSummary());
    }
    snapshot.workers = workers_.GetShortTaskWorkers();
    snapshot.long_running_workers = workers_.GetLongRunningWorkers();
    const auto& [slow, fast] = std::tie(schedulers_.slow(), schedulers_.fast());
    snapshot.slow_scheduler = {slow.GetName(), slow.GetCurrentJobSummary()};
    snapshot.fast_scheduler = {fast.GetName(), fast.GetCurrentJobSummary()};
    return snapshot;
}

void TarvelController::DebugShowScheduledJobs() const {
    ShowText("fast scheduler:");
    ShowText(schedulers_.fast().GetPrettyJobSummary());
    ShowText("slow scheduler:");
    ShowText(schedulers_.slow().GetPrettyJobSummary());
}

void TarvelController::WaitUntilDBEmpty() const {
    auto* db = db_.load();
    do {
        if (TG::model_shutdown) throw ShutdownException("Application shutting down!");
    } while (db && !db->WaitUntilIdle(1));
}

void TarvelController::WaitUntilModelFree() {
    WaitUntilPubSubsEmpty();
    WaitUntilDBEmpty();
}

void TarvelController::PrintProfile(std::string_view summary, std::string_view profile_text) {
    auto path = db_dir_ / (fmt::format("{} profile - {}.log", name_, FormatLocalTime(boot_time_, "%Y-%m-%d %H-%M-%S")));
    Lock lock(profile_lock_);
    const FileDescriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    if (!file) return;
    file.WriteAll(fmt::format("{}{}\n\n{}\n", FormatLocalTime(GetNow(), "%Y/%m/%d %H:%M:%S: "), summary, profile_text));
}

}  // namespace tarvel
