#include "client/gui/widgets/windows/Frames.h"

#include <algorithm>
#include <vector>

#include <wx/button.h>
#include <wx/settings.h>
#include <wx/weakref.h>

#include "client/gui/widgets/presses/KeyWindow.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/TopLevelSetup.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/ScopeExit.h"

namespace tarvel::client {

Frame::Frame(wxWindow* parent, std::string_view title, bool float_on_parent)
    : wxFrame(parent, wxID_ANY, ToWx(title), wxDefaultPosition, wxDefaultSize,
              wxDEFAULT_FRAME_STYLE | (parent && float_on_parent ? wxFRAME_FLOAT_ON_PARENT : 0)) {
    SetUpTopLevelWindow(this);
    Bind(wxEVT_CLOSE_WINDOW, &Frame::EventAboutToClose, this);
}

void Frame::CleanBeforeDestroy() {
    NoteClosing(this);
}

void Frame::EventAboutToClose(wxCloseEvent& event) {
    if (event.CanVeto() && !CanClose()) return event.Veto();
    if (!std::exchange(cleaned_, true)) ReportErrors([this] { CleanBeforeDestroy(); });
    event.Skip();
}

// The frames that belong to this one close with it, so they are asked, too.
bool Frame::CanClose() {
    if (cleaned_) return true;
    if (std::exchange(asking_, true)) return false;  // a question is open
    const wxWeakRef<Frame> alive(this);
    const ScopeExit reset([&] {
        if (alive) asking_ = false;
    });
    std::vector<wxWeakRef<Frame>> frames;
    for (wxWindow* child : GetChildren()) {
        if (auto* frame = dynamic_cast<Frame*>(child)) frames.emplace_back(frame);
    }
    const auto can_close = [](const wxWeakRef<Frame>& frame) { return !frame || frame->CanClose(); };
    return std::ranges::all_of(frames, can_close) && alive && ReadyToClose() && alive;
}

FrameThatResizes::FrameThatResizes(wxWindow* parent, std::string_view title, FrameName frame_key, bool float_on_parent)
    : Frame(parent, title, float_on_parent), frame_key_(frame_key) {
    Bind(wxEVT_SIZE, &FrameThatResizes::EventSizeAndPositionChanged, this);
    Bind(wxEVT_MOVE, &FrameThatResizes::EventSizeAndPositionChanged, this);
    Bind(wxEVT_MAXIMIZE, &FrameThatResizes::EventSizeAndPositionChanged, this);
    Bind(wxEVT_CLOSE_WINDOW, &FrameThatResizes::EventSizeAndPositionChanged, this);
}

void FrameThatResizes::EventSizeAndPositionChanged(wxEvent& event) {
    event.Skip();
    if (IsShown() && !IsBeingDeleted()) SaveTLWSizeAndPosition(this, frame_key_);
}

FrameThatTakesScrollablePanel::FrameThatTakesScrollablePanel(wxWindow* parent, std::string_view title,
                                                             FrameName frame_key, bool float_on_parent)
    : FrameThatResizes(parent, title, frame_key, float_on_parent) {
    Bind(wxEVT_CHAR_HOOK, &FrameThatTakesScrollablePanel::EventCharHook, this);
    Bind(EVT_OK, [this](wxCommandEvent&) { Close(); });
}

void FrameThatTakesScrollablePanel::SetPanel(ResizingScrolledPanel* panel) {
    panel_ = panel;
    auto* close = new wxButton(this, wxID_OK, "close");
    close->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { Close(); });
    HostPanel(this, frame_key_, panel, Row({close}));
    NoteOpening(this);
    Show();
}

void FrameThatTakesScrollablePanel::CleanBeforeDestroy() {
    FrameThatResizes::CleanBeforeDestroy();
    if (panel_) panel_->CleanBeforeDestroy();
}

bool FrameThatTakesScrollablePanel::ReadyToClose() {
    return !panel_ || RunUnlessVetoed(this, [this] { panel_->TryToClose(); });
}

void FrameThatTakesScrollablePanel::EventCharHook(wxKeyEvent& event) {
    if (event.GetKeyCode() != WXK_ESCAPE) return event.Skip();
    Close();
}

FrameThatTakesScrollablePanel* NewPanelFrame(wxWindow* parent, const WindowTitle& title) {
    return new FrameThatTakesScrollablePanel(GetTLP(parent), title.text, title.frame_key);
}

}  // namespace tarvel::client
