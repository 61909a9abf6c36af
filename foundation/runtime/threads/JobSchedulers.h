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
    // The last is asked by jobs that should not run while the machine is still waking up.
    explicit JobSchedulers(Workers& workers, std::function<bool()> just_woke_from_sleep = [] { return false; });

    // Jobs may be added before, and will wait. After Shutdown they are made but never run.
    void Start();

    std::shared_ptr<SchedulableJob> CallLater(double initial_delay, std::string name, std::function<void()> call);
    std::shared_ptr<RepeatingJob> CallRepeating(double initial_delay, double period, std::string name,
                                                std::function<void()> call);

    // For jobs of other kinds.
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
