#pragma once

#include <exception>
#include <functional>
#include <string>
#include <string_view>

namespace tarvel {

// What the programs say. Everything printed reaches the console and, once the logger is open, the log.

void Print(std::string_view text);       // one line
void DebugPrint(std::string_view text);  // the same, at once on disk

// Logs kind, text and place of an error; nothing for ShutdownException. Waits a second when asked, so that a failing
// loop does not spin.
void PrintException(std::exception_ptr error = std::current_exception(), bool wait = true);

// Tell the user. Without a window these print; the client's popup messages take their place while they are there.
void ShowText(std::string_view text);
void ShowException(std::exception_ptr error = std::current_exception());

struct ShowHooks {
    std::function<void(std::string_view)> show_text;         // empty: Print
    std::function<void(std::exception_ptr)> show_exception;  // empty: PrintException
};
void SetShowHooks(ShowHooks hooks);

}  // namespace tarvel
