#pragma once

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <utility>

#include "foundation/base/Clock.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::client::bench {

inline void Await(const std::function<bool()>& condition) {
    if (!test::WaitFor(condition, 600)) throw std::runtime_error("The client did not get there.");
}

// Waits for the condition. Returns the longest that one pass of the event loop took until then, in milliseconds.
inline double MeasureLongestStall(const std::function<bool()>& condition) {
    double longest = 0, last = GetNowPrecise();
    Await([&] {
        const double now = GetNowPrecise();
        longest = std::max(longest, now - std::exchange(last, now));
        return condition();
    });
    return 1000 * longest;
}

}  // namespace tarvel::client::bench
