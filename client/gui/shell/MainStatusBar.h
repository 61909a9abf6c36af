#pragma once

#include <string_view>
#include <vector>

#include <wx/statusbr.h>

#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class FrameGUI;

// The main window's status bar: the current page's status, the data used, and what keeps the client busy. It refreshes
// every second, and soon after topic::set_status_bar_dirty. GUI thread only.
class MainStatusBar : public wxStatusBar {
public:
    explicit MainStatusBar(FrameGUI& frame);

    void RefreshStatusBar();
    void Stop() { tasks_.CancelAll(); }

private:
    void DoUpdateStatusText(int field) override;
    void RefreshBandwidth();
    void SetField(int field, std::string_view text);
    void ShareRoom();

    FrameGUI& frame_;
    std::vector<int> widths_;  // of the fields
    bool refresh_is_posted_ = false;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
