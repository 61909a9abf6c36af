#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "client/gui/widgets/toolkit/WindowHelpers.h"

namespace tarvel::client {

// The part of ThreadToGUIUpdater that does not depend on the argument types.
class LatestGUICall {
public:
    explicit LatestGUICall(wxWindow* window);

    void Post(std::function<void()> call) const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

// Lets a worker update a window as often as it likes: at most one GUI call is pending, and it gets the latest
// arguments. Made on the GUI thread. Update is thread-safe, and copies of the updater may outlive the window:
//
//     ThreadToGUIUpdater<std::string> status{this, [this](const std::string& text) { status_->SetText(text); }};
//     workers.CallToThread("…", [status] { status.Update("working"); });
template <class... Arguments>
class ThreadToGUIUpdater {
public:
    using Callback = std::function<void(const Arguments&...)>;

    ThreadToGUIUpdater(wxWindow* window, Callback callback) : latest_(window) {
        auto owned = std::make_shared<Callback>(std::move(callback));
        callback_ = owned;
        KeepWithWindow(window, std::move(owned));
    }

    // A worker pauses briefly at every 1000th update that the GUI thread has not caught up with.
    void Update(Arguments... arguments) const {
        latest_.Post([callback = callback_, ... arguments = std::move(arguments)] {
            if (auto alive = callback.lock()) (*alive)(arguments...);
        });
    }

private:
    LatestGUICall latest_;
    std::weak_ptr<Callback> callback_;
};

}  // namespace tarvel::client
