#pragma once

#include "foundation/base/Clock.h"

namespace tarvel {

// Lets long loops give up the processor briefly every now and then: call Pause once for each item.
class BigJobPauser {
public:
    explicit BigJobPauser(double period = 10, double wait = 0.1)
        : period_(period), wait_(wait), next_pause_(GetNowPrecise() + period) {}

    void Pause() {
        if (!TimeHasPassedPrecise(next_pause_)) return;
        Sleep(wait_);
        next_pause_ = GetNowPrecise() + period_;
    }

private:
    double period_;
    double wait_;
    double next_pause_;
};

}  // namespace tarvel
