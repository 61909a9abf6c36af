#include "foundation/runtime/threads/SerialQueue.h"

#include "foundation/base/ReportErrors.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel {

void SerialQueue::Add(std::function<void()> call) {
    {
        Lock lock(lock_);
        calls_.push_back(std::move(call));
        if (std::exchange(running_, true)) return;
    }
    try {
        workers_.CallToThread(name_, [this] { RunAll(); });
    } catch (const ShutdownException&) {
    } catch (...) {  // the system has no thread left
        Lock lock(lock_);
        running_ = false;  // the next call takes those that wait along
        throw;
    }
}

void SerialQueue::RunAll() {
    while (true) {
        std::function<void()> call;
        {
            Lock lock(lock_);
            running_ = !calls_.empty();
            if (!running_) return;
            call = std::move(calls_.front());
            calls_.pop_front();
        }
        ReportErrors(call);
    }
}

void QueueOrRun(SerialQueue* queue, std::function<void()> call) {
    if (queue) {
        queue->Add(std::move(call));
    } else {
        call();
    }
}

}  // namespace tarvel
