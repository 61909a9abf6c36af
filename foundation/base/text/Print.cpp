#include "foundation/base/text/Print.h"

#include <iostream>
#include <sys/resource.h>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel {

namespace {

struct Hooks {
    ShowHooks show;
    std::function<void(std::string_view, std::string_view)> profile;
    std::shared_ptr<PrintTarget> target;
};

Mutex hooks_lock;
Hooks hooks GUARDED_BY(hooks_lock);

// A copy, since a hook may itself print or set hooks.
template <typename Hook>
Hook GetHook(Hook Hooks::* hook) {
    Lock lock(hooks_lock);
    return hooks.*hook;
}

template <typename Hook>
void SetHook(Hook Hooks::* hook, Hook value) {
    Lock lock(hooks_lock);
    std::swap(hooks.*hook, value);  // the old one goes after the lock
}

// Whoever reports an error must not meet another one: threads end by it.
template <typename Hook, typename Message>
bool TryHook(const Hook& hook, const Message& message) {
    try {
        if (hook) hook(message);
        return hook != nullptr;
    } catch (...) {
        return false;
    }
}

bool IsShutdown(const std::exception_ptr& error) {
    try {
        if (error) std::rethrow_exception(error);
    } catch (const ShutdownException&) {
        return true;
    } catch (...) {
    }
    return false;
}

std::string DescribeUsage(double seconds, const rusage& before, const rusage& after) {
    auto milliseconds = [](timeval start, timeval end) {
        return (end.tv_sec - start.tv_sec) * 1000 + (end.tv_usec - start.tv_usec) / 1000;
    };
    std::string text = "Stats\n\n";
    auto add = [&text](const char* name, int64_t value) { text += fmt::format("{}{}\n", name, ToHumanInt(value)); };
    add("milliseconds:                  ", static_cast<int64_t>(seconds * 1000));
    add("  of the processor:            ", milliseconds(before.ru_utime, after.ru_utime));
    add("  of the system for it:        ", milliseconds(before.ru_stime, after.ru_stime));
    add("waits:                         ", after.ru_nvcsw - before.ru_nvcsw);
    add("times that others had a turn:  ", after.ru_nivcsw - before.ru_nivcsw);
    add("page faults:                   ", after.ru_minflt - before.ru_minflt);
    add("page faults that read a disk:  ", after.ru_majflt - before.ru_majflt);
    return text;
}

}  // namespace

void Print(std::string_view text) {
    std::string line(text);
    line += '\n';
    if (auto target = GetHook(&Hooks::target)) {
        target->write(line);
    } else {
        std::cout << line;
    }
}

void DebugPrint(std::string_view text) {
    Print(text);
    FlushPrinted();
}

void FlushPrinted() {
    std::cout.flush();
    if (auto target = GetHook(&Hooks::target)) target->flush();
}

void PrintException(std::exception_ptr error) {
    if (IsShutdown(error)) return;
    Print("");
    DebugPrint("Exception:\n" + DescribeError(error).trace);
}

void ShowText(std::string_view text) {
    if (!TryHook(GetHook(&Hooks::show).show_text, text)) Print(text);
}

void ShowException(std::exception_ptr error) {
    if (TryHook(GetHook(&Hooks::show).show_exception, error) || IsShutdown(error)) return;
    PrintException(error);
    Sleep(1);
}

void SetShowHooks(ShowHooks new_hooks) {
    SetHook(&Hooks::show, std::move(new_hooks));
}

void Profile(std::string_view summary, const std::function<void()>& code, double minimum) {
    rusage before, after;
    getrusage(RUSAGE_THREAD, &before);
    double start = GetNowPrecise();
    code();
    double seconds = GetNowPrecise() - start;
    getrusage(RUSAGE_THREAD, &after);

    std::string text(summary), details;
    if (seconds * 1000 > minimum) {
        details = DescribeUsage(seconds, before, after);
    } else {
        text += fmt::format(" - It took {}.", TimeDeltaToPrettyTimeDelta(seconds));
    }
    auto hook = GetHook(&Hooks::profile);
    hook ? hook(text, details) : Print(details.empty() ? text : fmt::format("{}\n\n{}", text, details));
}

void SetProfileHook(std::function<void(std::string_view, std::string_view)> hook) {
    SetHook(&Hooks::profile, std::move(hook));
}

void SetPrintTarget(std::shared_ptr<PrintTarget> target) {
    SetHook(&Hooks::target, std::move(target));
}

}  // namespace tarvel
