#include "foundation/runtime/threads/DAEMONWorker.h"

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/Print.h"

namespace tarvel {

DAEMONWorker::DAEMONWorker(std::string name, std::function<void()> function, Settings settings)
    : name_(std::move(name)), function_(std::move(function)), settings_(std::move(settings)) {}

DAEMONWorker::~DAEMONWorker() {
    shutdown();
    Join();
}

void DAEMONWorker::Start() {
    thread_ = StartThread(name_, record_, [this] {
        try {
            MainLoop();
        } catch (const ShutdownException&) {
        } catch (...) {
            ShowException();
        }
        ended_.Set();
    });
}

void DAEMONWorker::wake() {
    wake_.Set();
}

void DAEMONWorker::shutdown() {
    ShutdownThread(record_);
    wake_.Set();
}

void DAEMONWorker::Join() {
    if (thread_.joinable()) thread_.join();
}

void DAEMONWorker::MainLoop() {
    Wait(settings_.initial_wait);
    while (true) {
        SleepUnlessShuttingDown(settings_.pre_call_wait);
        while (!settings_.may_start()) SleepUnlessShuttingDown(1);
        CheckIfThreadShuttingDown();
        RunOnce();
        Wait(settings_.period);
    }
}

void DAEMONWorker::RunOnce() {
    if (TG::daemon_report_mode) ShowText(name_ + " doing a job.");
    working_ = true;
    ReportErrors(function_, [this] {
        ShowText(fmt::format("Daemon {} encountered an exception:", name_));
        ShowException();
    });
    working_ = false;
}

void DAEMONWorker::Wait(double seconds) {
    const double end = GetUptime() + seconds;
    // In steps of a minute, as a wait does not go on while the machine sleeps.
    for (double left = seconds; left > 0; left = end - GetUptime()) {
        bool woken = wake_.Wait(std::min(60.0, left));
        CheckIfThreadShuttingDown();
        if (woken) break;
    }
    wake_.Clear();
}

}  // namespace tarvel
