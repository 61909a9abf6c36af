#include "foundation/runtime/threads/WorkerPool.h"

#include <random>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel {

namespace {

thread_local const WorkerPool* this_pool = nullptr;

}  // namespace

// All fields but the record are guarded by the pool's lock.
struct WorkerPool::THREADCallToThread {
    ThreadRecord record{.ends_with_view = true};
    std::thread thread;
    Condition wake;
    std::deque<Call> calls;
    std::string current;  // the name of the call that runs
    bool running = false;
    bool retiring = false;  // takes no more calls; ends when its queue is empty

    bool IsWorking() const { return running || !calls.empty(); }
};

WorkerPool::WorkerPool(Settings settings) : settings_(std::move(settings)) {}

WorkerPool::~WorkerPool() {
    Shutdown();
    Join();
}

void WorkerPool::Put(std::string name, std::function<void()> call) {
    if (TG::callto_report_mode) ShowText(name);
    Lock lock(lock_);
    if (shutdown_) throw ShutdownException("Thread is shutting down!");
    auto& worker = ChooseWorker();
    worker.calls.push_back({std::move(name), std::move(call)});
    worker.wake.NotifyOne();
}

WorkerPool::THREADCallToThread& WorkerPool::ChooseWorker() {
    std::vector<THREADCallToThread*> candidates;
    for (const auto& worker : workers_) {
        if (worker->retiring) continue;
        if (!worker->IsWorking()) return *worker;
        candidates.push_back(worker.get());
    }
    if (candidates.size() >= settings_.max_workers && this_pool != this) {
        static thread_local std::minstd_rand random{std::random_device()()};
        return *candidates[std::uniform_int_distribution<size_t>(0, candidates.size() - 1)(random)];
    }
    auto worker = std::make_unique<THREADCallToThread>();
    worker->thread =
        StartThread(settings_.worker_name, worker->record, [this, &worker = *worker] { RunWorker(worker); });
    return *workers_.emplace_back(std::move(worker));
}

void WorkerPool::RunWorker(THREADCallToThread& worker) {
    this_pool = this;
    while (true) {
        Call call;  // let go before the worker counts as idle
        if (!TakeCall(worker, call)) break;
        if (TG::daemon_report_mode) ShowText(settings_.worker_name + " doing a job.");
        try {
            call.function();
        } catch (const ShutdownException&) {
            Lock lock(lock_);
            worker.retiring = true;
        } catch (...) {
            ShowException();
        }
    }
    Remove(worker);
}

bool WorkerPool::TakeCall(THREADCallToThread& worker, Call& call) {
    std::deque<Call> dropped;  // let go without the lock
    Lock lock(lock_);
    worker.running = false;
    if (shutdown_ && !settings_.keeps_calls_at_shutdown) dropped.swap(worker.calls);
    std::deque<Call>* queue;
    while (!(queue = FindQueue(worker))) {
        if (shutdown_ || worker.retiring) {
            worker.retiring = true;
            return false;
        }
        worker.wake.Wait(lock_);
    }
    call = std::move(queue->front());
    queue->pop_front();
    worker.current = call.name;
    worker.running = true;
    return true;
}

std::deque<WorkerPool::Call>* WorkerPool::FindQueue(THREADCallToThread& worker) {
    if (!worker.calls.empty()) return &worker.calls;
    if (shutdown_ || worker.retiring) return nullptr;
    // Helps one that is busy for long.
    for (const auto& other : workers_) {
        if (other->running && !other->calls.empty()) return &other->calls;
    }
    return nullptr;
}

void WorkerPool::Remove(THREADCallToThread& worker) {
    Lock lock(lock_);
    auto found = std::ranges::find(workers_, &worker, &std::unique_ptr<THREADCallToThread>::get);
    ended_.push_back(std::move(*found));
    workers_.erase(found);
    worker_ended_.NotifyAll();
}

void WorkerPool::Maintain() {
    std::vector<std::unique_ptr<THREADCallToThread>> ended;
    {
        Lock lock(lock_);
        ended.swap(ended_);
        for (const auto& worker : workers_) {
            if (worker->IsWorking()) continue;
            worker->retiring = true;
            worker->wake.NotifyOne();
        }
    }
    for (const auto& worker : ended) worker->thread.join();
}

size_t WorkerPool::CountWorking() const {
    Lock lock(lock_);
    return std::ranges::count_if(workers_, [](const auto& worker) { return worker->IsWorking(); });
}

std::vector<ThreadSummary> WorkerPool::GetWorkers() const {
    std::vector<ThreadSummary> result;
    Lock lock(lock_);
    for (const auto& worker : workers_)
        result.push_back({settings_.worker_name, worker->running ? worker->current : "idle"});
    return result;
}

void WorkerPool::Shutdown() {
    Lock lock(lock_);
    shutdown_ = true;
    for (const auto& worker : workers_) {
        ShutdownThread(worker->record);
        worker->wake.NotifyOne();
    }
}

bool WorkerPool::Join(double seconds) {
    std::vector<std::unique_ptr<THREADCallToThread>> ended;
    double end = GetNowPrecise() + seconds;
    {
        Lock lock(lock_);
        while (!workers_.empty()) {
            double left = end - GetNowPrecise();
            if (left <= 0) return false;
            worker_ended_.WaitFor(lock_, std::min(left, 60.0));
        }
        ended.swap(ended_);
    }
    for (const auto& worker : ended) worker->thread.join();
    return true;
}

}  // namespace tarvel
