#include "client/gui/shell/MainStatusBar.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/controller/Controller.h"
#include "client/core/Topics.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/Menus.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {
enum Field { PAGE, BANDWIDTH, IDLE, WORKERS, CPU, DATABASE, NUM_FIELDS };
constexpr int COLUMNS[NUM_FIELDS] = {0, 17, 6, 11, 13, 14};  // the first takes what the others leave
}  // namespace

MainStatusBar::MainStatusBar(FrameGUI& frame)
    : wxStatusBar(&frame, wxID_ANY, wxSTB_SIZEGRIP | wxSTB_ELLIPSIZE_END | wxFULL_REPAINT_ON_RESIZE), frame_(frame) {
    SetFieldsCount(NUM_FIELDS);
    ShareRoom();
    Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
        event.Skip();
        ShareRoom();
    });

    tasks_.Subscribe(topic::set_status_bar_dirty, [this] {
        if (std::exchange(refresh_is_posted_, true)) return;
        tasks_.Post([this] {
            refresh_is_posted_ = false;
            RefreshStatusBar();
        });
    });
    tasks_.CallRepeating(0, 1, "status bar", [this] {
        RefreshStatusBar();
        RefreshBandwidth();
    });
}

void MainStatusBar::RefreshStatusBar() {
    if (frame_.IsIconized()) return;
    Controller& controller = frame_.context().controller();
    const Page* page = frame_.GetCurrentPage();
    if (!MenuIsOpen()) SetField(PAGE, page ? page->GetPrettyStatus() : "");  // a menu shows its help texts there
    SetField(IDLE, controller.CurrentlyIdle() ? "idle" : "");
    SetField(WORKERS, controller.GetThreadPoolBusyStatus());
    SetField(CPU, controller.SystemBusy() ? "CPU busy" : "");
    const auto [db_status, job_name] = controller.GetDBStatus();
    SetField(DATABASE, db_status);
    ShareRoom();
    if (ToWx(job_name) != GetToolTipText()) SetToolTipText(this, job_name);
}

void MainStatusBar::RefreshBandwidth() {
    if (frame_.IsIconized()) return;
    GUIContext& context = frame_.context();
    const auto tracker = context.bandwidth_manager().GetTracker(GLOBAL_NETWORK_CONTEXT);
    const int64_t seconds_since_boot = std::max<int64_t>(GetNow() - context.controller().GetBootTime(), 1);
    std::string text = ToHumanBytes(tracker->GetUsage(BANDWIDTH_TYPE_DATA, seconds_since_boot));
    if (const int64_t rate = tracker->GetUsage(BANDWIDTH_TYPE_DATA, 1, true); rate > 0) {
        text += fmt::format(" ({}/s)", ToHumanBytes(rate));
    }
    SetField(BANDWIDTH, text);
}

// The toolkit would paint the whole main window at once, also the parts that GTK has not laid out yet.
void MainStatusBar::DoUpdateStatusText(int field) {
    // A field that gets its first text may have no room yet, and a rectangle of negative size.
    if (wxRect rect; GetFieldRect(field, rect) && !rect.IsEmpty()) RefreshRect(rect);
}

void MainStatusBar::SetField(int field, std::string_view text) {
    SetStatusText(ToWx(text), field);  // which repaints only if the text is new
}

// Where the page's status would be cut off, the other fields take only what their texts need.
void MainStatusBar::ShareRoom() {
    const int step = ConvertTextToPixelWidth(this, 4);
    const int margins = 2 * (GetBorderX() + 3);  // of a field's text
    std::vector<int> widths{-1};
    std::vector<int> needed{-1};
    int room = GetClientSize().x - GetTextExtent(GetStatusText(PAGE)).x;
    for (int field = PAGE + 1; field < NUM_FIELDS; ++field) {
        widths.push_back(ConvertTextToPixelWidth(this, COLUMNS[field]));
        // In steps, so that a number that changes every second does not move the others.
        const wxString text = GetStatusText(field);
        const int width = (GetTextExtent(text).x + margins + step - 1) / step * step;
        needed.push_back(text.empty() ? 0 : std::min(width, widths.back()));
        room -= widths.back();
    }
    constexpr int BORDERS = 40;  // of the fields and the size grip
    if (room < BORDERS) widths = std::move(needed);
    if (widths == widths_) return;
    widths_ = std::move(widths);
    SetStatusWidths(NUM_FIELDS, widths_.data());
    Refresh();
}

}  // namespace tarvel::client
