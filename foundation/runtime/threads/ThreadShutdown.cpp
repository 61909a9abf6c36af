#include "foundation/runtime/threads/ThreadShutdown.h"

#include <pthread.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/text/Print.h"

namespace tarvel {

namespace {

thread_local const ThreadRecord* this_thread = nullptr;

// One bell for all sleepers: shutdowns are rare, and a sleeper that is not meant goes back to sleep.
Mutex bell_lock;
Condition bell;

void Raise(std::atomic<bool>& flag) {
    {
        Lock lock(bell_lock);
        flag = true;
    }
    bell.NotifyAll();
}

}  // namespace

bool IsThreadShuttingDown() {
    bool ends_with_view = this_thread && this_thread->ends_with_view;
    if (ends_with_view ? TG::view_shutdown : TG::model_shutdown) return true;
    return this_thread && this_thread->shutting_down;
}

void CheckIfThreadShuttingDown() {
    if (IsThreadShuttingDown()) throw ShutdownException("Thread is shutting down!");
}

void SleepUnlessShuttingDown(double seconds) {
    double end = GetNowPrecise() + seconds;
    Lock lock(bell_lock);
    while (true) {
        CheckIfThreadShuttingDown();
        double left = end - GetNowPrecise();
        if (left <= 0) return;
        bell.WaitFor(bell_lock, std::min(left, 1.0));
    }
}

void ShutdownThread(ThreadRecord& thread) {
    Raise(thread.shutting_down);
}

void RaiseViewShutdown() {
    Raise(TG::view_shutdown);
}

void RaiseModelShutdown() {
    Raise(TG::model_shutdown);
}

std::thread StartThread(const std::string& name, ThreadRecord& record, std::function<void()> body) {
    return std::thread([name, &record, body = std::move(body)] {
        this_thread = &record;
        pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());  // the system takes no more
        try {
            body();
        } catch (const ShutdownException&) {
        } catch (...) {
            ShowException();
        }
    });
}

}  // namespace tarvel
