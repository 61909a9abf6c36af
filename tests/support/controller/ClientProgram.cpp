#include "tests/support/controller/ClientProgram.h"

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

#include "foundation/base/Clock.h"
#include "foundation/base/model/Keys.h"
#include "foundation/runtime/system/FileDescriptor.h"
#include "foundation/runtime/system/Processes.h"
#include "tests/support/VirtualDisplay.h"

// See tests/support/SanitizerOptions.h. Weak, so that it does not pull the tests' main function into a benchmark.
extern "C" __attribute__((weak)) const char* __tsan_default_suppressions();

namespace tarvel::test {

namespace fs = std::filesystem;

namespace {
constexpr double ESCAPE_PERIOD = 0.7;                        // seconds
std::vector<std::unique_ptr<VirtualDisplay>> free_displays;  // starting one takes longer than most tests
}  // namespace

ClientProgram::ClientProgram(const fs::path& folder, const std::vector<std::string>& switches, bool with_display)
    : output_(fs::temp_directory_path() / ("client output " + GenerateKey().ToHex())) {
    auto program = fs::read_symlink("/proc/self/exe").parent_path() / "../tarvel/client";
    if (!fs::exists(program)) throw std::runtime_error("Build the target client_program first.");
    std::vector<std::string> arguments{program, "-d=" + folder.string()};
    arguments.insert(arguments.end(), switches.begin(), switches.end());
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    std::ofstream(GetSuppressions()) << (__tsan_default_suppressions ? __tsan_default_suppressions() : "");
    std::string sanitizer_options =
        "ignore_noninstrumented_modules=1:suppressions='" + GetSuppressions().string() + "'";
    FileDescriptor output(open(output_.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    if (with_display) {
        if (free_displays.empty()) free_displays.push_back(std::make_unique<VirtualDisplay>());
        display_ = std::move(free_displays.back());
        free_displays.pop_back();
    }
    process_ = fork();
    if (process_ != 0) return;
    dup2(output.get(), STDOUT_FILENO);
    dup2(output.get(), STDERR_FILENO);
    setenv("TSAN_OPTIONS", sanitizer_options.c_str(), 0);
    setenv("DISPLAY", display_ ? display_->GetName().c_str() : "", 1);
    setenv("NO_AT_BRIDGE", "1", 1);
    setenv("LSAN_OPTIONS", "detect_leaks=0", 0);  // fontconfig leaks; the window tests look for ours
    execv(pointers[0], pointers.data());
    _exit(127);
}

ClientProgram::~ClientProgram() {
    Signal(SIGKILL);
    AwaitEnd();
    if (display_) free_displays.push_back(std::move(display_));
    fs::remove(output_);
    fs::remove(GetSuppressions());
}

bool ClientProgram::HasEnded() {
    if (process_ != 0 && waitpid(process_, &status_, WNOHANG) == process_) process_ = 0;
    return process_ == 0;
}

void ClientProgram::Pause(double& next_escape) {
    Sleep(0.002);
    if (!display_ || GetNowPrecise() < next_escape) return;
    RunProcess({"env", "DISPLAY=" + display_->GetName(), "xdotool", "key", "Escape"});
    next_escape = GetNowPrecise() + ESCAPE_PERIOD;
}

bool ClientProgram::AwaitOutput(const std::string& text) {
    double end = GetNowPrecise() + 60;
    double next_escape = GetNowPrecise() + ESCAPE_PERIOD;
    while (true) {
        bool ended = HasEnded();
        if (GetOutput().find(text) != std::string::npos) return true;
        if (ended || GetNowPrecise() > end) return false;
        Pause(next_escape);
    }
}

void ClientProgram::Signal(int signal) {
    if (!HasEnded()) kill(process_, signal);
}

void ClientProgram::StopDisplay() {
    display_.reset();
}

int ClientProgram::AwaitEnd() {
    double end = GetNowPrecise() + 60;
    double next_escape = GetNowPrecise() + ESCAPE_PERIOD;
    while (!HasEnded()) {
        if (GetNowPrecise() > end) Signal(SIGKILL);
        Pause(next_escape);
    }
    return WIFSIGNALED(status_) ? 128 + WTERMSIG(status_) : WEXITSTATUS(status_);
}

std::string ClientProgram::GetOutput() const {
    std::ostringstream text;
    text << std::ifstream(output_).rdbuf();
    return text.str();
}

}  // namespace tarvel::test
