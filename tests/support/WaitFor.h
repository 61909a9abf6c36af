#pragma once

#include <functional>

namespace tarvel::test {

// Waits until the condition holds. Returns false if it still does not after these real seconds, whatever clock is set.
[[nodiscard]] bool WaitFor(const std::function<bool()>& condition, double seconds = 60);

// How this thread passes the time until WaitFor looks again: it sleeps, and in tests of windows it runs the event loop.
extern thread_local void (*pass_time)();

}  // namespace tarvel::test
