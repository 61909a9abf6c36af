#include "client/controller/GUIThread.h"

#include "client/controller/ClientGUI.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

struct GUIThread::Calls {
    Mutex lock;
    Condition changed;  // of a call's state, or closed
    bool closed GUARDED_BY(lock) = false;
};

namespace {

struct Call {
    std::function<void()> work;
    std::exception_ptr error;
    bool done = false;  // guarded by the lock of Calls
};

void ReportError() {
    try {
        throw;
    } catch (const WXDeadWindowException&) {
    } catch (const InsufficientCredentialsException&) {
    } catch (const ShutdownException&) {
    } catch (...) {
        Print("CallBlockingToWX just caught this error:");
        DebugPrint(DescribeError().trace);
    }
}

}  // namespace

GUIThread::GUIThread(ClientGUI& gui)
    : gui_(gui), thread_(std::this_thread::get_id()), calls_(std::make_shared<Calls>()) {}

void GUIThread::Post(std::function<void()> call) {
    gui_.Post([call = std::move(call)] {
        try {
            call();
        } catch (...) {
            ShowException();
        }
    });
}

void GUIThread::Run(std::function<void()> work) {
    if (std::this_thread::get_id() == thread_) return work();

    auto call = std::make_shared<Call>(std::move(work));
    gui_.Post([call, calls = calls_] {
        {
            Lock lock(calls->lock);
            if (calls->closed) return;  // nobody waits any more
        }
        try {
            call->work();
        } catch (...) {
            call->error = std::current_exception();
            ReportError();
        }
        call->work = nullptr;  // what it holds may belong to the GUI thread
        Lock lock(calls->lock);
        call->done = true;
        calls->changed.NotifyAll();
    });

    {
        Lock lock(calls_->lock);
        while (!call->done && !calls_->closed) calls_->changed.Wait(calls_->lock);
        if (!call->done) throw ShutdownException("Application is shutting down!");
    }
    if (call->error) std::rethrow_exception(call->error);
}

void GUIThread::SleepUnlessClosed(double seconds) {
    const double end = GetNowPrecise() + seconds;
    Lock lock(calls_->lock);
    while (!calls_->closed) {
        const double left = end - GetNowPrecise();
        if (left <= 0) return;
        calls_->changed.WaitFor(calls_->lock, left);
    }
    throw ShutdownException("Application is shutting down!");
}

void GUIThread::Close() {
    Lock lock(calls_->lock);
    calls_->closed = true;
    calls_->changed.NotifyAll();
}

}  // namespace tarvel::client
