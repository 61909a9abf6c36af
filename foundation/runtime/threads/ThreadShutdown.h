#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <thread>

namespace tarvel {

// How a thread learns that it should end. Daemons and pool workers end when the view shuts down, all other threads when
// the model does, and each of them when it is told to by itself.

// What others tell one thread. Owned by the class that runs the thread; must outlive it.
struct ThreadRecord {
    const bool ends_with_view;
    std::atomic<bool> shutting_down{false};
};

// Long-running work in any thread calls these between its steps.
bool IsThreadShuttingDown();
void CheckIfThreadShuttingDown();  // throws ShutdownException "Thread is shutting down!"

// Sleeps, and throws ShutdownException as soon as the calling thread is shutting down. Where a test has stopped the
// clock, this lasts until the test moves it.
void SleepUnlessShuttingDown(double seconds);

// Tells a thread to end. A thread that waits for anything but SleepUnlessShuttingDown must also be woken.
void ShutdownThread(ThreadRecord& thread);

// Raise the flags TG::view_shutdown and TG::model_shutdown and wake the sleepers.
void RaiseViewShutdown();
void RaiseModelShutdown();

// Starts a thread with a name and a record. Nothing that its body throws leaves it: a ShutdownException ends it
// quietly, anything else is shown.
std::thread StartThread(const std::string& name, ThreadRecord& record, std::function<void()> body);

}  // namespace tarvel
