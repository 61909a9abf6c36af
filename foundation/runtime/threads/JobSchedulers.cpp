#include "foundation/runtime/threads/JobSchedulers.h"

namespace tarvel {

JobSchedulers::JobSchedulers(Workers& workers, std::function<bool()> just_woke_from_sleep)
    : fast_(std::make_shared<JobScheduler>(workers, slots_, just_woke_from_sleep)),
      slow_(std::make_shared<JobScheduler>(workers, slots_, just_woke_from_sleep)) {}

void JobSchedulers::Start() {
    fast_->Start();
    slow_->Start();
}

std::shared_ptr<SchedulableJob> JobSchedulers::CallLater(double initial_delay, std::string name,
                                                         std::function<void()> call) {
    auto scheduler = GetAppropriateJobScheduler(initial_delay);
    auto job = std::make_shared<SchedulableJob>(scheduler, initial_delay, std::move(name), std::move(call));
    scheduler->AddJob(job);
    return job;
}

std::shared_ptr<RepeatingJob> JobSchedulers::CallRepeating(double initial_delay, double period, std::string name,
                                                           std::function<void()> call) {
    auto scheduler = GetAppropriateJobScheduler(period);
    auto job = std::make_shared<RepeatingJob>(scheduler, initial_delay, period, std::move(name), std::move(call));
    scheduler->AddJob(job);
    return job;
}

std::shared_ptr<JobScheduler> JobSchedulers::GetAppropriateJobScheduler(double seconds) const {
    return seconds <= 1 ? fast_ : slow_;
}

void JobSchedulers::ClearOutDead() {
    fast_->ClearOutDead();
    slow_->ClearOutDead();
}

void JobSchedulers::Shutdown() {
    fast_->shutdown();
    slow_->shutdown();
    fast_->Join();
    slow_->Join();
}

}  // namespace tarvel
