#include "foundation/base/Clock.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <ctime>
#include <thread>

namespace tarvel {

double Clock::Now() const {
    return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
}

double Clock::Precise() const {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

double Clock::Uptime() const {
#ifdef CLOCK_BOOTTIME
    timespec time{};
    clock_gettime(CLOCK_BOOTTIME, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
#else
    return Precise();
#endif
}

void Clock::Sleep(double seconds) {
    if (seconds > 0) std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
}

namespace {

// Function-local, so that a static object of another file may ask for the time while the program loads.
std::atomic<Clock*>& CurrentClock() {
    static Clock system_clock;
    static std::atomic<Clock*> current{&system_clock};
    return current;
}

}  // namespace

ScopedClock::ScopedClock(Clock& clock) : previous_(CurrentClock().exchange(&clock)) {}

ScopedClock::~ScopedClock() {
    CurrentClock().store(previous_);
}

int64_t GetNow() {
    return static_cast<int64_t>(GetNowFloat());
}

double GetNowFloat() {
    return CurrentClock().load()->Now();
}

double GetNowPrecise() {
    return CurrentClock().load()->Precise();
}

double GetUptime() {
    return CurrentClock().load()->Uptime();
}

void Sleep(double seconds) {
    CurrentClock().load()->Sleep(seconds);
}

bool TimeHasPassed(std::optional<int64_t> timestamp) {
    return timestamp && GetNow() > *timestamp;
}

bool TimeHasPassedFloat(std::optional<double> timestamp) {
    return timestamp && GetNowFloat() > *timestamp;
}

bool TimeHasPassedPrecise(std::optional<double> timestamp) {
    return timestamp && GetNowPrecise() > *timestamp;
}

bool IsDueAgain(int64_t last_time, int64_t period) {
    return last_time > GetNow() || TimeHasPassed(last_time + period);
}

int64_t GetTimeDeltaUntilTime(int64_t timestamp) {
    return std::max<int64_t>(0, timestamp - GetNow());
}

double GetTimeDeltaUntilTimeFloat(double timestamp) {
    return std::max(0.0, timestamp - GetNowFloat());
}

}  // namespace tarvel
