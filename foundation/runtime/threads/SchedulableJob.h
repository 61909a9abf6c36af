#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "foundation/base/Actions.h"
#include "foundation/base/Mutex.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel {

class JobScheduler;

// Work that a scheduler starts on a pool worker when its time has come. Made by JobSchedulers::CallLater. Whoever holds
// the job may change it at any time, from any thread; the scheduler holds it as long as it waits.
class SchedulableJob : public std::enable_shared_from_this<SchedulableJob> {
public:
    // The name is for reports.
    SchedulableJob(std::weak_ptr<JobScheduler> scheduler, double initial_delay, std::string name,
                   std::function<void()> work);
    virtual ~SchedulableJob() = default;
    SchedulableJob(const SchedulableJob&) = delete;
    SchedulableJob& operator=(const SchedulableJob&) = delete;

    // Cancels future runs. A run that has started continues.
    virtual void Cancel();

    void Wake();  // runs now
    template <class... Arguments>
    void WakeOnPubSub(Publisher& publisher, const Topic<Arguments...>& topic) {
        publisher.sub(topic, weak_from_this(), [this] { Wake(); });
    }

    void SetThreadSlotType(std::string type);  // runs only while a slot of this type is free
    void ShouldDelayOnWakeup(bool delay);      // waits while the machine has just woken from sleep

    bool CurrentlyWorking() const { return working_; }
    virtual bool IsCancelled() const { return cancelled_; }
    virtual bool IsDead() const { return false; }  // what it worked for is gone; the scheduler drops it now and then
    bool IsDue() const;
    double GetNextWorkTime() const;       // in uptime
    double GetTimeDeltaUntilDue() const;  // seconds, never below 0
    std::string ToString() const;

    // ---- for the scheduler

    // Takes the thread slot that the next run needs. When there is none, puts the job off by 10 seconds.
    bool SlotOK();
    void StartWork();

protected:
    // Runs the work, by default on a pool worker. An override may drop it when its owner is gone.
    virtual void BootWorker(std::function<void()> work);

    // This is called after each run, also after an error, when the job no longer counts as working.
    virtual void WorkEnded() {}

    virtual const char* GetKind() const { return "SchedulableJob"; }

    void SetNextWorkTime(double time);
    // Sets the time after a run, unless somebody else has set one since the run began.
    void SetNextWorkTimeAfterRun(double time);

    const std::weak_ptr<JobScheduler> scheduler_;

private:
    class Run;
    void Work();

    const std::string name_;
    const std::function<void()> work_;
    std::atomic<bool> cancelled_{false};
    std::atomic<bool> working_{false};
    std::atomic<bool> delay_on_wakeup_{false};

    mutable Mutex lock_;  // taken after the scheduler's
    double next_work_time_ GUARDED_BY(lock_);
    bool time_was_set_ GUARDED_BY(lock_) = false;  // since the last run began
    std::string slot_type_ GUARDED_BY(lock_);      // none: empty
    std::string held_slot_ GUARDED_BY(lock_);      // taken for a run that has not begun
};

}  // namespace tarvel
