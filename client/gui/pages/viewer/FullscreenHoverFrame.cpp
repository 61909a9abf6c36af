#include "client/gui/pages/viewer/FullscreenHoverFrame.h"

#include <algorithm>

#include <wx/dialog.h>
#include <wx/settings.h>

#include "client/core/Topics.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/pages/viewer/Canvas.h"
#include "client/gui/pages/viewer/MediaWindow.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/toolkit/SoftFrame.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/CanvasTopics.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Geometry.h"
#include "client/gui/widgets/windows/Menus.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

bool IsDialogOpen() {
    return std::any_of(wxTopLevelWindows.begin(), wxTopLevelWindows.end(),
                       [](wxWindow* window) { return dynamic_cast<wxDialog*>(window) && window->IsShown(); });
}

void Report(std::string_view what, const wxRect& rect) {
    if (!TG::hover_window_report_mode) return;
    ShowText(fmt::format("The hover window at ({}, {}), {}x{}, {}.", rect.x, rect.y, rect.width, rect.height, what));
}

}  // namespace

FullscreenHoverFrame::FullscreenHoverFrame(Canvas& canvas, bool always_on_top)
    : canvas_(canvas), context_(canvas.context()), canvas_key_(canvas.GetCanvasKey()), always_on_top_(always_on_top) {
    Hide();
    Create(&canvas, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxBORDER_NONE, "overlay");
    AddSoftFrame(this);
    SetCanFocus(false);
    SetBackgroundColour(wxSystemSettings::GetColour(wxSYS_COLOUR_FRAMEBK));
    SetCursor(wxCURSOR_ARROW);

    // A click between its controls must not reach the canvas, where it could keep or delete a file.
    BindMouseEvents(this, [this](wxMouseEvent& event) {
        if (event.GetEventType() == wxEVT_MOUSEWHEEL) canvas_.ProcessWindowEvent(event);
        event.Skip(false);
    });
    Bind(EVT_SIZE_CHANGED, [this](wxCommandEvent&) {
        if (IsShown()) SizeAndPosition();
    });

    tasks_.Subscribe(topic::canvas_new_display_media, [this](const Bytes& key, const MediaPtr& media) {
        if (key != canvas_key_) return;
        current_media_ = std::dynamic_pointer_cast<MediaSingleton>(media);
        Invalidate();
    });
    tasks_.Subscribe(topic::content_updates_gui, [this](const ContentUpdatesPtr& updates) {
        if (current_media_ && !stale_ && UpdatesTouchFile(*updates, current_media_->GetHash())) Invalidate();
    });
}

void FullscreenHoverFrame::Invalidate() {
    stale_ = true;
    if (IsShown()) Appear();
}

void FullscreenHoverFrame::SendCommand(const std::string& name) {
    if (canvas_.IgnoresClicks()) return;
    context_.publisher().pub(topic::canvas_application_command, ApplicationCommand(name), canvas_key_);
}

void FullscreenHoverFrame::SendTopic(const Topic<Bytes>& topic) {
    if (canvas_.IgnoresClicks()) return;
    context_.publisher().pub(topic, canvas_key_);
}

BetterBitmapButton* FullscreenHoverFrame::NewButton(const StaticBitmap& icon, std::string_view tooltip,
                                                    std::function<void()> callback) {
    auto* button = new BetterBitmapButton(this, icon, std::move(callback), tooltip);
    button->SetCanFocus(false);
    return button;
}

BetterBitmapButton* FullscreenHoverFrame::NewCommandButton(const StaticBitmap& icon, std::string tooltip,
                                                           const std::string& command) {
    BetterBitmapButton* button = NewButton(icon, {}, [this, command] { SendCommand(command); });
    button->SetToolTipWithShortcuts(std::move(tooltip), command);
    return button;
}

bool FullscreenHoverFrame::IsInPosition(wxPoint pointer) {
    wxRect area = GetIdealRect(GetHoverLayout());
    if (!area.IsEmpty()) area.height = std::max(area.height, 50);
    return area.Contains(pointer) || (IsShown() && GetRect().Contains(pointer));
}

std::vector<FullscreenHoverFrame*> FullscreenHoverFrame::GetAll() const {
    std::vector<FullscreenHoverFrame*> all;
    for (wxWindow* child : canvas_.GetChildren()) {
        if (auto* hover = dynamic_cast<FullscreenHoverFrame*>(child)) all.push_back(hover);
    }
    return all;
}

HoverLayout FullscreenHoverFrame::GetHoverLayout() const {
    HoverContents contents;
    for (const FullscreenHoverFrame* hover : GetAll()) hover->AddNeeds(contents);
    return {canvas_.GetClientSize(), contents};
}

wxRect FullscreenHoverFrame::CutToContent(wxRect rect) const {
    rect.height = std::min(rect.height, GetBestSize().y);
    return rect;
}

void FullscreenHoverFrame::ShowOrHide(wxPoint pointer) {
    if (!canvas_.IsShownOnScreen()) return Disappear();
    if (always_on_top_ || context_.options().GetBoolean("always_show_hover_windows")) return Appear();
    const MediaSingletonPtr& media = canvas_.GetCurrentMedia();  // current_media_ may follow a little later
    if (!media) return Disappear();
    if (MenuIsOpen()) return;

    const wxWindow* focused = GetFocusTLP();
    const bool focus_is_good = focused == GetTLP(this);
    if (!IsInPosition(pointer) || IsDialogOpen() || (focused && !focus_is_good)) return Disappear();
    const bool over_flash = media->GetMime() == APPLICATION_FLASH && canvas_.MouseIsOverMedia();
    if (!focus_is_good || over_flash || canvas_.MouseIsNearAnimationBar()) return;
    Appear();
}

void FullscreenHoverFrame::SizeAndPosition() {
    const wxRect ideal = GetIdealRect(GetHoverLayout());
    if (ideal != GetRect()) SetSize(ideal, wxSIZE_ALLOW_MINUS_ONE);
}

void FullscreenHoverFrame::Appear() {
    const bool updates = std::exchange(stale_, false);
    if (updates) {
        UpdateControls();
        InvalidateBestSize();
    }
    if (!HasContent() || GetIdealRect(GetHoverLayout()).IsEmpty()) return Disappear();
    SizeAndPosition();
    if (updates) Layout();
    if (!Show()) return;
    Raise();
    Report("shows", GetRect());
}

void FullscreenHoverFrame::Disappear() {
    if (!IsShown()) return;
    if (IsDescendant(FindFocus())) canvas_.SetFocus();  // a hidden window with the focus would swallow all keys
    Hide();
    Report("hides", GetRect());
}

}  // namespace tarvel::client
