#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/ThreadSlots.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel {

class SchedulableJob;

// The thread that starts jobs when they are due. Owned by JobSchedulers; jobs only know it weakly. Any thread may call
// it.
class JobScheduler {
public:
    using JobPtr = std::shared_ptr<SchedulableJob>;

    JobScheduler(Workers& workers, ThreadSlots& slots, std::function<bool()> just_woke_from_sleep);
    ~JobScheduler();  // shutdown and Join
    JobScheduler(const JobScheduler&) = delete;
    JobScheduler& operator=(const JobScheduler&) = delete;

    void Start();  // jobs may be added before

    void AddJob(JobPtr job);      // does nothing once it is shutting down
    void ClearOutDead();          // drops jobs whose IsDead is true
    void JobCancelled();          // some waiting job was
    void WorkTimesHaveChanged();  // of some waiting job

    void shutdown();  // drops all jobs that wait
    void Join();      // waits for the thread; after shutdown

    std::string GetName() const { return "Job Scheduler"; }
    std::string GetCurrentJobSummary() const;  // "1,234 jobs"
    std::string GetPrettyJobSummary() const;   // the same, and one line for each

    // ---- for its jobs
    Workers& workers() { return workers_; }
    ThreadSlots& slots() { return slots_; }
    bool JustWokeFromSleep() const { return just_woke_from_sleep_(); }

private:
    void MainLoop();
    void TidyUp();     // does what JobCancelled and WorkTimesHaveChanged asked for
    bool StartWork();  // starts due jobs, ten at most; false when there was none
    void Wait();       // until a job is due or there is something to tidy up
    JobPtr TakeDueJob();

    Workers& workers_;
    ThreadSlots& slots_;
    const std::function<bool()> just_woke_from_sleep_;

    ThreadRecord record_{.ends_with_view = false};

    // This lock comes before those of jobs, slots, pools and topics. Jobs are released without it, since their
    // callbacks may own anything.
    mutable Mutex lock_;
    Condition changed_;
    // The key is a copy of the job's next work time, which itself may change at any moment.
    std::multimap<double, JobPtr> waiting_ GUARDED_BY(lock_);
    std::thread thread_ GUARDED_BY(lock_);
    bool filter_ GUARDED_BY(lock_) = false;
    bool sort_ GUARDED_BY(lock_) = false;
    bool shutdown_ GUARDED_BY(lock_) = false;
};

}  // namespace tarvel
