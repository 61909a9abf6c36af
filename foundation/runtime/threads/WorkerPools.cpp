#include "foundation/runtime/threads/WorkerPools.h"

#include "foundation/base/Clock.h"

namespace tarvel {

void WorkerPools::CallToThread(std::string name, std::function<void()> call) {
    short_task_.Put(std::move(name), std::move(call));
}

void WorkerPools::CallToThreadLongRunning(std::string name, std::function<void()> call) {
    long_running_.Put(std::move(name), std::move(call));
}

void WorkerPools::MaintainCallToThreads() {
    short_task_.Maintain();
    long_running_.Maintain();
}

std::string WorkerPools::GetThreadPoolBusyStatus() {
    Lock lock(status_lock_);
    if (GetUptime() > next_recount_) {
        size_t working = short_task_.CountWorking();
        busy_status_ = working < 4 ? "" : working < 10 ? "working" : working < 20 ? "busy" : "very busy!";
        next_recount_ = GetUptime() + 10;
    }
    return busy_status_;
}

void WorkerPools::Shutdown() {
    short_task_.Shutdown();
    long_running_.Shutdown();
}

bool WorkerPools::Join(double seconds) {
    double end = GetNowPrecise() + seconds;
    return short_task_.Join(seconds) && long_running_.Join(end - GetNowPrecise());
}

}  // namespace tarvel
