#pragma once

#include "foundation/runtime/threads/SchedulableJob.h"

namespace tarvel {

// A job that runs again and again, also after an error. The period is counted from the end of a run to the beginning of
// the next; a job that is woken while it runs, runs again at once. Made by JobSchedulers::CallRepeating.
class RepeatingJob : public SchedulableJob {
public:
    RepeatingJob(std::weak_ptr<JobScheduler> scheduler, double initial_delay, double period, std::string name,
                 std::function<void()> work);

    void Delay(double seconds);                               // runs next after this time
    void SetPeriod(double seconds);                           // above 10 seconds up to one is added, to spread the jobs
    bool IsFinishedWorking() const { return IsCancelled(); }  // will not begin another run

protected:
    void WorkEnded() override;
    const char* GetKind() const override { return "RepeatingJob"; }

private:
    std::atomic<double> period_;
};

}  // namespace tarvel
