#include "foundation/runtime/threads/RepeatingJob.h"

#include <random>

#include "foundation/base/Clock.h"
#include "foundation/runtime/threads/JobScheduler.h"

namespace tarvel {

RepeatingJob::RepeatingJob(std::weak_ptr<JobScheduler> scheduler, double initial_delay, double period, std::string name,
                           std::function<void()> work)
    : SchedulableJob(std::move(scheduler), initial_delay, std::move(name), std::move(work)), period_(period) {}

void RepeatingJob::Delay(double seconds) {
    SetNextWorkTime(GetUptime() + seconds);
}

void RepeatingJob::SetPeriod(double seconds) {
    static thread_local std::minstd_rand random{std::random_device()()};
    if (seconds > 10) seconds += std::uniform_real_distribution<>(0, 1)(random);
    period_ = seconds;
}

void RepeatingJob::WorkEnded() {
    if (IsCancelled()) return;
    SetNextWorkTimeAfterRun(GetUptime() + period_);
    if (auto scheduler = scheduler_.lock()) scheduler->AddJob(shared_from_this());
}

}  // namespace tarvel
