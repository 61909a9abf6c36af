#include "client/gui/shell/FrameSplash.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include <wx/dcbuffer.h>
#include <wx/wx.h>

#include "client/core/Topics.h"
#include "client/core/jobs/SplashTopics.h"
#include "client/gui/widgets/toolkit/GlobalBMPs.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {
constexpr int WIDTH = 480;
constexpr int HEIGHT = 280;
constexpr int PICTURE_WIDTH = 124;
constexpr int PICTURE_HEIGHT = 181;
constexpr int MARGIN = 15;

// A text that is too wide goes on in the next line if that is free.
void BreakLines(wxDC& dc, std::vector<wxString>& lines) {
    for (size_t i = 0; i + 1 < lines.size(); ++i) {
        wxArrayInt widths;
        dc.GetPartialTextExtents(lines[i], widths);
        const auto num_fitting = std::ranges::upper_bound(widths, WIDTH - MARGIN) - widths.begin();
        const size_t space = lines[i].rfind(' ', num_fitting);
        if (num_fitting == std::ssize(widths) || space == wxString::npos || !lines[i + 1].empty()) continue;
        lines[i + 1] = lines[i].Mid(space + 1);
        lines[i].Truncate(space);
    }
}

}  // namespace

void FrameSplashStatus::SetTitleText(const std::string& text, bool clear_undertexts, bool print_to_log) {
    if (print_to_log) DebugPrint(text);
    if (clear_undertexts) texts_ = {};
    texts_[0] = text;
}

void FrameSplashStatus::SetText(const std::string& text, bool print_to_log) {
    if (print_to_log && !text.empty()) Print(text);
    texts_[1] = text;
    texts_[2].clear();
}

FrameSplashPanel::FrameSplashPanel(wxWindow* parent, const FrameSplashStatus& status)
    : wxPanel(parent), status_(status) {
    const auto path = GetInstallation().static_dir / "tarvel_splash.png";
    if (std::error_code error; std::filesystem::exists(path, error))
        picture_.LoadFile(path.string(), wxBITMAP_TYPE_PNG);
    SetBackgroundStyle(wxBG_STYLE_PAINT);
    SetMinClientSize({WIDTH, HEIGHT});
    Bind(wxEVT_PAINT, [this](wxPaintEvent&) {
        wxAutoBufferedPaintDC dc(this);
        Redraw(dc);
    });
    Bind(wxEVT_LEFT_DOWN, [this](wxMouseEvent&) { drag_offset_ = GetParent()->GetPosition() - wxGetMousePosition(); });
    Bind(wxEVT_LEFT_UP, [this](wxMouseEvent&) { drag_offset_.reset(); });
    Bind(wxEVT_MOTION, [this](wxMouseEvent& event) { Drag(event); });
}

void FrameSplashPanel::Redraw(wxDC& dc) {
    dc.SetBackground(wxSystemSettings::GetColour(wxSYS_COLOUR_WINDOW));
    dc.Clear();
    dc.SetFont(wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT));
    dc.SetTextForeground(wxSystemSettings::GetColour(wxSYS_COLOUR_WINDOWTEXT));
    if (picture_.IsOk()) dc.DrawBitmap(picture_, (WIDTH - PICTURE_WIDTH) / 2, MARGIN, true);

    int y = MARGIN + PICTURE_HEIGHT;
    const int line_height = dc.GetCharHeight();
    const int gap = (HEIGHT - y - 3 * line_height) / 4;
    std::vector<wxString> lines;
    for (const std::string& text : status_.GetTexts()) lines.push_back(ReplaceInvalidUTF8(text));
    BreakLines(dc, lines);
    for (const wxString& text : lines) {
        const wxString line = wxControl::Ellipsize(text, dc, wxELLIPSIZE_END, WIDTH - MARGIN, wxELLIPSIZE_FLAGS_NONE);
        y += gap;
        dc.DrawText(line, (WIDTH - dc.GetTextExtent(line).x) / 2, y);
        y += line_height;
    }
}

void FrameSplashPanel::Drag(const wxMouseEvent& event) {
    if (drag_offset_ && event.LeftIsDown()) GetParent()->Move(wxGetMousePosition() + *drag_offset_);
}

FrameSplash::FrameSplash() : wxFrame(nullptr, wxID_ANY, "tarvel client", wxDefaultPosition, wxDefaultSize, wxCAPTION) {
    SetBackgroundColour(wxSystemSettings::GetColour(wxSYS_COLOUR_WINDOW));
    SetIcon(GetFrameIcon());
    FillUntilPainted(this);
    auto* panel = new FrameSplashPanel(this, status_);
    auto* sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(panel, wxSizerFlags(1).Expand());
    SetSizer(sizer);
    SetClientSize(sizer->GetMinSize());

    auto follow = [&](const Topic<std::string>& topic, std::function<void(const std::string&)> set) {
        tasks_.Subscribe(topic, [panel, set, post = tasks_.GetPoster()](const std::string& text) {
            const auto show = [panel, set, text] {
                set(text);
                panel->Refresh();
            };
            // Once the publisher is closed, topics arrive on the thread that shuts the client down.
            wxIsMainThread() ? show() : post(show);
        });
    };
    follow(topic::splash_set_title_text, [this](const auto& text) { status_.SetTitleText(text); });
    follow(topic::splash_set_title_text_quietly,
           [this](const auto& text) { status_.SetTitleText(text, false, false); });
    follow(topic::splash_set_status_text, [this](const auto& text) { status_.SetText(text); });
    follow(topic::splash_set_status_text_quietly, [this](const auto& text) { status_.SetText(text, false); });
    follow(topic::splash_set_status_subtext, [this](const auto& text) { status_.SetSubtext(text); });
    Bind(wxEVT_CLOSE_WINDOW, [](wxCloseEvent& event) { event.Skip(!event.CanVeto()); });  // only the controller ends it

    CentreOnScreen();
    Show();
    Raise();
}

void FrameSplash::MakeCancelShutdownButton() {
    cancel_shutdown_button_ = new wxButton(this, wxID_ANY, "stop shutdown maintenance");
    cancel_shutdown_button_->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { CancelShutdownMaintenance(); });
    GetSizer()->Prepend(cancel_shutdown_button_, wxSizerFlags().Expand().Border());
    SetClientSize(GetSizer()->GetMinSize());
    Layout();
}

void FrameSplash::CancelShutdownMaintenance() {
    cancel_shutdown_button_->SetLabel("stopping…");
    cancel_shutdown_button_->Disable();
    TG::do_idle_shutdown_work = false;
}

}  // namespace tarvel::client
