#pragma once

#include <functional>
#include <future>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <wx/frame.h>

#include "client/controller/sessions/GUISession.h"
#include "client/gui/pages/notebook/ClosedPages.h"
#include "client/gui/pages/notebook/PagesNotebook.h"
#include "client/gui/shell/SessionKeeper.h"
#include "client/gui/shell/UpdateWindows.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "client/gui/widgets/windows/ShortcutsHandler.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class JobKey;
class MainMenuBar;
class MainStatusBar;
class PopupMessageManager;
class URLRouter;
struct HDDImportRequest;

// The client's main window: the top notebook under the menu bar, the status bar, and the popups. It connects them and
// drives them by timers. The menus and their commands are in menus/. GUI thread only.
class FrameGUI : public wxFrame, public MainWindow {
public:
    explicit FrameGUI(GUIContext& context);
    ~FrameGUI() override;

    GUIContext& context() { return context_; }
    WindowTasks& tasks() { return tasks_; }
    PagesNotebook& notebook() { return *notebook_; }
    ClosedPages& closed_pages() { return closed_pages_; }
    SessionStore& sessions() { return *notebook_context_.sessions; }
    SessionKeeper& session_keeper() { return *session_keeper_; }
    MainMenuBar& menu_bar() { return *menu_bar_; }
    PopupMessageManager& message_manager() { return *message_manager_; }
    URLRouter& url_router() { return *url_router_; }

    // ---- pages

    Page* GetCurrentPage() const;          // null when there is none
    bool IsSessionLoaded() const;          // the pages of the start are there
    void ShowPage(const Bytes& page_key);  // throws DataMissing
    void SetMediaFocus();
    void SaveSplitterPositions();  // those of the current page, into the legacy options

    // Each opens its page on the deepest notebook, as soon as the session is loaded and the window is not minimised.
    void NewPageQuery(const PageQuery& query);
    void NewPageImportHDD(std::shared_ptr<const HDDImportRequest> request);
    void PresentImportedFilesToPage(const std::vector<Hash>& hashes, const std::string& page_name);

    // ---- commands

    bool ProcessApplicationCommand(const ApplicationCommand& command);       // returns whether it was processed
    void ImportFiles(const std::vector<std::filesystem::path>& paths = {});  // opens the import window
    void AddModalMessage(const std::shared_ptr<JobKey>& job_key);

    // Ends the client. Returns false if the user wants to stay.
    bool Exit(bool restart = false, bool force_shutdown_maintenance = false);
    // For WindowedGUI, whichever way the client ends: asks the user, stops all windows' work, and hands the sessions
    // and the options to the controller for saving. Returns false if the user wants to stay.
    bool PrepareToClose();
    void SaveSessionAndOptions();  // the part of PrepareToClose that works without a display

    // ---- MainWindow
    wxFrame* GetFrame() override { return this; }
    void RegisterUIUpdateWindow(wxWindow* window, std::function<void()> timer_ui_update) override;
    void UnregisterUIUpdateWindow(wxWindow* window) override;
    void RegisterAnimationUpdateWindow(wxWindow* window, std::function<void()> timer_animation_update) override;
    void UnregisterAnimationUpdateWindow(wxWindow* window) override;
    bool IShouldRegularlyUpdate(wxWindow* window) override;
    bool IsCurrentPage(const Bytes& page_key) override;
    void FlipDarkmode() override;
    void AddExitObjection(wxWindow* owner, std::function<std::string()> get_objection) override;
    void ManageTagCensorship(wxWindow* parent, const std::set<std::string>& tags) override;
    void ManageTagSiblings(wxWindow* parent, const std::set<std::string>& tags) override;
    void ManageTagParents(wxWindow* parent, const std::set<std::string>& tags) override;

private:
    using WaitingImports = std::list<std::shared_future<ManagementControllerPtr>>;

    void BindEvents();
    void Subscribe();
    void RefreshTitle();
    void REPEATINGPageUpdate();
    // Tries until the import has its page, which the user may refuse at the page limit.
    void OpenImportPage(WaitingImports::iterator import, bool was_refused);
    void PresentWaitingFiles();
    PageTuples GetWaitingPages(SessionKeeper::WaitingPages waiting) const;
    bool ConfirmExit(bool restart);
    void SaveAndCleanUp();

    GUIContext& context_;
    ClosedPages closed_pages_;
    const NotebookContext notebook_context_;
    UpdateWindows ui_update_windows_{"ui update", 100, UpdateWindows::OnError::SHOW};
    UpdateWindows animation_update_windows_{"animation", 5, UpdateWindows::OnError::IGNORE};
    std::vector<std::pair<wxWeakRef<wxWindow>, std::function<std::string()>>> exit_objections_;
    double last_move_publish_time_ = 0;
    WaitingImports waiting_imports_;                          // have no page yet
    std::map<std::string, std::vector<Hash>> waiting_files_;  // by the names of their pages

    struct ExitRequest {
        bool restart = false;
        bool force_shutdown_maintenance = false;
    };
    ExitRequest exit_request_;  // set only during Exit
    bool asking_to_exit_ = false;
    bool closed_ = false;

    WindowTasks tasks_{this};
    PagesNotebook* notebook_ = nullptr;
    MainStatusBar* status_bar_ = nullptr;
    PopupMessageManager* message_manager_ = nullptr;
    std::unique_ptr<SessionKeeper> session_keeper_;
    std::unique_ptr<URLRouter> url_router_;
    std::unique_ptr<MainMenuBar> menu_bar_;
    ShortcutsHandler shortcuts_;
};

}  // namespace tarvel::client
