#include "foundation/runtime/threads/JobScheduler.h"

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/SchedulableJob.h"

namespace tarvel {

namespace {

using Waiting = std::multimap<double, JobScheduler::JobPtr>;

// Moves the jobs for which the test is true from one map to another.
template <class Test>
void TakeIf(Waiting& from, Waiting& to, Test test) {
    for (auto next = from.begin(); next != from.end();) {
        auto job = next++;
        if (test(*job->second)) to.insert(from.extract(job));
    }
}

}  // namespace

JobScheduler::JobScheduler(Workers& workers, ThreadSlots& slots, std::function<bool()> just_woke_from_sleep)
    : workers_(workers), slots_(slots), just_woke_from_sleep_(std::move(just_woke_from_sleep)) {}

JobScheduler::~JobScheduler() {
    shutdown();
    Join();
}

void JobScheduler::Start() {
    Lock lock(lock_);
    if (shutdown_) return;
    thread_ = StartThread(GetName(), record_, [this] { MainLoop(); });
}

void JobScheduler::AddJob(JobPtr job) {
    Lock lock(lock_);
    if (shutdown_) return;
    const double time = job->GetNextWorkTime();
    if (waiting_.emplace(time, std::move(job)) == waiting_.begin()) changed_.NotifyAll();
}

void JobScheduler::ClearOutDead() {
    Waiting dead;
    Lock lock(lock_);
    TakeIf(waiting_, dead, [](const auto& job) { return job.IsDead(); });
}

void JobScheduler::JobCancelled() {
    Lock lock(lock_);
    filter_ = true;
    changed_.NotifyAll();
}

void JobScheduler::WorkTimesHaveChanged() {
    Lock lock(lock_);
    sort_ = true;
    changed_.NotifyAll();
}

void JobScheduler::shutdown() {
    ShutdownThread(record_);
    Waiting dropped;
    Lock lock(lock_);
    shutdown_ = true;
    dropped.swap(waiting_);
    changed_.NotifyAll();
}

void JobScheduler::Join() {
    std::thread thread;
    {
        Lock lock(lock_);
        thread.swap(thread_);
    }
    if (thread.joinable()) thread.join();
}

std::string JobScheduler::GetCurrentJobSummary() const {
    Lock lock(lock_);
    return ToHumanInt(waiting_.size()) + " jobs";
}

std::string JobScheduler::GetPrettyJobSummary() const {
    Lock lock(lock_);
    std::string summary = ToHumanInt(waiting_.size()) + " jobs:";
    for (const auto& [time, job] : waiting_) summary += "\n" + job->ToString();
    return summary;
}

void JobScheduler::MainLoop() {
    while (true) {
        CheckIfThreadShuttingDown();
        ReportErrors([this] {
            TidyUp();
            if (!StartWork()) Wait();
        });
    }
}

void JobScheduler::TidyUp() {
    Waiting cancelled;
    Lock lock(lock_);
    if (filter_) TakeIf(waiting_, cancelled, [](const auto& job) { return job.IsCancelled(); });
    if (sort_) {
        Waiting sorted;
        for (auto& [time, job] : waiting_) {
            double new_time = job->GetNextWorkTime();
            sorted.emplace(new_time, std::move(job));
        }
        waiting_.swap(sorted);
    }
    filter_ = sort_ = false;
}

bool JobScheduler::StartWork() {
    int started = 0;
    while (started < 10) {
        JobPtr job = TakeDueJob();
        if (!job) break;
        if (job->IsCancelled()) continue;
        // It may have been put off in the meantime, by somebody or by itself for want of a slot.
        if (!job->IsDue() || !job->SlotOK()) {
            AddJob(std::move(job));
            continue;
        }
        try {
            job->StartWork();
        } catch (const ShutdownException&) {
            // The workers have ended before this thread does; nothing can run any more.
        } catch (...) {
            ShowException();  // no thread could be made for it; later there may be one
            AddJob(std::move(job));
        }
        ++started;
    }
    return started > 0;
}

JobScheduler::JobPtr JobScheduler::TakeDueJob() {
    Lock lock(lock_);
    if (waiting_.empty() || GetUptime() <= waiting_.begin()->first) return nullptr;
    return std::move(waiting_.extract(waiting_.begin()).mapped());
}

void JobScheduler::Wait() {
    Lock lock(lock_);
    if (filter_ || sort_ || shutdown_) return;
    // A second at most, as the wait does not go on while the machine sleeps.
    double time = waiting_.empty() ? 1 : std::clamp(waiting_.begin()->first - GetUptime(), 0.0, 1.0);
    changed_.WaitFor(lock_, time);
}

}  // namespace tarvel
