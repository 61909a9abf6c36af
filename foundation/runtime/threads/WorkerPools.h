#pragma once

#include <cstdint>
#include <limits>
#include <string>

#include "foundation/base/Mutex.h"
#include "foundation/runtime/threads/WorkerPool.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel {

// The program's worker threads: at most 200 share the short tasks, and each long-running call gets its own. Owned by
// the controller.
class WorkerPools : public Workers {
public:
    void CallToThread(std::string name, std::function<void()> call) override;
    void CallToThreadLongRunning(std::string name, std::function<void()> call) override;

    void MaintainCallToThreads();

    // "", "working", "busy" or "very busy!", by the number of short-task workers at work; counted anew every 10
    // seconds.
    std::string GetThreadPoolBusyStatus();

    std::vector<ThreadSummary> GetShortTaskWorkers() const { return short_task_.GetWorkers(); }
    std::vector<ThreadSummary> GetLongRunningWorkers() const { return long_running_.GetWorkers(); }

    // Refuses new calls and tells every worker to end. Does not wait.
    void Shutdown();

    // Waits until every worker has ended, and returns whether it has. After Shutdown; not from a worker.
    bool Join(double seconds = std::numeric_limits<double>::infinity());

private:
    WorkerPool short_task_{{.worker_name = "CallToThread", .max_workers = 200}};
    WorkerPool long_running_{{.worker_name = "CallToThreadLongRunning", .keeps_calls_at_shutdown = true}};

    Mutex status_lock_;
    std::string busy_status_ GUARDED_BY(status_lock_);
    double next_recount_ GUARDED_BY(status_lock_) = 0;
};

}  // namespace tarvel
