#include "client/controller/Boot.h"

#include <csignal>
#include <cstdlib>

#include <fmt/format.h>

#include "client/controller/ClientGUI.h"
#include "client/controller/Controller.h"
#include "client/controller/sessions/GUISession.h"
#include "client/core/RegisterCoreObjects.h"
#include "client/downloader/services/RegisterDownloaderObjects.h"
#include "client/http/RegisterHttpObjects.h"
#include "client/media/RegisterMediaObjects.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/text/Print.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/runtime/BootOptions.h"
#include "foundation/runtime/InstallCheck.h"
#include "foundation/runtime/TarvelLogger.h"
#include "foundation/runtime/system/DriveCalls.h"
#include "foundation/runtime/system/Launching.h"
#include "foundation/runtime/system/Processes.h"

namespace tarvel::client {

namespace {

// A call that hangs must not keep the process; the data is safe by then.
constexpr double SECONDS_FOR_LAST_THREADS = 30;

struct End {
    bool succeeded = true;
    bool threads_are_left = false;
};

void ReportFailure(ClientGUI& gui, const std::string& explanation) {
    std::string trace = DescribeError().trace;
    DebugPrint("tarvel client failed\n" + trace);
    try {
        gui.ShowMessage("tarvel client failed", fmt::format("{}\n\n{}", explanation, trace));
    } catch (...) {  // the log has it
    }
}

// Runs the client until it has ended.
End RunController(const std::filesystem::path& db_dir, ClientGUI& gui) {
    End end;
    std::unique_ptr<Controller> controller;
    try {
        controller = std::make_unique<Controller>(db_dir, gui);
        end.succeeded = controller->Run();
    } catch (...) {
        end.succeeded = false;
        ReportFailure(gui,
                      "The client failed to start. The error follows (it has also been written to the log in the db "
                      "directory). If it is not obvious, please report this.");
    }
    if (!controller) return end;
    end.threads_are_left = !controller->JoinThreads(SECONDS_FOR_LAST_THREADS);
    if (end.threads_are_left) Print("Some threads did not end in time.");
    if (!controller->DoWorkAfterShutdown(!end.threads_are_left)) end.succeeded = false;
    if (DriveCall::AreRunning()) end.threads_are_left = true;
    if (end.threads_are_left) static_cast<void>(controller.release());
    return end;
}

}  // namespace

void RegisterClientObjects() {
    RegisterBaseObjects();
    RegisterNetworkObjects();
    RegisterCoreObjects();
    RegisterMediaObjects();
    RegisterDownloaderObjects();
    RegisterHttpObjects();
    RegisterSessionObjects();
}

int RunClient(int argc, char** argv, const std::function<std::unique_ptr<ClientGUI>()>& make_gui) {
    UseUserLocale();
    std::signal(SIGPIPE, SIG_IGN);

    auto options = ReadCommandLine(argc, argv, "tarvel network client (console)");
    std::unique_ptr<ClientGUI> gui;
    std::filesystem::path db_dir;
    std::optional<TarvelLogger> logger;
    try {
        gui = make_gui();
        CheckInstallation(GetInstallation().base_dir);
        db_dir = ChooseDatabaseFolder(options);
        ApplyBootOptions(options, db_dir);
        if (!gui) {
            DebugPrint("The client needs a display, and could not open one (see DISPLAY).");
            return 1;
        }
        logger.emplace(db_dir, "client");
    } catch (...) {
        std::string text = DescribeError().text;
        const bool has_log = ReportBootError(db_dir);
        if (!gui) return 1;
        gui->ShowMessage("critical boot error!", fmt::format("Critical boot error occurred!{}\n\n{}",
                                                             has_log ? " Details written to crash.log!" : "", text));
        return 1;
    }

    Print("tarvel client started");
    RegisterClientObjects();
    End end = RunController(db_dir, *gui);
    FinishLaunching();
    Print("tarvel client shut down");
    FlushPrinted();
    logger.reset();
    TG::shutdown_complete = true;
    if (TG::restart) {
        for (int number : {SIGINT, SIGTERM}) std::signal(number, SIG_DFL);  // nothing acts on the caught ones any more
        try {
            RestartProcess();
        } catch (const std::exception& error) {
            end.succeeded = false;
            DebugPrint(error.what());
            gui->ShowMessage("restart failed", fmt::format("{}\n\nPlease start the client yourself.", error.what()));
        }
    }

    int code = end.succeeded ? 0 : 1;
    if (end.threads_are_left) std::_Exit(code);  // they may still use what the usual way out destroys
    return code;
}

}  // namespace tarvel::client
