#include <csignal>
#include <cstdlib>
#include <malloc.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/text/Print.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/InitialRegistrationKey.h"
#include "foundation/runtime/BootOptions.h"
#include "foundation/runtime/InstallCheck.h"
#include "foundation/runtime/TarvelLogger.h"
#include "server/Controller.h"
#include "server/SiblingServer.h"

using namespace tarvel;

namespace {

bool threads_are_left = false;

std::string GetCheckedInitialRegistrationKey() {
    std::string key = repository::GetInitialRegistrationKey();
    // Clients take an "r" at the beginning for the mark of a registration key.
    if (key.empty() || key.starts_with('r')) {
        throw ShutdownException("TARVEL_INITIAL_REGISTRATION_KEY must not be empty or begin with \"r\"!");
    }
    return key;
}

// Runs a server until it is told to stop.
void RunServer(const std::filesystem::path& db_dir) {
    Print("Initialising controller…");
    auto controller = std::make_unique<server::Controller>(db_dir, GetCheckedInitialRegistrationKey());
    std::exception_ptr error;
    try {
        controller->Run();
    } catch (...) {
        error = std::current_exception();
    }
    // A call that hangs must not keep the process; the data is safe by now.
    if (!controller->JoinThreads(30)) {
        Print("Some threads did not end in time.");
        threads_are_left = true;
        static_cast<void>(controller.release());
    }
    if (error) std::rethrow_exception(error);
}

// Returns whether the action succeeded.
bool RunAction(const std::string& action, const std::filesystem::path& db_dir) {
    try {
        if (action != "start") server::ShutdownSiblingInstance(db_dir);
        if (action != "stop") RunServer(db_dir);
        return true;
    } catch (const ShutdownException& e) {
        Print(e.what());
    } catch (const InsufficientCredentialsException& e) {
        Print(e.what());
    } catch (...) {
        Print("Tarvel server failed");
        PrintException();
    }
    return false;
}

}  // namespace

int main(int argc, char** argv) {
    // Otherwise the allocator keeps the memory of large uploads. Setting one threshold stops it from adjusting the
    // other, and each photograph would be mapped anew.
    mallopt(M_TRIM_THRESHOLD, 1 << 20);
    mallopt(M_MMAP_THRESHOLD, 4 << 20);
    UseUserLocale();
    std::signal(SIGPIPE, SIG_IGN);

    auto options = ReadCommandLine(argc, argv, "tarvel network server", {"start", "stop", "restart"},
                                   "either start this server (default), or stop an existing server, or both");
    std::filesystem::path db_dir;
    std::optional<std::string> action;
    std::optional<TarvelLogger> logger;
    try {
        CheckInstallation(GetInstallation().base_dir);
        db_dir = ChooseDatabaseFolder(options);
        ApplyBootOptions(options, db_dir);
        action = server::ProcessStartingAction(db_dir, options.action);
        if (!action) return 1;
        logger.emplace(db_dir, "server");
    } catch (...) {
        ReportBootError(db_dir);
        return 1;
    }

    RegisterBaseObjects();
    RegisterNetworkObjects();
    bool succeeded = RunAction(*action, db_dir);
    Print("tarvel server shut down");
    FlushPrinted();
    logger.reset();
    int code = succeeded ? 0 : 1;
    if (threads_are_left) std::_Exit(code);  // they may still use what the usual way out destroys
    return code;
}
