#include "tests/support/VirtualDisplay.h"

#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace tarvel::test {

namespace {

// Starts a program and returns the first line that it prints, by which it says that it is ready.
std::string StartProgram(std::vector<std::string> arguments, pid_t& process) {
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    int output[2];
    if (pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("Could not make a pipe.");
    process = fork();
    if (process == 0) {
        prctl(PR_SET_PDEATHSIG, SIGTERM);
        dup2(output[1], STDOUT_FILENO);
        dup2(open("/dev/null", O_WRONLY | O_CLOEXEC), STDERR_FILENO);
        execvp(pointers[0], pointers.data());
        _exit(127);
    }
    close(output[1]);
    std::string line;
    char character = 0;
    pollfd readable{output[0], POLLIN, 0};
    while (poll(&readable, 1, 60'000) > 0 && read(output[0], &character, 1) == 1 && character != '\n') {
        line += character;
    }
    close(output[0]);
    if (character != '\n') throw std::runtime_error(fmt::format("\"{}\" did not start.", fmt::join(arguments, " ")));
    return line;
}

}  // namespace

VirtualDisplay::VirtualDisplay(int width, int height) {
    // -r: a key whose release comes late, on a busy machine, is not repeated.
    name_ = ":" + StartProgram({"Xvfb", "-displayfd", "1", "-r", "-noreset", "-nolisten", "tcp", "-dpi", "96",
                                "-screen", "0", fmt::format("{}x{}x24", width, height)},
                               server_);
    StartProgram({"env", "DISPLAY=" + name_, "openbox", "--sm-disable", "--startup", "echo ready"}, window_manager_);
}

VirtualDisplay::~VirtualDisplay() {
    kill(window_manager_, SIGKILL);
    waitpid(window_manager_, nullptr, 0);
    kill(server_, SIGTERM);  // so that it removes its socket
    waitpid(server_, nullptr, 0);
}

}  // namespace tarvel::test
