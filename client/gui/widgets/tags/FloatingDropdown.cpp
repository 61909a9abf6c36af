#include "client/gui/widgets/tags/FloatingDropdown.h"

#include <wx/frame.h>
#include <wx/scrolwin.h>
#include <wx/settings.h>

#include "client/gui/widgets/tags/TagListTopics.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

constexpr double PAUSE_BETWEEN_MOVES = 1.0;  // seconds
constexpr double MOVE_GRACE_PERIOD = 0.25;

}  // namespace

FloatingDropdown::FloatingDropdown(wxWindow* autocomplete, wxWindow* text_ctrl)
    : autocomplete_(autocomplete),
      text_ctrl_(text_ctrl),
      frame_(new wxFrame(autocomplete, wxID_ANY, "", client::ClientToScreen(text_ctrl, {0, 0}), wxDefaultSize,
                         wxFRAME_TOOL_WINDOW | wxFRAME_NO_TASKBAR | wxFRAME_FLOAT_ON_PARENT | wxBORDER_RAISED)),
      tasks_(autocomplete) {
    KeepShownStateRight(frame_);
    frame_->SetBackgroundColour(wxSystemSettings::GetColour(wxSYS_COLOUR_FRAMEBK));
    frame_->Bind(wxEVT_CLOSE_WINDOW, [autocomplete](wxCloseEvent&) { GetTLP(autocomplete)->Close(); });

    // These windows outlive this object. The focus is also known only after the event.
    auto later = [post = tasks_.GetPoster(), this](void (FloatingDropdown::*handler)()) {
        return [post, this, handler](wxEvent& event) {
            post([this, handler] { (this->*handler)(); });
            event.Skip();
        };
    };
    text_ctrl->Bind(wxEVT_SET_FOCUS, later(&FloatingDropdown::DropdownHideShow));
    text_ctrl->Bind(wxEVT_KILL_FOCUS, later(&FloatingDropdown::DropdownHideShow));
    frame_->Bind(wxEVT_ACTIVATE, later(&FloatingDropdown::DropdownHideShow));
    autocomplete->Bind(wxEVT_MOVE, later(&FloatingDropdown::ParentMovedOrResized));
    autocomplete->Bind(wxEVT_SIZE, later(&FloatingDropdown::ParentMovedOrResized));
    for (wxWindow* parent = autocomplete->GetParent(); parent; parent = parent->GetParent()) {
        if (!dynamic_cast<wxScrollHelper*>(parent)) continue;
        for (const auto& type : {wxEVT_SCROLLWIN_LINEUP, wxEVT_SCROLLWIN_LINEDOWN, wxEVT_SCROLLWIN_PAGEUP,
                                 wxEVT_SCROLLWIN_PAGEDOWN, wxEVT_SCROLLWIN_THUMBTRACK}) {
            parent->Bind(type, later(&FloatingDropdown::ParentMovedOrResized));
        }
    }
    move_hide_timer_.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { DropdownHideShow(); });

    tasks_.Subscribe(topic::main_gui_move_event, [this] { ParentMovedOrResized(); });
    tasks_.Subscribe(topic::notify_page_change, [this] { DropdownHideShow(); });
}

wxWindow* FloatingDropdown::GetWindow() const {
    return frame_;
}

void FloatingDropdown::DropdownHideShow() {
    if (ShouldShow()) {
        ShowDropdown();
    } else {
        frame_->Hide();
    }
}

void FloatingDropdown::ContentsChanged() {
    last_attempted_width_ = 0;
    DropdownHideShow();
}

bool FloatingDropdown::ShouldShow() const {
    auto* top_level = dynamic_cast<wxTopLevelWindow*>(GetTLP(autocomplete_));
    const bool active = (top_level && top_level->IsActive()) || frame_->IsActive();
    return active && text_ctrl_->IsShownOnScreen() && WindowOrAnyTLPChildHasFocus(autocomplete_);
}

void FloatingDropdown::ShowDropdown() {
    const wxSize text_size = text_ctrl_->GetSize();
    const wxPoint position = client::ClientToScreen(text_ctrl_, {-2, text_size.y - 2});
    if (std::exchange(last_attempted_position_, position) != position) frame_->Move(position);
    if (!frame_->IsShown()) frame_->ShowWithoutActivating();
    if (std::exchange(last_attempted_width_, text_size.x) != text_size.x) {
        frame_->Fit();
        frame_->SetSize(text_size.x, wxDefaultCoord);
        frame_->Layout();
    }
}

void FloatingDropdown::ParentMovedOrResized() {
    const double now = GetNowPrecise();
    if (now - last_move_event_occurred_ > PAUSE_BETWEEN_MOVES) last_move_event_started_ = now;
    last_move_event_occurred_ = now;
    if (now - last_move_event_started_ <= MOVE_GRACE_PERIOD) return DropdownHideShow();

    frame_->Hide();
    move_hide_timer_.StartOnce(static_cast<int>(MOVE_GRACE_PERIOD * 1000));
}

}  // namespace tarvel::client
