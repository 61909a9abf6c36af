#pragma once

#include "client/controller/GUIThread.h"
#include "foundation/runtime/threads/RepeatingJob.h"
#include "foundation/runtime/threads/SchedulableJob.h"

namespace tarvel::client {

// A job that works on the GUI thread, and ends with the window that it is for. Made by the controller's
// CallLaterWXSafe and CallRepeatingWXSafe.
template <class Job>
class WXAware : public Job {
public:
    // The GUI thread must outlive the job; the other arguments are those of the job.
    template <class... Arguments>
    WXAware(GUIThread& gui_thread, WindowToken window, Arguments&&... arguments)
        : Job(std::forward<Arguments>(arguments)...), gui_thread_(gui_thread), window_(std::move(window)) {}

    bool IsCancelled() const override { return window_.expired() || Job::IsCancelled(); }
    bool IsDead() const override { return window_.expired(); }

protected:
    void BootWorker(std::function<void()> work) override {
        gui_thread_.Post([window = window_, work = std::move(work)] {
            if (!window.expired()) work();
        });
    }

private:
    GUIThread& gui_thread_;
    const WindowToken window_;
};

using WXAwareJob = WXAware<SchedulableJob>;
using WXAwareRepeatingJob = WXAware<RepeatingJob>;

}  // namespace tarvel::client
