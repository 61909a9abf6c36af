#include "client/gui/shell/FrameGUI.h"

#include "client/controller/Controller.h"

namespace tarvel::client {

FrameGUI::FrameGUI(GUIContext& context)
    : wxFrame(nullptr, wxID_ANY, "tarvel client"), context_(context), reporter_(context.publisher()) {
    context_.SetMainWindow(this);
    Bind(wxEVT_CLOSE_WINDOW, [this](wxCloseEvent&) { context_.controller().Close(); });
    SetClientSize(1280, 700);
    Show();
}

FrameGUI::~FrameGUI() {
    context_.SetMainWindow(nullptr);
}

bool FrameGUI::PrepareToClose() {
    ui_update_windows_.Stop();
    animation_update_windows_.Stop();
    return true;
}

void FrameGUI::RegisterUIUpdateWindow(wxWindow* window, std::function<void()> timer_ui_update) {
    ui_update_windows_.Register(window, std::move(timer_ui_update));
}

void FrameGUI::UnregisterUIUpdateWindow(wxWindow* window) {
    ui_update_windows_.Unregister(window);
}

void FrameGUI::RegisterAnimationUpdateWindow(wxWindow* window, std::function<void()> timer_animation_update) {
    animation_update_windows_.Register(window, std::move(timer_animation_update));
}

void FrameGUI::UnregisterAnimationUpdateWindow(wxWindow* window) {
    animation_update_windows_.Unregister(window);
}

}  // namespace tarvel::client
