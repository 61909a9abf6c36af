#include "client/gui/widgets/controls/ThreadToGUIUpdater.h"

#include <wx/app.h>
#include <wx/thread.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

struct LatestGUICall::State {
    std::weak_ptr<const void> window;
    Mutex lock;
    std::function<void()> call GUARDED_BY(lock);  // set while a GUI call is pending
    int64_t count GUARDED_BY(lock) = 0;           // of updates since the last GUI call

    // The call runs without the lock: callers of Post may hold locks that it needs.
    void Run() {
        std::function<void()> latest;
        {
            Lock held(lock);
            latest = std::exchange(call, nullptr);
            count = 0;
        }
        try {
            latest();
        } catch (const ShutdownException&) {
        }
    }
};

LatestGUICall::LatestGUICall(wxWindow* window) : state_(std::make_shared<State>()) {
    state_->window = GetWindowToken(window);
}

void LatestGUICall::Post(std::function<void()> call) const {
    if (TG::view_shutdown || state_->window.expired()) return;
    bool was_pending, pause;
    {
        Lock lock(state_->lock);
        was_pending = std::exchange(state_->call, std::move(call)) != nullptr;
        pause = ++state_->count % 1000 == 0;
    }
    if (!was_pending) wxTheApp->CallAfter([state = state_] { state->Run(); });
    if (pause && !wxIsMainThread()) Sleep(0.25);
}

}  // namespace tarvel::client
