#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "foundation/base/Clock.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/system/TemporaryFiles.h"
#include "foundation/runtime/threads/DAEMONWorker.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/WorkerPools.h"

namespace tarvel {

struct ThreadsSnapshot {
    std::vector<ThreadSummary> daemons;
    std::vector<ThreadSummary> workers;
    std::vector<ThreadSummary> long_running_workers;
    ThreadSummary slow_scheduler;
    ThreadSummary fast_scheduler;
};

// What both programs are built around: owns the topics, the worker threads, the schedulers, the database and the jobs
// that maintain them. There is one per process, made and destroyed by the main thread; all threads use it.
//
//     construct > Start > InitModel > InitView > … > ShutdownView > ShutdownModel > JoinThreads > destroy
//
// A shutdown may come at any point, also while another thread still starts the model or the view; that thread then gets
// a ShutdownException. Classes below the outermost code do not take the controller but what they need of it: the
// publisher, the workers, the schedulers or the database.
class TarvelController {
public:
    // The name is the program's, as in the names of its files: "client" or "server".
    TarvelController(std::filesystem::path db_dir, std::string name);
    virtual ~TarvelController();  // a subclass's destructor begins with JoinThreads
    TarvelController(const TarvelController&) = delete;
    TarvelController& operator=(const TarvelController&) = delete;

    // ---- its life

    void Start();              // begins to deliver messages
    virtual void InitModel();  // temporary folder, schedulers, database. An error of the database reaches the caller
    virtual void InitView();   // the maintenance jobs

    // ShutdownView ends the daemons and pool workers, and waits for the daemons that nothing holds up. It and
    // ShutdownModel are idempotent.
    virtual void ShutdownView();
    // Ends the database, after it has done all that it accepted, the schedulers and the delivery of messages.
    virtual void ShutdownModel();
    // Shuts down what is not yet, and waits for all threads, for a time at most, or until something holds them up.
    // False when some still run: then the process must end without destroying this object. From the main thread.
    bool JoinThreads(double seconds = std::numeric_limits<double>::infinity());

    virtual void ShutdownFromServer();  // somebody asks over the network; throws where that is not possible

    // ---- its parts

    Publisher& publisher() { return publisher_; }
    Workers& workers() { return workers_; }
    JobSchedulers& schedulers() { return schedulers_; }
    TarvelDB& db() const;  // throws ShutdownException when there is none

    template <class... Arguments>
    void pub(const Topic<Arguments...>& topic, std::type_identity_t<Arguments>... arguments) {
        publisher_.pub(topic, std::move(arguments)...);
    }
    template <class Result, class... Parameters>
    Result Read(const ReadAction<Result(Parameters...)>& action, std::type_identity_t<Parameters>... arguments) {
        return db().Read(action, std::move(arguments)...);
    }
    template <class Result, class... Parameters>
    void Write(const WriteAction<Result(Parameters...)>& action, std::type_identity_t<Parameters>... arguments) {
        db().Write(action, std::move(arguments)...);
    }
    template <class Result, class... Parameters>
    Result WriteSynchronous(const WriteAction<Result(Parameters...)>& action,
                            std::type_identity_t<Parameters>... arguments) {
        return db().WriteSynchronous(action, std::move(arguments)...);
    }
    void CallToThread(std::string name, std::function<void()> call) {
        workers_.CallToThread(std::move(name), std::move(call));
    }
    void CallToThreadLongRunning(std::string name, std::function<void()> call) {
        workers_.CallToThreadLongRunning(std::move(name), std::move(call));
    }
    auto CallLater(double initial_delay, std::string name, std::function<void()> call) {
        return schedulers_.CallLater(initial_delay, std::move(name), std::move(call));
    }
    auto CallRepeating(double initial_delay, double period, std::string name, std::function<void()> call) {
        return schedulers_.CallRepeating(initial_delay, period, std::move(name), std::move(call));
    }

    // ---- when to work

    virtual bool CurrentlyIdle() { return true; }  // the user is away
    virtual bool SystemBusy() { return false; }    // other programs need the processor
    virtual bool JustWokeFromSleep();
    bool GoodTimeToStartBackgroundWork();
    bool GoodTimeToStartForegroundWork();
    // Whether maintenance that was begun for this reason should end.
    bool ShouldStopThisWork(MaintenanceMode mode, std::optional<int64_t> stop_time = {});
    void ResetIdleTimer();  // the user did something

    // Looks whether the machine has slept since the last call, by a gap of more than ten minutes.
    void SleepCheck();
    void SimulateWakeFromSleepEvent();

    // ---- maintenance

    virtual void MaintainDB(MaintenanceMode /*mode*/, std::optional<int64_t> /*stop_time*/ = {}) {}
    virtual void MaintainMemoryFast();
    virtual void MaintainMemorySlow();
    virtual void ClearCaches() {}
    void WakeDaemon(const std::string& name);  // runs that repeating job now, if there is one

    // ---- what is going on

    bool IsFirstStart() const;  // the database was created in this run
    int64_t GetBootTime() const { return boot_time_; }
    const std::filesystem::path& GetDBDir() const { return db_dir_; }
    std::optional<std::filesystem::path> GetTemporaryFolder() const;  // this run's; deleted at shutdown
    const std::string& GetName() const { return name_; }
    bool CurrentlyPubSubbing() const { return publisher_.WorkToDo() || publisher_.DoingWork(); }
    bool DBCurrentlyDoingJob() const;
    std::pair<std::string, std::string> GetDBStatus() const;  // what it does, and for which call
    std::string GetThreadPoolBusyStatus() { return workers_.GetThreadPoolBusyStatus(); }
    ThreadsSnapshot GetThreadsSnapshot() const;
    void DebugShowScheduledJobs() const;

    // Each waits until there is nothing to do. They throw ShutdownException once the model has shut down.
    void WaitUntilDBEmpty() const;
    void WaitUntilPubSubsEmpty() { publisher_.WaitUntilIdle(); }
    void WaitUntilModelFree();

    virtual void ReportDataUsed(int64_t /*bytes*/) {}
    virtual void ReportRequestUsed() {}

    // Appends to the profile log of this run, in the database folder.
    void PrintProfile(std::string_view summary, std::string_view profile_text);

protected:
    virtual std::unique_ptr<TarvelDB> InitDB() = 0;  // the controller starts it
    virtual void ProcessPubSub() { publisher_.Process(); }
    virtual void RefreshUPnP() {}  // renews the router's port mappings

    // Runs a job repeatedly, and keeps it under its name, until the view shuts down.
    std::shared_ptr<RepeatingJob> StartDaemonJob(double initial_delay, double period, const std::string& name,
                                                 std::function<void()> work);
    void AddDaemonJob(const std::string& name, std::shared_ptr<RepeatingJob> job);  // one that was made elsewhere
    // Starts a daemon, which wake_daemons also wakes, and keeps it until the view shuts down.
    std::shared_ptr<DAEMONWorker> StartDaemon(std::string name, std::function<void()> function,
                                              DAEMONWorker::Settings settings);
    void ShutdownDaemons();  // cancels those jobs, ends the daemons and waits for them
    // Whether threads may have to wait for something that could last for ever, as a network drive that is away.
    virtual bool MayHoldUpThreads() { return false; }
    virtual void ReportShutdownDaemonsStatus(const std::vector<std::string>& /*names_of_the_living*/) {}

    double GetLastUserAction() const { return last_user_action_; }

private:
    void DAEMONPubSub();

    const std::filesystem::path db_dir_;
    const std::string name_;
    const int64_t boot_time_;
    std::atomic<double> last_user_action_{LONG_AGO};

    Publisher publisher_;
    WorkerPools workers_;
    JobSchedulers schedulers_;

    mutable Mutex model_lock_;
    std::optional<TemporaryDirectory> temp_dir_ GUARDED_BY(model_lock_);
    std::unique_ptr<TarvelDB> owned_db_ GUARDED_BY(model_lock_);
    bool model_ended_ GUARDED_BY(model_lock_) = false;
    std::atomic<TarvelDB*> db_{nullptr};  // the same; lives until this object is destroyed

    mutable Mutex daemons_lock_;
    std::vector<std::shared_ptr<DAEMONWorker>> daemons_ GUARDED_BY(daemons_lock_);
    std::vector<std::shared_ptr<DAEMONWorker>> held_up_daemons_ GUARDED_BY(daemons_lock_);  // at the shutdown
    std::map<std::string, std::shared_ptr<RepeatingJob>> daemon_jobs_ GUARDED_BY(daemons_lock_);

    Mutex sleep_lock_;
    double last_sleep_check_ GUARDED_BY(sleep_lock_);
    double now_awake_ GUARDED_BY(sleep_lock_) = LONG_AGO;
    bool just_woke_from_sleep_ GUARDED_BY(sleep_lock_) = false;

    Mutex profile_lock_;  // one entry at a time
};

}  // namespace tarvel
