#include "server/SiblingServer.h"

#include <iostream>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/RunningMarker.h"
#include "server/LocalRequest.h"

namespace tarvel::server {

namespace {

std::optional<std::string> AskWhatToDo() {
    if (!isatty(STDIN_FILENO)) {
        Print("The server is already running.");
        return std::nullopt;
    }
    Print("The server is already running. Would you like to [s]top it, [r]estart it, or e[x]it?");
    FlushPrinted();
    std::string answer;
    std::getline(std::cin, answer);
    if (answer.starts_with('s')) return "stop";
    if (answer.starts_with('r')) return "restart";
    throw ShutdownException("Exiting!");
}

bool IsAdministrationService(int port, const std::filesystem::path& certificate) {
    try {
        HttpAnswer answer = SendLocalRequest(port, "GET", "/", certificate);
        for (const auto& [name, value] : answer.headers) {
            if (name == "Server") return value.find("server administration") != value.npos;
        }
        throw ConnectionException("The answer does not say what server it is from!");
    } catch (...) {
        throw ShutdownException(
            fmt::format("Could not contact existing server's port {}!\n{}", port, DescribeError().trace));
    }
}

void StopServer(int port, const std::filesystem::path& db_dir, const std::filesystem::path& certificate) {
    Print("Sending shut down instruction…");
    HttpAnswer answer = SendLocalRequest(port, "POST", "/shutdown", certificate);
    if (answer.status != 200) {
        throw ShutdownException("When told to shut down, the existing server gave an error!\n" + answer.body);
    }
    for (int seconds = 0; IsAlreadyRunning(db_dir, "server"); ++seconds) {
        if (seconds > 20) {
            throw ShutdownException("Attempted to shut the existing server down, but it took too long!");
        }
        Sleep(1);
    }
}

}  // namespace

std::optional<std::string> ProcessStartingAction(const std::filesystem::path& db_dir, const std::string& action) {
    bool running = IsAlreadyRunning(db_dir, "server");
    if (action == "start") return running ? AskWhatToDo() : "start";
    if (action == "restart") return running ? "restart" : "start";
    if (!running) throw ShutdownException("The server is not running, so it cannot be stopped!");
    return "stop";
}

void ShutdownSiblingInstance(const std::filesystem::path& db_dir) {
    auto ports = GetSiblingProcessPorts(db_dir, "server");
    if (!ports) {
        throw ShutdownException("Could not figure out the existing server's ports, so could not shut it down!");
    }
    auto certificate = db_dir / "server.crt";
    for (int port : *ports) {
        if (!IsAdministrationService(port, certificate)) continue;
        StopServer(port, db_dir, certificate);
        Print("The existing server is shut down!");
        return;
    }
    throw ShutdownException("The existing server did not have an administration service!");
}

}  // namespace tarvel::server
