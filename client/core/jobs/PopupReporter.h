#pragma once

#include <exception>
#include <functional>
#include <string>
#include <string_view>

#include "client/core/jobs/JobKey.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

// Stands on the messages that a PopupReporter makes. Unlike those of a job they never change, so the same one need not
// be shown twice.
inline constexpr JobVariable<bool> popup_text_mergable{"popup_text_mergable"};

// While one lives, texts and errors that any thread shows reach the user as popup messages, beside the log. The window
// that shows these owns one; before that, one belongs to whoever keeps them for it. Of two, the newer one counts.
class PopupReporter {
public:
    // Called on the GUI thread. The publisher must outlive it.
    explicit PopupReporter(Publisher& publisher);
    ~PopupReporter();
    PopupReporter(const PopupReporter&) = delete;
    PopupReporter& operator=(const PopupReporter&) = delete;
};

// These are the hooks that PopupReporter installs. They ignore ShutdownException.
void ShowTextClient(Publisher& publisher, std::string_view text);
void ShowExceptionClient(Publisher& publisher, std::exception_ptr error = std::current_exception());

// An error while the program exits, when no popup is left to show it: logs it, and shows a box with what to do and one
// with the details. Without the function it only logs.
using ShowAndWait = std::function<void(const std::string& title, const std::string& text)>;
void ReportShutdownException(const ShowAndWait& show = {}, std::exception_ptr error = std::current_exception());

}  // namespace tarvel::client
