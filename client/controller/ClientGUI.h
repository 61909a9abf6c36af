#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <utility>

namespace tarvel::client {

class Controller;
class PagesAccess;
struct MissingFolder;

// Everything that the client wants of its windows. The program's main makes it, before the controller and for longer.
// The answers given here are those of a client without windows: messages go to the log, and questions are answered
// such that nothing is lost.
//
// All is called on the main thread, except where it says otherwise.
class ClientGUI {
public:
    virtual ~ClientGUI() = default;

    // ---- the loop in which the main thread spends the program's life

    virtual void RunMainLoop() = 0;  // until EndMainLoop
    virtual void EndMainLoop() = 0;  // any thread; also before the loop runs
    // Runs the call in the loop, after those posted before. Any thread. What the loop does not reach is dropped.
    virtual void Post(std::function<void()> call) = 0;

    // ---- while the client starts and ends

    virtual void CreateSplash(Controller&) {}
    virtual void DestroySplash() {}
    // The splash shows a button that lowers TG::do_idle_shutdown_work.
    virtual void OfferToStopShutdownWork() {}
    virtual void CreateMainWindow(Controller&) {}
    // Saves what the windows show, closes them and shows the splash again. False: the user wants to stay after all.
    virtual bool CloseMainWindow() { return true; }

    virtual PagesAccess* GetPages() { return nullptr; }  // for the client API; any thread

    // ---- questions and messages

    // Returns when it was read. The log has it already.
    virtual void ShowMessage(const std::string& /*title*/, const std::string& /*text*/) {}

    struct Question {
        std::string title;
        std::string text;
        std::string yes = "yes";
        std::string no = "no";
        std::optional<double> seconds_until_no = {};
    };
    virtual bool AskYesNo(const Question& question);  // no, when nobody is there to answer

    // No value: the user gave up. The same for the next one.
    virtual std::optional<std::filesystem::path> AskFolder(const std::string& /*message*/) { return std::nullopt; }
    virtual std::optional<std::string> AskPassword() { return std::nullopt; }

    // The user says where folders of the file store are now. False: they gave up.
    virtual bool RepairFileSystem(Controller&, const std::set<MissingFolder>&) { return false; }

    virtual std::optional<std::pair<int, int>> GetMousePosition() { return std::nullopt; }  // on the screen
};

}  // namespace tarvel::client
