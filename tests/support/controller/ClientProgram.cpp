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

extern "C" const char* __tsan_default_suppressions();  // see tests/support/SanitizerOptions.h

namespace tarvel::test {

namespace fs = std::filesystem;

ClientProgram::ClientProgram(const fs::path& folder, const std::vector<std::string>& switches)
    : output_(fs::temp_directory_path() / ("client output " + GenerateKey().ToHex())) {
    auto program = fs::read_symlink("/proc/self/exe").parent_path() / "../tarvel/client";
    if (!fs::exists(program)) throw std::runtime_error("Build the target client_program first.");
    std::vector<std::string> arguments{program, "-d=" + folder.string()};
    arguments.insert(arguments.end(), switches.begin(), switches.end());
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    std::ofstream(GetSuppressions()) << __tsan_default_suppressions();
    std::string sanitizer_options = "suppressions='" + GetSuppressions().string() + "'";
    FileDescriptor output(open(output_.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    process_ = fork();
    if (process_ != 0) return;
    dup2(output.get(), STDOUT_FILENO);
    dup2(output.get(), STDERR_FILENO);
    setenv("TSAN_OPTIONS", sanitizer_options.c_str(), 0);
    execv(pointers[0], pointers.data());
    _exit(127);
}

ClientProgram::~ClientProgram() {
    Signal(SIGKILL);
    AwaitEnd();
    fs::remove(output_);
    fs::remove(GetSuppressions());
}

bool ClientProgram::HasEnded() {
    if (process_ != 0 && waitpid(process_, &status_, WNOHANG) == process_) process_ = 0;
    return process_ == 0;
}

bool ClientProgram::AwaitOutput(const std::string& text) {
    double end = GetNowPrecise() + 60;
    while (true) {
        bool ended = HasEnded();
        if (GetOutput().find(text) != std::string::npos) return true;
        if (ended || GetNowPrecise() > end) return false;
        Sleep(0.002);
    }
}

void ClientProgram::Signal(int signal) {
    if (!HasEnded()) kill(process_, signal);
}

int ClientProgram::AwaitEnd() {
    double end = GetNowPrecise() + 60;
    while (!HasEnded()) {
        if (GetNowPrecise() > end) Signal(SIGKILL);
        Sleep(0.002);
    }
    return WIFSIGNALED(status_) ? 128 + WTERMSIG(status_) : WEXITSTATUS(status_);
}

std::string ClientProgram::GetOutput() const {
    std::ostringstream text;
    text << std::ifstream(output_).rdbuf();
    return text.str();
}

}  // namespace tarvel::test
