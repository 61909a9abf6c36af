#include "client/core/jobs/JobKey.h"

#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Keys.h"
#include "foundation/runtime/TarvelController.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

bool HasPassed(const std::optional<double>& time) {
    return time && GetUptime() >= *time;
}

}  // namespace

JobKey::JobKey(JobKeyOptions options)
    : key_(GenerateKey()),
      creation_time_(GetNowFloat()),
      maintenance_mode_(options.maintenance_mode),
      only_start_if_unbusy_(options.only_start_if_unbusy),
      stop_time_(options.stop_time),
      cancel_on_shutdown_(options.cancel_on_shutdown),
      pausable_(options.pausable),
      cancellable_(options.cancellable),
      next_pause_(GetUptime() + 10),
      next_bigger_pause_(GetUptime() + 100),
      next_longer_pause_(GetUptime() + 1000) {}

void JobKey::Begin() {
    Lock lock(lock_);
    begun_ = true;
}

bool JobKey::CanBegin() {
    if (IsCancelled()) return false;
    TarvelController* controller = TG::controller;
    return !(only_start_if_unbusy_ && controller && controller->SystemBusy());
}

void JobKey::Cancel(std::optional<double> seconds) {
    Lock lock(lock_);
    if (seconds) {
        cancel_time_ = GetUptime() + *seconds;
    } else {
        DoCancel();
    }
}

void JobKey::Finish(std::optional<double> seconds) {
    Lock lock(lock_);
    if (seconds) {
        finish_time_ = GetUptime() + *seconds;
    } else {
        DoFinish();
    }
}

void JobKey::Delete(std::optional<double> seconds) {
    Lock lock(lock_);
    deletion_time_ = GetUptime() + seconds.value_or(0);
}

void JobKey::PausePlay() {
    Lock lock(lock_);
    paused_ = !paused_;
    changed_.NotifyAll();
}

void JobKey::SetCancellable(bool cancellable) {
    Lock lock(lock_);
    cancellable_ = cancellable;
}

void JobKey::SetPausable(bool pausable) {
    Lock lock(lock_);
    pausable_ = pausable;
}

void JobKey::DoCancel() {
    cancelled_ = true;
    DoFinish();
}

void JobKey::DoFinish() {
    done_ = true;
    changed_.NotifyAll();
}

void JobKey::TestEnds() {
    if (!cancelled_) {
        TarvelController* controller = TG::controller;
        bool should_stop =
            controller ? controller->ShouldStopThisWork(maintenance_mode_, stop_time_) : TimeHasPassed(stop_time_);
        if (should_stop || HasPassed(cancel_time_) || (cancel_on_shutdown_ && IsThreadShuttingDown())) DoCancel();
    }
    if (!done_ && HasPassed(finish_time_)) DoFinish();
    if (!deleted_ && HasPassed(deletion_time_)) {
        deleted_ = true;
        DoFinish();
    }
}

bool JobKey::IsBegun() {
    Lock lock(lock_);
    TestEnds();
    return begun_;
}

bool JobKey::IsCancelled() {
    Lock lock(lock_);
    TestEnds();
    return cancelled_;
}

bool JobKey::IsDeleted() {
    Lock lock(lock_);
    TestEnds();
    return deleted_;
}

bool JobKey::IsDone() {
    Lock lock(lock_);
    TestEnds();
    return done_;
}

bool JobKey::IsCancellable() {
    Lock lock(lock_);
    TestEnds();
    return cancellable_ && !done_;
}

bool JobKey::IsPausable() {
    Lock lock(lock_);
    TestEnds();
    return pausable_ && !done_;
}

bool JobKey::IsPaused() {
    Lock lock(lock_);
    TestEnds();
    return paused_ && !done_;
}

bool JobKey::IsWorking() {
    Lock lock(lock_);
    TestEnds();
    return begun_ && !done_;
}

void JobKey::DoPause(double seconds) {
    // Every end of the job ends the pause, also those that nobody announces.
    Lock lock(lock_);
    double end = GetNowPrecise() + seconds;
    for (double left = seconds; left > 0 && !done_; left = end - GetNowPrecise()) {
        changed_.WaitFor(lock_, std::min(left, 0.1));
        TestEnds();
    }
}

bool JobKey::WaitIfNeeded() {
    double pause = 0;
    {
        Lock lock(lock_);
        const double now = GetUptime();
        if (now > next_pause_) {
            pause = 0.1;
            next_pause_ = now + 10;
            if (now > next_bigger_pause_) {
                pause += 1;
                next_bigger_pause_ = now + 100;
                if (now > next_longer_pause_) {
                    pause += 10;
                    next_longer_pause_ = now + 1000;
                }
            }
        }
    }
    if (pause > 0) DoPause(pause);

    Lock lock(lock_);
    TestEnds();
    while (paused_ && !done_) {
        changed_.WaitFor(lock_, 0.5);  // the ends that nobody announces
        TestEnds();
    }
    return cancelled_;
}

bool JobKey::WaitUntilDone(double seconds) {
    Lock lock(lock_);
    double end = GetNowPrecise() + seconds;
    TestEnds();
    while (!done_) {
        double left = end - GetNowPrecise();
        if (left <= 0) return false;
        changed_.WaitFor(lock_, std::min(left, 0.5));
        TestEnds();
    }
    return true;
}

void JobKey::SetVariable(const void* variable, std::shared_ptr<const void> value) {
    Lock lock(lock_);
    if (value) {
        variables_[variable] = std::move(value);
    } else {
        variables_.erase(variable);
    }
}

std::shared_ptr<const void> JobKey::GetVariable(const void* variable) const {
    Lock lock(lock_);
    auto at = variables_.find(variable);
    return at == variables_.end() ? nullptr : at->second;
}

void JobKey::AddURL(std::string url) {
    Lock lock(lock_);
    urls_.push_back(std::move(url));
}

std::vector<std::string> JobKey::GetURLs() const {
    Lock lock(lock_);
    return urls_;
}

int64_t JobKey::TimeRunning() const {
    return GetNow() - static_cast<int64_t>(creation_time_);
}

std::string JobKey::ToString() const {
    std::string result;
    for (const auto* variable : {&popup_title, &popup_text_1, &popup_text_2, &popup_traceback}) {
        auto text = GetIfHasVariable(*variable);
        if (!text || text->empty()) continue;
        if (!result.empty()) result += '\n';
        result += *text;
    }
    return result;
}

}  // namespace tarvel::client
