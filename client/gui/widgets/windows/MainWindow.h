#pragma once

#include <functional>
#include <set>
#include <string>

#include "foundation/base/Bytes.h"

class wxFrame;
class wxWindow;

namespace tarvel::client {

// What other windows need of the main window, FrameGUI. They get it from GUIContext::main_window. GUI thread only.
class MainWindow {
public:
    virtual wxFrame* GetFrame() = 0;  // the parent of dialogs and frames that belong to no other window

    // The callback runs every 0.1 s, or every 5 ms for animations, until the window is unregistered or destroyed, or
    // the callback throws. Registering a window again replaces its callback.
    virtual void RegisterUIUpdateWindow(wxWindow* window, std::function<void()> timer_ui_update) = 0;
    virtual void UnregisterUIUpdateWindow(wxWindow* window) = 0;
    virtual void RegisterAnimationUpdateWindow(wxWindow* window, std::function<void()> timer_animation_update) = 0;
    virtual void UnregisterAnimationUpdateWindow(wxWindow* window) = 0;
    // Whether the window lies in the current page, or in another top-level window that is shown.
    virtual bool IShouldRegularlyUpdate(wxWindow* window) = 0;

    virtual bool IsCurrentPage(const Bytes& page_key) = 0;
    virtual void FlipDarkmode() = 0;

    // While `owner` lives, the question before exit includes what the callback returns, unless that is empty.
    virtual void AddExitObjection(wxWindow* owner, std::function<std::string()> get_objection) = 0;

    // Each shows its modal dialog over `parent`, with these tags entered.
    virtual void ManageTagCensorship(wxWindow* parent, const std::set<std::string>& tags) = 0;
    virtual void ManageTagSiblings(wxWindow* parent, const std::set<std::string>& tags) = 0;
    virtual void ManageTagParents(wxWindow* parent, const std::set<std::string>& tags) = 0;

protected:
    ~MainWindow() = default;
};

}  // namespace tarvel::client
