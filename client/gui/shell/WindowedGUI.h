#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include <wx/event.h>
#include <wx/timer.h>
#include <wx/weakref.h>

#include "client/controller/ClientGUI.h"
#include "client/gui/shell/MainWindowPages.h"
#include "foundation/base/Mutex.h"

class wxEventLoopBase;

namespace tarvel::client {

class FrameGUI;
class FrameSplash;
class GUIContext;

// The ClientGUI with windows: it owns the GUIContext, the splash and the main window of one controller. App::Start must
// have succeeded before it is made.
class WindowedGUI : public ClientGUI {
public:
    WindowedGUI();
    ~WindowedGUI() override;

    void RunMainLoop() override;
    void EndMainLoop() override;  // cancels open dialogs and menus first, and destroys all windows
    void Post(std::function<void()> call) override;
    bool HasEnded() const;  // EndMainLoop has taken effect

    void CreateSplash(Controller& controller) override;
    void DestroySplash() override;
    void OfferToStopShutdownWork() override;
    void CreateMainWindow(Controller& controller) override;
    bool CloseMainWindow() override;
    void RunWithProgress(const std::string& title, const std::function<void(const ShowProgress&)>& work) override;
    PagesAccess* GetPages() override { return &pages_; }

    void ShowMessage(const std::string& title, const std::string& text) override;
    bool AskYesNo(const Question& question) override;
    std::optional<std::filesystem::path> AskFolder(const std::string& message,
                                                   const std::filesystem::path& initial) override;
    std::optional<std::string> AskPassword() override;
    bool RepairFileSystem(Controller& controller, const std::set<MissingFolder>& missing) override;
    std::optional<std::pair<int, int>> GetMousePosition() override;

    FrameGUI* GetMainWindow() const;  // null before it opens and once it is closed

private:
    wxWindow* GetDialogParent() const;
    void RunPostedCall();
    // A window must outlive the dialogs and menus that it has open, because their callers are still on the stack. This
    // cancels them one by one and calls back from the outermost event loop.
    void AfterNestedLoops(std::function<void()> callback);
    void UnwindOneLoop();
    void End();
    void EndWithoutDisplay(Controller& controller);

    std::unique_ptr<GUIContext> context_;
    struct EarlyPopups;
    std::shared_ptr<EarlyPopups> early_popups_;  // null once the main window shows them
    MainWindowPages pages_{*this};
    wxWeakRef<wxWindow> splash_;
    wxWeakRef<wxWindow> main_window_;
    wxEventLoopBase* loop_ = nullptr;
    bool display_lost_ = false;

    wxEvtHandler handler_;
    wxTimer unwind_timer_{&handler_};
    std::vector<std::function<void()>> after_nested_loops_;

    mutable Mutex lock_;
    std::deque<std::function<void()>> calls_ GUARDED_BY(lock_);
    bool ended_ GUARDED_BY(lock_) = false;
};

}  // namespace tarvel::client
