#include "foundation/runtime/system/Processes.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <linux/close_range.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/FileDescriptor.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel {

namespace {

constexpr double ASK_PERIOD = 0.1;  // seconds between two questions whether a run was cancelled
constexpr size_t KEPT_ERRORS = 65536;

// Read while the program loads, as an update may move or delete the file later.
const std::string started_program = [] {
    std::error_code unknown;
    return std::filesystem::read_symlink("/proc/self/exe", unknown).string();
}();

std::string FindInSearchPath(const std::string& program, const std::vector<std::string>& environment) {
    if (program.find('/') != std::string::npos) return program;
    for (const auto& variable : environment) {
        if (!variable.starts_with("PATH=")) continue;
        for (auto folder : std::views::split(std::string_view(variable).substr(5), ':')) {
            std::filesystem::path path(std::string_view(folder.begin(), folder.end()));
            std::error_code ignored;
            path /= program;
            if (access(path.c_str(), X_OK) == 0 && std::filesystem::is_regular_file(path, ignored)) return path;
        }
    }
    throw FileMissingException(fmt::format("The program \"{}\" was not found!", program));
}

void Report(const std::vector<std::string>& arguments) {
    std::string text = "Starting:";
    for (const auto& argument : arguments) text += " " + argument;
    ShowText(fmt::format("{}\n{}", text, DescribeSubprocessEnv()));
}

std::vector<char*> Pointers(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (const auto& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

// What posix_spawn is told, freed at the end of the scope.
struct SpawnSettings {
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;

    explicit SpawnSettings(short group) {
        posix_spawn_file_actions_init(&actions);
        posix_spawnattr_init(&attributes);
        // The child starts with the signals as a shell would give them, whatever this process ignores or blocks.
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        posix_spawnattr_setsigmask(&attributes, &none);
        posix_spawnattr_setsigdefault(&attributes, &all);
        posix_spawnattr_setpgroup(&attributes, 0);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | group);
    }
    ~SpawnSettings() {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    SpawnSettings& operator=(const SpawnSettings&) = delete;
};

pid_t Spawn(const std::vector<std::string>& arguments, int output, int errors, short group) {
    if (arguments.empty()) throw FileMissingException("No program was given!");
    auto environment = GetSubprocessEnv();
    if (TG::subprocess_report_mode) Report(arguments);
    std::string program = FindInSearchPath(arguments.front(), environment);

    SpawnSettings settings(group);
    posix_spawn_file_actions_addopen(&settings.actions, 0, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&settings.actions, output, 1);
    posix_spawn_file_actions_adddup2(&settings.actions, errors, 2);
    // Libraries open files without close-on-exec; nothing of ours may stay open in a child.
    posix_spawn_file_actions_addclosefrom_np(&settings.actions, 3);

    pid_t pid = 0;
    int error = posix_spawn(&pid, program.c_str(), &settings.actions, &settings.attributes, Pointers(arguments).data(),
                            Pointers(environment).data());
    if (error) throw FileMissingException(fmt::format("\"{}\" could not be started: {}", program, strerror(error)));
    return pid;
}

std::pair<FileDescriptor, FileDescriptor> MakePipe() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw TarvelException(std::string("No pipe could be made: ") + strerror(errno));
    return {FileDescriptor(ends[0]), FileDescriptor(ends[1])};
}

// Can be polled for the end of a child; none before Linux 5.3.
FileDescriptor WatchProcess(pid_t pid) {
    return FileDescriptor(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
}

int Reap(pid_t pid) {
    int status = 0;
    while (waitpid(pid, &status, 0) < 0 && errno == EINTR) {
    }
    return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

bool HasProcessEnded(pid_t pid) {
    siginfo_t info = {};
    return waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid != 0;
}

int ToMilliseconds(double seconds) {
    return static_cast<int>(std::clamp(seconds, 0.0, 3600.0) * 1000) + 1;
}

// A child in a process group of its own with a pipe from each of its output streams. Its end wakes a poll, so that
// neither a child that closes its streams early nor a grandchild that keeps them open makes anybody wait.
class PipedProcess {
public:
    explicit PipedProcess(const std::vector<std::string>& arguments) {
        auto [output, output_end] = MakePipe();
        auto [errors, errors_end] = MakePipe();
        pid_ = Spawn(arguments, output_end.get(), errors_end.get(), POSIX_SPAWN_SETPGROUP);
        fcntl(output.get(), F_SETFL, O_NONBLOCK);
        fcntl(errors.get(), F_SETFL, O_NONBLOCK);
        output_ = std::move(output);
        errors_ = std::move(errors);
        ended_ = WatchProcess(pid_);
    }

    ~PipedProcess() { Kill(); }
    PipedProcess(const PipedProcess&) = delete;
    PipedProcess& operator=(const PipedProcess&) = delete;

    // The group goes before the child is reaped: only until then is its number surely not another's.
    std::optional<int> Kill() {
        if (pid_ == 0) return std::nullopt;
        kill(-pid_, SIGKILL);
        return Reap();
    }

    int Reap() { return tarvel::Reap(std::exchange(pid_, 0)); }

    bool HasEnded() const { return pid_ == 0 || HasProcessEnded(pid_); }

    // Waits until there may be something to read, or the child has ended.
    void Wait(double seconds) const {
        if (!ended_) seconds = std::min(seconds, ASK_PERIOD);  // kernels before 5.3
        pollfd waits[] = {{output_.get(), POLLIN, 0}, {errors_.get(), POLLIN, 0}, {ended_.get(), POLLIN, 0}};
        poll(waits, std::size(waits), ToMilliseconds(seconds));
    }

    // Reads what is there. Closes the stream at its end.
    static size_t ReadAvailable(FileDescriptor& stream, std::span<std::byte> buffer) {
        while (stream) {
            ssize_t count = read(stream.get(), buffer.data(), buffer.size());
            if (count > 0) return static_cast<size_t>(count);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0 && errno == EAGAIN) return 0;
            stream.Close();
        }
        return 0;
    }

    FileDescriptor& output() { return output_; }
    FileDescriptor& errors() { return errors_; }

private:
    pid_t pid_ = 0;  // 0 once reaped
    FileDescriptor output_, errors_, ended_;
};

// Reads once, as much as a pipe holds; returns whether there was anything.
bool Gather(FileDescriptor& stream, std::string& text, size_t most) {
    std::array<std::byte, 65536> buffer;
    size_t count = PipedProcess::ReadAvailable(stream, buffer);
    text.append(reinterpret_cast<const char*>(buffer.data()), std::min(count, most - std::min(most, text.size())));
    return count > 0;
}

}  // namespace

std::filesystem::path GetProgramPath() {
    return started_program;
}

std::vector<std::string> GetSubprocessEnv() {
    std::vector<std::string> variables;
    for (char** variable = environ; *variable; ++variable) variables.emplace_back(*variable);

    constexpr std::string_view original = "LD_LIBRARY_PATH_ORIG=";
    auto saved = std::ranges::find_if(variables, [&](const auto& text) { return text.starts_with(original); });
    if (saved == variables.end()) return variables;

    std::string library_path = saved->substr(original.size());
    std::erase_if(variables, [](const auto& text) { return text.starts_with("LD_LIBRARY_PATH="); });
    if (!library_path.empty()) variables.push_back("LD_LIBRARY_PATH=" + library_path);

    auto path = std::ranges::find_if(variables, [](const auto& text) { return text.starts_with("PATH="); });
    if (path == variables.end()) path = variables.insert(path, "PATH=");
    for (std::string folder : {"/usr/bin", "/usr/local/bin"}) {
        std::string folders = path->substr(5);
        if ((fmt::format(":{}:", folders)).find(fmt::format(":{}:", folder)) != std::string::npos) continue;
        *path = fmt::format("PATH={}{}", folder, folders.empty() ? "" : ":" + folders);
    }
    return variables;
}

std::string DescribeSubprocessEnv() {
    std::string text;
    for (const auto& variable : GetSubprocessEnv()) {
        for (auto shown : {"PATH=", "LD_LIBRARY_PATH", "TMPDIR=", "TEMP=", "TMP="}) {
            if (variable.starts_with(shown)) text += variable + "\n";
        }
    }
    return text;
}

ProcessResult RunProcess(const std::vector<std::string>& arguments, const ProcessOptions& options) {
    PipedProcess process(arguments);
    ProcessResult result;
    double deadline = GetNowPrecise() + options.timeout;
    for (;;) {
        // Asked before reading: what was written until the end is then read below.
        bool ended = process.HasEnded();
        bool any = Gather(process.output(), result.output, options.max_output);
        any |= Gather(process.errors(), result.errors, options.max_output);
        if (ended) break;
        if (options.cancelled && options.cancelled()) throw CancelledException("The process was cancelled.");
        double left = deadline - GetNowPrecise();
        if (left <= 0) {
            throw TarvelException(fmt::format("Process did not finish within {} seconds!",
                                              ToHumanInt(static_cast<int64_t>(options.timeout))));
        }
        if (!any) process.Wait(options.cancelled ? std::min(left, ASK_PERIOD) : left);
    }
    result.exit_code = process.Reap();
    if (TG::subprocess_report_mode) ShowText(fmt::format("Output:\n{}\nErrors:\n{}", result.output, result.errors));
    return result;
}

std::optional<int> RunDetached(const std::vector<std::string>& arguments, int stop_descriptor) {
    // Not a pipe: the program would end with its reader.
    bool report = TG::subprocess_report_mode;
    std::optional<TemporaryFile> report_file;
    FileDescriptor nothing(open("/dev/null", O_WRONLY | O_CLOEXEC));
    if (report) report_file = GetTempPath();
    int output = report ? report_file->handle().get() : nothing.get();

    pid_t pid = Spawn(arguments, output, output, POSIX_SPAWN_SETSID);
    FileDescriptor ended = WatchProcess(pid);
    while (!HasProcessEnded(pid)) {
        pollfd waits[] = {{stop_descriptor, POLLIN, 0}, {ended.get(), POLLIN, 0}};
        poll(waits, std::size(waits), ToMilliseconds(ended ? 3600 : ASK_PERIOD));
        if (waits[0].revents) return std::nullopt;
    }
    if (report) {
        std::string text(KEPT_ERRORS, '\0');
        text.resize(static_cast<size_t>(std::max<ssize_t>(pread(output, text.data(), text.size(), 0), 0)));
        ShowText("Output:\n" + text);
    }
    return Reap(pid);
}

void RestartProcess() {
    Sleep(1);
    std::vector<std::string> arguments;
    std::ifstream command_line("/proc/self/cmdline");
    for (std::string argument; std::getline(command_line, argument, '\0');) arguments.push_back(argument);

    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, nullptr);
    // An update may have replaced the program; then the new one starts. While there is none, this one starts again.
    for (const char* path : {started_program.c_str(), "/proc/self/exe"}) execv(path, Pointers(arguments).data());
    throw TarvelException(fmt::format("Could not start \"{}\" again: {}", started_program, strerror(errno)));
}

struct ChildProcess::State {
    PipedProcess process;
    std::string errors;

    void GatherErrors() {
        Gather(process.errors(), errors, SIZE_MAX);
        if (errors.size() > KEPT_ERRORS) errors.erase(0, errors.size() - KEPT_ERRORS);
    }
};

ChildProcess::ChildProcess(const std::vector<std::string>& arguments) : state_(new State{PipedProcess(arguments), {}}) {
    // Through the default 64 KB, one video frame takes a hundred task switches. A refusal only costs speed.
    fcntl(state_->process.output().get(), F_SETPIPE_SZ, 1 << 20);
}

ChildProcess::~ChildProcess() = default;

size_t ChildProcess::Read(std::span<std::byte> buffer, double timeout) {
    auto& process = state_->process;
    double deadline = GetNowPrecise() + timeout;
    size_t filled = 0;
    while (filled < buffer.size() && process.output()) {
        bool ended = process.HasEnded();
        size_t count = PipedProcess::ReadAvailable(process.output(), buffer.subspan(filled));
        filled += count;
        state_->GatherErrors();
        if (count || !process.output()) continue;
        if (ended) break;
        double left = deadline - GetNowPrecise();
        if (left <= 0) {
            throw TarvelException(
                fmt::format("Process gave no output for {} seconds!", ToHumanInt(static_cast<int64_t>(timeout))));
        }
        process.Wait(left);
    }
    return filled;
}

std::string ChildProcess::GetErrors() {
    state_->GatherErrors();
    return state_->errors;
}

std::optional<int> ChildProcess::WaitForExit(double timeout) {
    auto& process = state_->process;
    const double deadline = GetNowPrecise() + timeout;
    while (!process.HasEnded()) {
        const double left = deadline - GetNowPrecise();
        if (left <= 0) return std::nullopt;
        state_->GatherErrors();
        process.Wait(left);
    }
    return process.Kill();
}

void ChildProcess::Kill() {
    state_->process.Kill();
}

}  // namespace tarvel
