#pragma once

#include <functional>
#include <memory>
#include <string>

#include "foundation/runtime/threads/JobScheduler.h"
#include "foundation/runtime/threads/RepeatingJob.h"
#include "foundation/runtime/threads/SchedulableJob.h"
#include "foundation/runtime/threads/ThreadSlots.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel {

// Runs calls later, or again and again, on pool workers. What needs that takes this from its constructor. Owned by the
// controller; any thread may call it.
//
// Two threads start the jobs: a fast one for those that wait or repeat within a second, and a slow one.
class JobSchedulers {
public:
    // Jobs that should not run right after a system sleep consult the last argument.
    explicit JobSchedulers(Workers& workers, std::function<bool()> just_woke_from_sleep = [] { return false; });

    // Jobs added before Start wait for it. Jobs added after Shutdown never run.
    void Start();

    std::shared_ptr<SchedulableJob> CallLater(double initial_delay, std::string name, std::function<void()> call);
    std::shared_ptr<RepeatingJob> CallRepeating(double initial_delay, double period, std::string name,
                                                std::function<void()> call);

    // Returns the scheduler for a job that the caller constructs itself.
    std::shared_ptr<JobScheduler> GetAppropriateJobScheduler(double seconds) const;

    ThreadSlots& slots() { return slots_; }
    const JobScheduler& fast() const { return *fast_; }
    const JobScheduler& slow() const { return *slow_; }

    void ClearOutDead();
    void Shutdown();  // drops all jobs that wait, and waits for both threads

private:
    ThreadSlots slots_;
    const std::shared_ptr<JobScheduler> fast_;
    const std::shared_ptr<JobScheduler> slow_;
};

}  // namespace tarvel
