#include "client/gui/widgets/inputs/NetworkJobControl.h"

#include <fmt/format.h>

#include "client/downloader/network/NetworkJob.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/toolkit/SoftFrame.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

constexpr int64_t AUTO_OVERRIDE_SECONDS = 5;

}  // namespace

std::string GetDownloadProgressText(const NetworkJobStatus& status, bool is_done) {
    const std::string amount = status.bytes_to_read && status.bytes_to_read != status.bytes_read
                                   ? ConvertValueRangeToBytes(status.bytes_read, status.bytes_to_read)
                                   : ToHumanBytes(status.bytes_read);
    return is_done ? amount : fmt::format("{} {}/s", amount, ToHumanBytes(status.speed));
}

NetworkJobControl::NetworkJobControl(wxWindow* parent, GUIContext& context)
    : wxPanel(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxTAB_TRAVERSAL), context_(context) {
    status_text_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    progress_text_ = new BetterStaticText(this, "", wxALIGN_RIGHT | wxST_NO_AUTORESIZE);
    gauge_ = new Gauge(this);
    auto* cog_button = new BetterBitmapButton(this, GlobalBMPs::cog, [this] { ShowCogMenu(); });
    stop_button_ = new BetterBitmapButton(this, GlobalBMPs::stop, [this] { Cancel(); });

    SetSizer(Row({Grow(Column({Row({Grow(status_text_), progress_text_}), gauge_})), cog_button, stop_button_}));
    AddSoftFrame(this, 4);
    Hide();
    ShowJob();
}

void NetworkJobControl::SetNetworkJob(std::shared_ptr<NetworkJob> job) {
    if (job == job_) return;
    job_ = std::move(job);
    download_started_ = false;
    if (MainWindow* main_window = context_.main_window()) {
        if (job_) {
            main_window->RegisterUIUpdateWindow(this, [this] { TIMERUIUpdate(); });
        } else {
            main_window->UnregisterUIUpdateWindow(this);
        }
    }
    if (job_ && Show()) PostSizeChangedEvent(this);
    ShowJob();
}

void NetworkJobControl::Cancel() {
    if (job_) job_->Cancel("Cancelled by user.");
}

void NetworkJobControl::TIMERUIUpdate() {
    if (auto_override_bandwidth_ && job_ && !job_->NoEngineYet() && job_->ObeysBandwidth() &&
        TimeHasPassed(job_->GetCreationTime() + AUTO_OVERRIDE_SECONDS)) {
        job_->OverrideBandwidth();
    }
    MainWindow* main_window = context_.main_window();
    if (!main_window || main_window->IShouldRegularlyUpdate(this)) ShowJob();
}

void NetworkJobControl::ShowJob() {
    if (!job_ || job_->NoEngineYet()) {
        status_text_->SetText("");
        SetProgressText("");
        gauge_->SetProgress(0, 1);
        stop_button_->Disable();
        return;
    }
    const bool is_done = job_->IsDone();
    const NetworkJobStatus status = job_->GetStatus();
    download_started_ |= status.speed > 0;

    stop_button_->Enable(!is_done);
    status_text_->SetText(status.text);
    SetProgressText(download_started_ && !job_->HasError() ? GetDownloadProgressText(status, is_done) : "");
    if (is_done && !status.bytes_to_read) {
        gauge_->SetProgress(job_->HasError() ? 0 : 1, 1);  // nothing is left to pulse for
    } else {
        gauge_->SetProgress(status.bytes_read, status.bytes_to_read);
    }
}

// The width goes by the number of characters, so that the status beside it does not move with each new digit.
void NetworkJobControl::SetProgressText(const std::string& text) {
    progress_text_->SetText(text);
    const int width = ConvertTextToPixelWidth(this, static_cast<int>(text.size()) + 1);
    if (width == progress_text_->GetMinWidth()) return;
    progress_text_->SetMinSize({width, -1});
    Layout();
}

void NetworkJobControl::ShowCogMenu() {
    wxMenu* menu = CreateMenu();
    if (job_ && job_->CurrentlyWaitingOnConnectionError()) {
        AppendMenuItem(menu, "reattempt connection now",
                       "Stop waiting on a connection error and reattempt the job now.",
                       [job = job_] { job->OverrideConnectionErrorWait(); });
    }
    if (job_ && job_->ObeysBandwidth()) {
        AppendMenuItem(menu, "override bandwidth rules for this job",
                       "Tell the current job to ignore existing bandwidth rules and go ahead anyway.",
                       [job = job_] { job->OverrideBandwidth(); });
    }
    if (job_ && job_->IsWaitingForToken()) {
        AppendMenuItem(menu, "override gallery slot requirements for this job",
                       "Force-allow this download to proceed, ignoring the normal gallery wait times.",
                       [job = job_] { job->OverrideToken(); });
    }
    AppendSeparator(menu);
    AppendMenuCheckItem(
        menu, "auto-override bandwidth rules for all jobs here after five seconds",
        "Ignore existing bandwidth rules for all jobs under this control, instead waiting a flat five seconds.",
        auto_override_bandwidth_, [this] { FlipAutoOverrideBandwidth(); });
    ShowPopupMenu(this, menu);
}

}  // namespace tarvel::client
