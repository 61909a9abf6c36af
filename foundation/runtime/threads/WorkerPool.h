#pragma once

#include <deque>
#include <functional>
#include <limits>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/runtime/threads/ThreadSummary.h"

namespace tarvel {

// Worker threads that run calls one after another. Workers are made when needed and end at upkeep when they have
// nothing to do. Any thread may call it.
class WorkerPool {
public:
    struct Settings {
        std::string worker_name;
        size_t max_workers = std::numeric_limits<size_t>::max();
        bool keeps_calls_at_shutdown = false;  // accepted calls run even when the shutdown comes before they begin
    };

    explicit WorkerPool(Settings settings);
    ~WorkerPool();  // Shutdown and Join
    WorkerPool(const WorkerPool&) = delete;
    WorkerPool& operator=(const WorkerPool&) = delete;

    // Takes the first idle worker, or a new one. When all that there may be are busy the call waits until one is free;
    // except that a worker of this pool always gets a free one, as it may wait for the call. Throws ShutdownException
    // once the pool is shut down.
    void Put(std::string name, std::function<void()> call);

    // Ends the workers that have nothing to do.
    void Maintain();

    size_t CountWorking() const;  // workers that run a call or have one queued
    std::vector<ThreadSummary> GetWorkers() const;

    // Refuses new calls and tells every worker to end. Does not wait.
    void Shutdown();

    // Waits until every worker has ended, and returns whether it has. After Shutdown; not from a worker.
    bool Join(double seconds = std::numeric_limits<double>::infinity());

private:
    struct Call {
        std::string name;
        std::function<void()> function;
    };
    struct THREADCallToThread;

    THREADCallToThread& ChooseWorker() REQUIRES(lock_);
    void RunWorker(THREADCallToThread& worker);
    bool TakeCall(THREADCallToThread& worker, Call& call);  // waits for one; false when the worker should end
    // Returns the queue that holds the worker's next call: its own, or else a busy worker's. Null when there is none.
    std::deque<Call>* FindQueue(THREADCallToThread& worker) REQUIRES(lock_);
    void Remove(THREADCallToThread& worker);

    const Settings settings_;
    mutable Mutex lock_;
    Condition worker_ended_;
    std::vector<std::unique_ptr<THREADCallToThread>> workers_ GUARDED_BY(lock_);  // in order of creation
    std::vector<std::unique_ptr<THREADCallToThread>> ended_ GUARDED_BY(lock_);    // only to be joined
    bool shutdown_ GUARDED_BY(lock_) = false;
};

}  // namespace tarvel
