#include "foundation/runtime/system/Launching.h"

#include <list>
#include <sys/eventfd.h>
#include <thread>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/FileDescriptor.h"
#include "foundation/runtime/system/Processes.h"

namespace tarvel {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view PLACEHOLDER = "%path%";
constexpr const char* OPENER = PLATFORM_OSX ? "open" : "xdg-open";

void ShowFailure(const std::string& command, const std::string& failure) {
    ShowText(fmt::format("Could not launch a file! Command used was:\n{}\n{}", command, failure));
}

void Launch(const std::vector<std::string>& arguments, int stop_descriptor) {
    std::string failure;
    try {
        auto exit_code = RunDetached(arguments, stop_descriptor);
        // The desktop's opener says by its exit code that it has no program for a file. Those of other programs may
        // mean anything.
        if (exit_code.value_or(0) != 0 && arguments.front() == OPENER) {
            failure = fmt::format("It ended with code {}.", *exit_code);
        }
    } catch (const std::exception&) {
        failure = DescribeError().trace;
    }
    if (failure.empty()) return;
    std::string command;
    for (const auto& argument : arguments) command += (command.empty() ? "" : " ") + argument;
    ShowFailure(command, failure);
}

// The threads that wait for launched programs.
class Launches {
public:
    ~Launches() { Finish(); }

    void Start(std::vector<std::string> arguments) {
        Lock lock(lock_);
        if (finished_) return;
        waits_.remove_if([](Wait& wait) {
            if (!wait.ended) return false;
            wait.thread.join();
            return true;
        });
        Wait& wait = waits_.emplace_back();
        wait.thread = std::thread([this, &wait, arguments = std::move(arguments)] {
            Launch(arguments, stop_.get());
            wait.ended = true;
        });
    }

    void Finish() {
        std::list<Wait> waits;
        {
            Lock lock(lock_);
            finished_ = true;
            waits.swap(waits_);
        }
        eventfd_write(stop_.get(), 1);
        for (auto& wait : waits) wait.thread.join();
    }

private:
    struct Wait {
        std::thread thread;
        std::atomic<bool> ended{false};
    };

    FileDescriptor stop_{eventfd(0, EFD_CLOEXEC)};
    Mutex lock_;
    bool finished_ GUARDED_BY(lock_) = false;
    std::list<Wait> waits_ GUARDED_BY(lock_);
};

Launches& GetLaunches() {
    static Launches launches;
    return launches;
}

void LaunchTemplate(const std::optional<std::string>& command_template, const fs::path& path) {
    std::string command = command_template.value_or(GetDefaultLaunchPath());
    try {
        GetLaunches().Start(SplitLaunchCommand(command, path));
    } catch (const ParseException& error) {
        ShowFailure(command, error.what());
    }
}

}  // namespace

void LaunchFile(const fs::path& path, const std::optional<std::string>& command_template) {
    LaunchTemplate(command_template, fs::absolute(path));
}

void LaunchURL(const std::string& url, const std::optional<std::string>& command_template) {
    LaunchTemplate(command_template, url);
}

void LaunchDirectory(const fs::path& path) {
    GetLaunches().Start({OPENER, fs::absolute(path)});
}

void OpenFileLocation(const fs::path& path) {
    if (PLATFORM_LINUX) throw TarvelException("Linux cannot open file locations!");
    GetLaunches().Start({OPENER, "-R", fs::absolute(path)});
}

std::string GetDefaultLaunchPath() {
    return fmt::format("{} \"{}\"", OPENER, PLACEHOLDER);
}

std::vector<std::string> SplitLaunchCommand(std::string_view command_template, const fs::path& path) {
    std::vector<std::string> arguments;
    char quote = 0;
    bool in_argument = false;
    for (size_t at = 0; at < command_template.size(); ++at) {
        char letter = command_template[at];
        if (!quote && strchr(" \t\r\n", letter)) {
            in_argument = false;
            continue;
        }
        if (!in_argument) arguments.emplace_back();
        in_argument = true;
        if (letter == quote) {
            quote = 0;
        } else if (!quote && (letter == '"' || letter == '\'')) {
            quote = letter;
        } else if (letter == '\\' && quote != '\'' && at + 1 < command_template.size() &&
                   (!quote || strchr("\"\\", command_template[at + 1]))) {
            arguments.back() += command_template[++at];
        } else {
            arguments.back() += letter;
        }
    }
    if (quote) throw ParseException("A quote is not closed.");

    const bool has_placeholder = command_template.find(PLACEHOLDER) != std::string_view::npos;
    for (auto& argument : arguments) {
        for (size_t at = 0; (at = argument.find(PLACEHOLDER, at)) != std::string::npos; at += path.string().size()) {
            argument.replace(at, PLACEHOLDER.size(), path.string());
        }
    }
    if (!has_placeholder && !arguments.empty()) arguments.push_back(path);
    return arguments;
}

void FinishLaunching() {
    GetLaunches().Finish();
}

}  // namespace tarvel
