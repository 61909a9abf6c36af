#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace tarvel {

// What the programs say. Everything printed reaches the console and, once the logger is open, the log. Any thread may
// call all of these; lines stay whole.

void Print(std::string_view text);       // one line
void DebugPrint(std::string_view text);  // the same, and flushes
void FlushPrinted();

// Logs kind, text and place of an error; nothing for ShutdownException.
void PrintException(std::exception_ptr error = std::current_exception());

// Tell the user. Without a window these print; the client's popup messages take their place while they are there.
// ShowException then waits a second, so that a failing loop does not spin.
void ShowText(std::string_view text);
void ShowException(std::exception_ptr error = std::current_exception());

struct ShowHooks {
    std::function<void(std::string_view)> show_text;         // empty or failing: Print
    std::function<void(std::exception_ptr)> show_exception;  // empty or failing: PrintException
};
void SetShowHooks(ShowHooks hooks);

// Runs the code and measures it. What took longer than the minimum (in milliseconds) is reported with the processor
// time, waits and page faults of this thread, anything else with its duration only.
void Profile(std::string_view summary, const std::function<void()>& code, double minimum = 20);

// The hook receives the summary and details of each profile. Without a hook they are printed.
void SetProfileHook(std::function<void(std::string_view, std::string_view)> hook);

// Where printed text goes: the standard output, until the logger takes its place. Called by many threads.
class PrintTarget {
public:
    virtual ~PrintTarget() = default;
    virtual void write(std::string_view text) = 0;  // whole lines, with their line breaks
    virtual void flush() = 0;
};
void SetPrintTarget(std::shared_ptr<PrintTarget> target);  // none: the standard output

}  // namespace tarvel
