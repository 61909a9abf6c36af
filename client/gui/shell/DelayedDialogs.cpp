#include "client/gui/shell/DelayedDialogs.h"

#include "client/core/jobs/JobKey.h"
#include "client/gui/shell/FrameGUI.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

Mutex delayed_dialog_lock;  // only workers take it

void WaitUntilStopped(Publisher& publisher, const EditedDaemon& daemon) {
    if (!daemon.running) return;
    auto popup = std::make_shared<JobKey>();
    popup->SetVariable(popup_text_1, daemon.waiting_text);
    publisher.pub(topic::message, popup);
    ScopeExit remove_popup([&] { popup->Delete(); });
    while (daemon.running) SleepUnlessShuttingDown(0.1);
}

}  // namespace

void RunDelayedDialog(FrameGUI& frame, const EditedDaemon& daemon, std::function<void(const WindowToken&)> command) {
    auto run = [&publisher = frame.context().publisher(), daemon, command = std::move(command),
                window = frame.tasks().token()] {
        Lock lock(delayed_dialog_lock);
        ScopeExit wake_daemon([&] { publisher.pub(daemon.notice); });
        DaemonHold hold(daemon.work);
        WaitUntilStopped(publisher, daemon);
        try {
            command(window);
        } catch (const WXDeadWindowException&) {
            // The client is closing.
        }
    };
    frame.context().workers().CallToThread("delayed dialog", std::move(run));
}

}  // namespace tarvel::client
