#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "client/controller/GUIThread.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/runtime/threads/Publisher.h"

class wxWindow;

namespace tarvel {
class RepeatingJob;
class SchedulableJob;
}  // namespace tarvel

namespace tarvel::client {

// Background work, timers and subscriptions of one window, none of which calls the window after it is destroyed. The
// window has one as a member and uses it on the GUI thread:
//
//     tasks_.Run("read notes", [&db = context_.db(), hash] { return db.Read(action::file_notes, hash); },
//                [this](std::string notes) { ShowNotes(notes); }, {.disable = {refresh_button_}});
//     tasks_.Subscribe(topic::notify_new_options, [this] { Refresh(); });
//
// The work runs on a worker and must not touch the window: it captures copies, never `this`. All other callbacks run on
// the GUI thread and may capture `this`.
class WindowTasks {
public:
    struct RunOptions {
        std::vector<wxWindow*> disable = {};  // until the work ends, however it ends
        std::function<void()> finally = {};   // runs when the work ends, before `then` or the error's report
        std::function<void(std::exception_ptr)> on_error = {};  // empty: shown as that of an event is
        bool long_running = false;  // for a loop that lives as long as the window; it must end on shutdown
    };

    // A copyable handle by which a worker reports to the window. Thread-safe.
    class Poster {
    public:
        // Queues the callback for the GUI thread. It is dropped if the window is gone by then.
        void operator()(std::function<void()> callback) const;
        // Waits for the function on the GUI thread, which may ask the user something, and returns its result. Throws
        // WXDeadWindowException if the window is gone. Run takes that for the end of its work, not for a failure.
        template <class Function>
        auto Ask(Function function) const {
            return gui_thread_->CallBlocking(token_, std::move(function));
        }
        bool IsWindowGone() const { return token_.expired(); }

    private:
        friend class WindowTasks;
        Poster(GUIThread& gui_thread, std::weak_ptr<wxWindow* const> token)
            : gui_thread_(&gui_thread), token_(std::move(token)) {}

        GUIThread* gui_thread_;
        std::weak_ptr<wxWindow* const> token_;
    };

    explicit WindowTasks(wxWindow* window);
    WindowTasks(const WindowTasks&) = delete;
    WindowTasks& operator=(const WindowTasks&) = delete;

    // Runs `work` on a worker, then `then` with its result, if the window still exists. An error is shown even if it
    // does not.
    template <class Work, class Then>
    void Run(std::string name, Work work, Then then, RunOptions options) {
        using Result = std::invoke_result_t<Work&>;
        if constexpr (std::is_void_v<Result>) {
            Start(std::move(name), std::move(work), std::move(then), std::move(options));
        } else {
            auto result = std::make_shared<std::optional<Result>>();
            Start(
                std::move(name), [result, work = std::move(work)]() mutable { result->emplace(work()); },
                [result, then = std::move(then)]() mutable { then(std::move(**result)); }, std::move(options));
        }
    }
    template <class Work, class Then>
    void Run(std::string name, Work work, Then then) {
        Run(std::move(name), std::move(work), std::move(then), RunOptions{});
    }

    // The callback takes the topic's arguments, or none.
    template <class... Arguments, class Callback>
    void Subscribe(const Topic<Arguments...>& topic, Callback callback) {
        GUIContext::Current().publisher().sub(topic, token(), std::move(callback));
    }

    void Post(std::function<void()> callback) const { GetPoster()(std::move(callback)); }  // after the current event
    Poster GetPoster() const;

    // The jobs end with the window; keep the result only to cancel or wake one.
    std::shared_ptr<SchedulableJob> CallLater(double delay, std::string name, std::function<void()> callback);
    std::shared_ptr<RepeatingJob> CallRepeating(double initial_delay, double period, std::string name,
                                                std::function<void()> callback);

    // Expires with the window. Test it after a modal dialog or a popup menu, during which the window may be destroyed.
    std::weak_ptr<const void> token() const { return token_; }

    // Ends all subscriptions, jobs and pending callbacks made so far, as if the window were destroyed.
    void CancelAll() { token_ = std::make_shared<wxWindow* const>(*token_); }

private:
    void Start(std::string name, std::function<void()> work, std::function<void()> then, RunOptions options);

    std::shared_ptr<wxWindow* const> token_;  // only the GUI thread locks it
};

}  // namespace tarvel::client
