#pragma once

#include <cstddef>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace tarvel {

// Child processes. They are started from an argument list, never through a shell; they get an empty standard input, no
// open files of ours, and an environment in which a bundled build's library paths are undone. Nothing here logs more of
// the environment than the search path, the library paths and the temporary folders.

// The environment of children, as "NAME=value". The same as ours, unless the program was started by a bundle that had
// to change the library path: then that is undone, and the usual program folders are searched.
std::vector<std::string> GetSubprocessEnv();
// Returns the part of that environment that is safe to show and log, one variable on each line.
std::string DescribeSubprocessEnv();

struct ProcessResult {
    int exit_code = 0;  // 128 + signal when a signal ended it
    std::string output;
    std::string errors;
};

struct ProcessOptions {
    double timeout = 60;                   // seconds; then it is killed and RunProcess throws
    size_t max_output = size_t{64} << 20;  // bytes kept of each stream; the rest is read and dropped
    std::function<bool()> cancelled = {};  // asked now and then; true kills the process (CancelledException)
};

// Runs a program to its end while reading both its streams. The program is looked up in the search path unless it has
// a slash. Throws FileMissingException when it cannot be started, and TarvelException "Process did not finish within
// N seconds!" after killing it and reaping it.
ProcessResult RunProcess(const std::vector<std::string>& arguments, const ProcessOptions& options = {});

// Runs a program of the desktop, in a session of its own: it goes on when this program ends. Waits for its end and
// returns its exit code, or nothing once the stop descriptor can be read. Throws like RunProcess when it cannot start.
std::optional<int> RunDetached(const std::vector<std::string>& arguments, int stop_descriptor);

// The file of this program when it started; empty when that cannot be told. An update may have moved or replaced it.
std::filesystem::path GetProgramPath();

// Replaces this process, a second later, by a new run of the same program with the same arguments, also when an update
// has moved or deleted its file. Called at the very end of main; throws when it fails.
[[noreturn]] void RestartProcess();

// A running program whose standard output is read piece by piece, such as a decoder of video frames. Killed and reaped
// when this object goes. For one thread at a time.
class ChildProcess {
public:
    explicit ChildProcess(const std::vector<std::string>& arguments);
    ~ChildProcess();
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;

    // Fills the buffer; fewer bytes come only at the end of the output. Throws when the time is up.
    size_t Read(std::span<std::byte> buffer, double timeout);

    // What it has written to its standard error so far (its last 64 KB).
    std::string GetErrors();

    // Its exit status, or 128 plus the number of the signal that ended it. No value when it is still running after the
    // timeout, or after Kill. Can be asked only once.
    std::optional<int> WaitForExit(double timeout);

    void Kill();

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace tarvel
