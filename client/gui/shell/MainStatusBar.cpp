#include "client/gui/shell/MainStatusBar.h"

#include <fmt/format.h>

#include "client/controller/Controller.h"
#include "client/core/Topics.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/base/Menus.h"
#include "client/gui/widgets/base/WindowHelpers.h"
#include "client/gui/widgets/base/WxText.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {
enum Field { PAGE, BANDWIDTH, IDLE, WORKERS, CPU, DATABASE, NUM_FIELDS };
}

MainStatusBar::MainStatusBar(FrameGUI& frame)
    : wxStatusBar(&frame, wxID_ANY, wxSTB_SIZEGRIP | wxSTB_ELLIPSIZE_END | wxFULL_REPAINT_ON_RESIZE), frame_(frame) {
    auto width = [this](int columns) { return ConvertTextToPixelWidth(this, columns); };
    const int widths[NUM_FIELDS] = {-1, width(17), width(6), width(11), width(13), width(14)};
    SetFieldsCount(NUM_FIELDS, widths);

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
    if (wxRect rect; GetFieldRect(field, rect)) RefreshRect(rect);
}

void MainStatusBar::SetField(int field, std::string_view text) {
    SetStatusText(ToWx(text), field);  // which repaints only if the text is new
}

}  // namespace tarvel::client
