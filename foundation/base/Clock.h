#pragma once

#include <cstdint>
#include <limits>
#include <optional>

namespace tarvel {

// The one source of time and the one sleep, so that a test can let a month pass.
class Clock {
public:
    virtual ~Clock() = default;
    virtual double Now() const;      // seconds since the epoch
    virtual double Precise() const;  // monotonic seconds from an arbitrary start; only for durations and deadlines
    virtual double Uptime() const;
    virtual void Sleep(double seconds);
};

// Replaces the clock of the whole process while it lives. For tests, before other threads run.
class ScopedClock {
public:
    explicit ScopedClock(Clock& clock);
    ~ScopedClock();
    ScopedClock(const ScopedClock&) = delete;
    ScopedClock& operator=(const ScopedClock&) = delete;

private:
    Clock* previous_;
};

int64_t GetNow();        // whole seconds since the epoch, truncated
double GetNowFloat();    // the same with its fraction
double GetNowPrecise();  // monotonic; only to measure durations and deadlines
// Seconds since the machine started, with those that it slept. Whatever recurs or waits within one run of the program
// is timed by this: the system's time may be set back, and what waits for it would then wait that much longer.
double GetUptime();
inline constexpr double LONG_AGO = -std::numeric_limits<double>::infinity();  // an uptime before all others
void Sleep(double seconds);

// The comparison is strict and in whole seconds, so a wait of N seconds takes up to N + 1. These return false for
// std::nullopt.
bool TimeHasPassed(std::optional<int64_t> timestamp);
bool TimeHasPassedFloat(std::optional<double> timestamp);
bool TimeHasPassedPrecise(std::optional<double> timestamp);

// Whether what recurs is due again, by the system's time. A last time that lies in the future was noted with a wrong
// clock, and puts nothing off.
bool IsDueAgain(int64_t last_time, int64_t period);

// Seconds to go, never below 0.
int64_t GetTimeDeltaUntilTime(int64_t timestamp);
double GetTimeDeltaUntilTimeFloat(double timestamp);

}  // namespace tarvel
