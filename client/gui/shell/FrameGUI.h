#pragma once

#include <wx/frame.h>

#include "client/core/jobs/PopupReporter.h"
#include "client/gui/shell/UpdateWindows.h"
#include "client/gui/widgets/base/MainWindow.h"
#include "client/gui/widgets/base/WindowTasks.h"

namespace tarvel::client {

// The client's main window. GUI thread only.
class FrameGUI : public wxFrame, public MainWindow {
public:
    explicit FrameGUI(GUIContext& context);
    ~FrameGUI() override;

    bool PrepareToClose();
    bool IsSessionLoaded() const { return true; }

    wxFrame* GetFrame() override { return this; }
    void RegisterUIUpdateWindow(wxWindow* window, std::function<void()> timer_ui_update) override;
    void UnregisterUIUpdateWindow(wxWindow* window) override;
    void RegisterAnimationUpdateWindow(wxWindow* window, std::function<void()> timer_animation_update) override;
    void UnregisterAnimationUpdateWindow(wxWindow* window) override;
    bool IShouldRegularlyUpdate(wxWindow* window) override { return wxGetTopLevelParent(window) != this; }
    bool IsCurrentPage(const Bytes&) override { return false; }
    void FlipDarkmode() override {}
    void AddExitObjection(wxWindow*, std::function<std::string()>) override {}
    void ManageTagCensorship(wxWindow*, const std::set<std::string>&) override {}
    void ManageTagSiblings(wxWindow*, const std::set<std::string>&) override {}
    void ManageTagParents(wxWindow*, const std::set<std::string>&) override {}

private:
    GUIContext& context_;
    PopupReporter reporter_;
    UpdateWindows ui_update_windows_{"ui update", 100, UpdateWindows::OnError::SHOW};
    UpdateWindows animation_update_windows_{"animation", 5, UpdateWindows::OnError::IGNORE};
};

}  // namespace tarvel::client
