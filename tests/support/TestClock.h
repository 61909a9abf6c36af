#pragma once

#include <atomic>

#include "foundation/base/Clock.h"

namespace tarvel::test {

// While it lives, time stands still unless the test moves it. Sleeping moves it too. Make it before other threads run.
class TestClock : public Clock {
public:
    explicit TestClock(double now = 1'600'000'000) : now_(now), scoped_(*this) {}

    double Now() const override { return now_ + error_; }
    double Precise() const override { return now_; }
    double Uptime() const override { return now_; }
    void Sleep(double seconds) override { Advance(seconds); }

    void Set(double now) { now_ = now; }
    void Advance(double seconds) { now_ = now_ + seconds; }
    // Shows a wrong time, as when the system's clock was set wrongly.
    void SetError(double seconds) { error_ = seconds; }

private:
    std::atomic<double> now_;
    std::atomic<double> error_ = 0;
    ScopedClock scoped_;
};

}  // namespace tarvel::test
