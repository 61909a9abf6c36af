#include "client/gui/widgets/windows/WindowTasks.h"

#include <wx/app.h>
#include <wx/weakref.h>
#include <wx/window.h>

#include "client/controller/Controller.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "foundation/base/ReportErrors.h"

namespace tarvel::client {

namespace {

// A frame's Destroy takes effect only at the next idle time; until then its windows look alive.
bool IsAlive(const std::weak_ptr<wxWindow* const>& token) {
    auto window = token.lock();
    return window && !(*window)->IsBeingDeleted() &&
           !(wxTheApp && wxTheApp->IsScheduledForDestruction(wxGetTopLevelParent(*window)));
}

// Whether the program or the window ended before the work, which is no failure.
bool IsAbandoned(const std::exception_ptr& error) {
    try {
        std::rethrow_exception(error);
    } catch (const ShutdownException&) {
        return true;
    } catch (const WXDeadWindowException&) {
        return true;
    } catch (...) {
        return false;
    }
}

// The callbacks of one Run. They may own toolkit objects, so the GUI thread keeps and destroys them; the worker knows
// only their id.
struct Continuation {
    std::weak_ptr<wxWindow* const> token;
    std::function<void()> then;
    WindowTasks::RunOptions options;
    std::vector<wxWeakRef<wxWindow>> disabled;
};
std::map<uint64_t, Continuation>& GetContinuations() {
    static auto* continuations = new std::map<uint64_t, Continuation>;  // never destroyed: the toolkit ends earlier
    return *continuations;
}

void Finish(uint64_t id, const std::exception_ptr& error) {
    Continuation continuation = std::move(GetContinuations().extract(id).mapped());
    if (error && IsAbandoned(error)) return;
    if (!IsAlive(continuation.token)) {
        if (error) ShowException(error);
        return;
    }
    for (const auto& window : continuation.disabled) {
        if (window) window->Enable();
    }
    if (continuation.options.finally) continuation.options.finally();
    if (!error) {
        if (continuation.then && IsAlive(continuation.token)) continuation.then();
    } else if (continuation.options.on_error && IsAlive(continuation.token)) {
        continuation.options.on_error(error);
    } else {
        wxWindow* const window = IsAlive(continuation.token) ? *continuation.token.lock() : nullptr;
        ReportErrors([&] { RunUnlessVetoed(window, [&] { std::rethrow_exception(error); }); });
    }
}

}  // namespace

void WindowTasks::Poster::operator()(std::function<void()> callback) const {
    gui_thread_->Post([token = token_, callback = std::move(callback)] {
        if (IsAlive(token)) callback();
    });
}

WindowTasks::WindowTasks(wxWindow* window) : token_(std::make_shared<wxWindow* const>(window)) {}

WindowTasks::Poster WindowTasks::GetPoster() const {
    return {GUIContext::Current().gui_thread(), token_};
}

void WindowTasks::Start(std::string name, std::function<void()> work, std::function<void()> then, RunOptions options) {
    static uint64_t last_id = 0;
    GUIContext& context = GUIContext::Current();
    auto call = [&gui_thread = context.gui_thread(), id = ++last_id, work = std::move(work)]() mutable {
        std::exception_ptr error;
        try {
            work();
        } catch (...) {
            error = std::current_exception();
        }
        work = nullptr;
        gui_thread.Post([id, error = std::move(error)] { Finish(id, error); });
    };
    try {
        if (options.long_running)
            context.workers().CallToThreadLongRunning(std::move(name), std::move(call));
        else
            context.workers().CallToThread(std::move(name), std::move(call));
    } catch (const ShutdownException&) {
        return;
    }
    Continuation& continuation = GetContinuations()[last_id] = {token_, std::move(then), std::move(options), {}};
    for (wxWindow* window : continuation.options.disable) {
        window->Disable();
        continuation.disabled.emplace_back(window);
    }
}

std::shared_ptr<SchedulableJob> WindowTasks::CallLater(double delay, std::string name, std::function<void()> callback) {
    return GUIContext::Current().controller().CallLaterWXSafe(token_, delay, std::move(name), std::move(callback));
}

std::shared_ptr<RepeatingJob> WindowTasks::CallRepeating(double initial_delay, double period, std::string name,
                                                         std::function<void()> callback) {
    return GUIContext::Current().controller().CallRepeatingWXSafe(token_, initial_delay, period, std::move(name),
                                                                  std::move(callback));
}

}  // namespace tarvel::client
