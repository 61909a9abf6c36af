#include "foundation/base/Print.h"

#include <iostream>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"

namespace tarvel {

namespace {

Mutex hooks_lock;
ShowHooks hooks GUARDED_BY(hooks_lock);

bool IsShutdown(const std::exception_ptr& error) {
    try {
        if (error) std::rethrow_exception(error);
    } catch (const ShutdownException&) {
        return true;
    } catch (...) {
    }
    return false;
}

}  // namespace

void Print(std::string_view text) {
    std::string line(text);
    line += '\n';
    std::cout << line;
}

void DebugPrint(std::string_view text) {
    Print(text);
    std::cout.flush();
}

void PrintException(std::exception_ptr error, bool wait) {
    if (IsShutdown(error)) return;
    DebugPrint("\nException:\n" + DescribeError(error).trace);
    if (wait) Sleep(1);
}

void ShowText(std::string_view text) {
    std::function<void(std::string_view)> hook;
    {
        Lock lock(hooks_lock);
        hook = hooks.show_text;
    }
    hook ? hook(text) : Print(text);
}

void ShowException(std::exception_ptr error) {
    std::function<void(std::exception_ptr)> hook;
    {
        Lock lock(hooks_lock);
        hook = hooks.show_exception;
    }
    hook ? hook(error) : PrintException(error);
}

void SetShowHooks(ShowHooks new_hooks) {
    Lock lock(hooks_lock);
    hooks = std::move(new_hooks);
}

}  // namespace tarvel
