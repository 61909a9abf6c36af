#pragma once

#include <memory>
#include <string>

#include <wx/panel.h>

#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

class BetterStaticText;
class Gauge;
class NetworkJob;
struct NetworkJobStatus;

// "1.5MB/3MB 200KB/s". The speed is left out once the job is done.
std::string GetDownloadProgressText(const NetworkJobStatus& status, bool is_done);

// A strip that shows the status and progress of one network job, and lets the user cancel it or override its waits. It
// follows the job on the main window's UI timer. Hidden until it gets its first job. GUI thread only.
class NetworkJobControl : public wxPanel {
public:
    NetworkJobControl(wxWindow* parent, GUIContext& context);

    void SetNetworkJob(std::shared_ptr<NetworkJob> job);  // may be null
    void ClearNetworkJob() { SetNetworkJob(nullptr); }
    void Cancel();
    void FlipAutoOverrideBandwidth() { auto_override_bandwidth_ = !auto_override_bandwidth_; }
    void TIMERUIUpdate();

private:
    void ShowCogMenu();
    void ShowJob();
    void SetProgressText(const std::string& text);

    GUIContext& context_;
    std::shared_ptr<NetworkJob> job_;
    bool download_started_ = false;
    bool auto_override_bandwidth_ = false;

    BetterStaticText* status_text_;
    BetterStaticText* progress_text_;
    Gauge* gauge_;
    wxWindow* stop_button_;
};

}  // namespace tarvel::client
