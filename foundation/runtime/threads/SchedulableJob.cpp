#include "foundation/runtime/threads/SchedulableJob.h"

#include <optional>
#include <random>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/threads/JobScheduler.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel {

// One run of a job, from the moment it is handed to a worker. It ends when the call that holds it is let go, whatever
// became of that call; so the thread slot always comes back.
class SchedulableJob::Run {
public:
    Run(std::shared_ptr<SchedulableJob> job, std::string slot) : job_(std::move(job)), slot_(std::move(slot)) {}
    Run(const Run&) = delete;
    Run& operator=(const Run&) = delete;

    ~Run() {
        if (!slot_.empty()) {
            if (auto scheduler = job_->scheduler_.lock()) scheduler->slots().ReleaseThreadSlot(slot_);
        }
        if (!started_) return;
        job_->working_ = false;
        if (worked_) job_->WorkEnded();
    }

    void Start() {
        started_ = true;
        job_->working_ = true;
    }

    void Work() {
        worked_ = true;
        std::optional<ThreadSlotScope> scope;  // the slots outlive the workers
        if (auto scheduler = job_->scheduler_.lock(); scheduler && !slot_.empty()) {
            scope.emplace(scheduler->slots(), slot_);
        }
        job_->Work();
    }

private:
    const std::shared_ptr<SchedulableJob> job_;
    const std::string slot_;
    bool started_ = false;
    bool worked_ = false;
};

SchedulableJob::SchedulableJob(std::weak_ptr<JobScheduler> scheduler, double initial_delay, std::string name,
                               std::function<void()> work)
    : scheduler_(std::move(scheduler)),
      name_(std::move(name)),
      work_(std::move(work)),
      next_work_time_(GetUptime() + initial_delay) {}

void SchedulableJob::Cancel() {
    cancelled_ = true;
    if (auto scheduler = scheduler_.lock()) scheduler->JobCancelled();
}

void SchedulableJob::Wake() {
    SetNextWorkTime(GetUptime());
}

void SchedulableJob::SetNextWorkTime(double time) {
    {
        Lock lock(lock_);
        next_work_time_ = time;
        time_was_set_ = true;
    }
    if (auto scheduler = scheduler_.lock()) scheduler->WorkTimesHaveChanged();
}

void SchedulableJob::SetNextWorkTimeAfterRun(double time) {
    Lock lock(lock_);
    if (!time_was_set_) next_work_time_ = time;
}

void SchedulableJob::SetThreadSlotType(std::string type) {
    Lock lock(lock_);
    slot_type_ = std::move(type);
}

void SchedulableJob::ShouldDelayOnWakeup(bool delay) {
    delay_on_wakeup_ = delay;
}

bool SchedulableJob::IsDue() const {
    return GetUptime() > GetNextWorkTime();
}

double SchedulableJob::GetNextWorkTime() const {
    Lock lock(lock_);
    return next_work_time_;
}

double SchedulableJob::GetTimeDeltaUntilDue() const {
    return std::max(0.0, GetNextWorkTime() - GetUptime());
}

std::string SchedulableJob::ToString() const {
    return fmt::format("{}{} next in {}", GetKind(), ": " + name_, TimeDeltaToPrettyTimeDelta(GetTimeDeltaUntilDue()));
}

bool SchedulableJob::SlotOK() {
    auto scheduler = scheduler_.lock();
    Lock lock(lock_);
    if (slot_type_.empty() || !scheduler) return true;
    if (scheduler->slots().AcquireThreadSlot(slot_type_)) {
        held_slot_ = slot_type_;
        return true;
    }
    static thread_local std::minstd_rand random{std::random_device()()};
    next_work_time_ = GetUptime() + 10 + std::uniform_real_distribution<>(0, 1)(random);
    return false;
}

void SchedulableJob::StartWork() {
    std::string slot;
    {
        Lock lock(lock_);
        slot.swap(held_slot_);
        time_was_set_ = false;
    }
    auto run = std::make_shared<Run>(shared_from_this(), std::move(slot));
    if (IsCancelled()) return;
    run->Start();
    BootWorker([run = std::move(run)] { run->Work(); });
}

void SchedulableJob::BootWorker(std::function<void()> work) {
    if (auto scheduler = scheduler_.lock()) scheduler->workers().CallToThread(name_, std::move(work));
}

void SchedulableJob::Work() {
    while (delay_on_wakeup_) {
        auto scheduler = scheduler_.lock();
        if (!scheduler || !scheduler->JustWokeFromSleep()) break;
        SleepUnlessShuttingDown(1);
    }
    work_();
}

}  // namespace tarvel
