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
// All is called on the GUI thread, except where it says otherwise.
class ClientGUI {
public:
    virtual ~ClientGUI() = default;

    // ---- the loop in which the GUI thread spends the program's life

    virtual void RunMainLoop() = 0;  // until EndMainLoop
    virtual void EndMainLoop() = 0;  // any thread; also before the loop runs
    // Queues the call for the GUI thread, in order. Thread-safe. Calls still queued when the loop ends are dropped.
    virtual void Post(std::function<void()> call) = 0;

    // ---- while the client starts and ends

    virtual void CreateSplash(Controller&) {}
    virtual void DestroySplash() {}
    // The splash shows a button that lowers TG::do_idle_shutdown_work.
    virtual void OfferToStopShutdownWork() {}
    virtual void CreateMainWindow(Controller&) {}
    // Saves what the windows show, closes them and shows the splash again. False: the user wants to stay after all.
    virtual bool CloseMainWindow() { return true; }

    // For long work after the main loop has ended. The work may run on another thread, and reports what it does through
    // its argument. Returns when the work has ended, and passes its error on.
    using ShowProgress = std::function<void(std::string_view text)>;
    virtual void RunWithProgress(const std::string& /*title*/, const std::function<void(const ShowProgress&)>& work) {
        work([](std::string_view) {});
    }
    virtual PagesAccess* GetPages() { return nullptr; }  // for the client API; any thread

    // ---- questions and messages

    // Shows a message box and returns when the user closes it. The caller has logged the text.
    virtual void ShowMessage(const std::string& /*title*/, const std::string& /*text*/) {}

    struct Question {
        std::string title;
        std::string text;
        std::string yes = "yes";
        std::string no = "no";
        std::optional<double> seconds_until_no = {};
        bool focus_no = false;  // for what cannot be undone
    };
    virtual bool AskYesNo(const Question& question);  // no, when nobody is there to answer

    // Both return std::nullopt when the user cancels.
    virtual std::optional<std::filesystem::path> AskFolder(const std::string& /*message*/,
                                                           const std::filesystem::path& /*initial*/) {
        return std::nullopt;
    }
    virtual std::optional<std::string> AskPassword() { return std::nullopt; }

    // Asks the user where the missing folders of the file store are. Returns false when the user cancels.
    virtual bool RepairFileSystem(Controller&, const std::set<MissingFolder>&) { return false; }

    virtual std::optional<std::pair<int, int>> GetMousePosition() { return std::nullopt; }  // on the screen
};

}  // namespace tarvel::client
