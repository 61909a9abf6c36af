#pragma once

#include <deque>
#include <functional>
#include <string>

#include "foundation/base/Mutex.h"

namespace tarvel {

class Workers;

// Runs calls on a worker, one at a time and in the order in which they were added. It is for subscribers that must wait
// for the database, because the client delivers topics on the GUI thread. Thread-safe; must outlive the workers' calls.
class SerialQueue {
public:
    SerialQueue(Workers& workers, std::string name) : workers_(workers), name_(std::move(name)) {}

    void Add(std::function<void()> call);  // an error is shown; calls are dropped at shutdown

private:
    void RunAll();

    Workers& workers_;
    const std::string name_;
    Mutex lock_;
    std::deque<std::function<void()>> calls_ GUARDED_BY(lock_);
    bool running_ GUARDED_BY(lock_) = false;
};

// Adds the call to the queue, or runs it at once if the queue is null.
void QueueOrRun(SerialQueue* queue, std::function<void()> call);

}  // namespace tarvel
