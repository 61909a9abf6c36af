#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <thread>
#include <type_traits>
#include <utility>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

class ClientGUI;

// Stands for a window that may close at any time: the window holds a shared_ptr for as long as it lives, and only the
// GUI thread lets go of it.
using WindowToken = std::weak_ptr<const void>;

// How other threads have something done on the GUI thread, where all windows are. Made there, by the controller.
class GUIThread {
public:
    explicit GUIThread(ClientGUI& gui);

    // Queues the callback and returns at once. An exception from it is shown to the user.
    void Post(std::function<void()> call);

    // Waits for the call and passes on what it returns or throws. On the GUI thread it runs at once.
    //
    // Throws ShutdownException when the program ends first, and then the call may still be running: it must own all
    // that it uses, so it captures no reference to the caller's variables.
    template <class Function>
    auto CallBlocking(Function function) {
        using Result = std::invoke_result_t<Function&>;
        if constexpr (std::is_void_v<Result>) {
            Run(std::move(function));
        } else {
            auto result = std::make_shared<std::optional<Result>>();
            Run([result, function = std::move(function)]() mutable { result->emplace(function()); });
            return std::move(**result);
        }
    }
    // The same, but throws WXDeadWindowException if the window has closed before the call runs.
    template <class Function>
    auto CallBlocking(WindowToken window, Function function) {
        return CallBlocking([window = std::move(window), function = std::move(function)]() mutable {
            if (window.expired())
                throw WXDeadWindowException("Parent Window was destroyed before wx command was called!");
            return function();
        });
    }

    // Throws ShutdownException as soon as Close is called.
    void SleepUnlessClosed(double seconds);

    // Call it when the GUI thread stops serving calls. It ends every wait and rejects new calls.
    void Close();

private:
    struct Calls;
    void Run(std::function<void()> work);

    ClientGUI& gui_;
    const std::thread::id thread_;
    const std::shared_ptr<Calls> calls_;  // shared with what is posted
};

}  // namespace tarvel::client
