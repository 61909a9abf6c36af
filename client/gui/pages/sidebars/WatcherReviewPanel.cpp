#include "client/gui/pages/sidebars/WatcherReviewPanel.h"

#include <fmt/format.h>

#include "client/downloader/domains/URLTools.h"
#include "client/gui/editors/importing/GallerySeedLogStatusControl.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

WatcherReviewPanel::WatcherReviewPanel(wxWindow* parent, GUIContext& context, Bytes page_key, std::string_view title)
    : ImporterReviewPanel(parent, context, std::move(page_key), title) {
    subject_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    url_ = new TextCtrl(this, "", wxTE_READONLY);
    Add({subject_, url_, MakeFilesBox("file imports"), MakeCheckerBox()});
    AddOptionsButtons();
    SetWatcher(nullptr);
}

wxWindow* WatcherReviewPanel::MakeCheckerBox() {
    auto* box = new StaticBox(this, "checker");
    file_velocity_ = new BetterStaticText(box, "", wxST_ELLIPSIZE_END);
    pause_checking_ =
        new BetterBitmapButton(box, GlobalBMPs::pause, [this] { PauseChecking(); }, "pause or resume the checking");
    watcher_status_ = new BetterStaticText(box, "", wxST_ELLIPSIZE_END);
    check_now_ = new BetterButton(box, "check now", [this] { CheckNow(); });
    log_status_ = new GallerySeedLogStatusControl(box, context_, {.read_only = true});
    checker_options_ =
        new CheckerOptionsButton(box, std::make_shared<CheckerOptions>(), [this](const CheckerOptionsPtr& options) {
            // Setting them reschedules the watcher, which merely showing it must not do.
            if (watcher_ && options != watcher_->GetCheckerOptions()) watcher_->SetCheckerOptions(options);
        });
    page_job_ = new NetworkJobControl(box, context_);
    box->Add({Row({{file_velocity_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, pause_checking_}),
              Row({{watcher_status_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, check_now_}), log_status_, checker_options_,
              page_job_});
    return box;
}

void WatcherReviewPanel::SetWatcher(WatcherImportPtr watcher) {
    watcher_ = std::move(watcher);
    for (BetterStaticText* text : {subject_, file_velocity_, watcher_status_}) text->SetText("");
    ShowPaused(pause_checking_, false);
    url_->SetText(watcher_ ? RemoveUserInfo(watcher_->GetURL()) : "");
    if (watcher_) checker_options_->SetValue(watcher_->GetCheckerOptions());
    ShowImporter(watcher_);
}

void WatcherReviewPanel::PauseChecking() {
    if (watcher_) watcher_->PausePlayChecking();
    UpdateStatus();
}

void WatcherReviewPanel::CheckNow() {
    if (watcher_) watcher_->CheckNow();
    UpdateStatus();
}

void WatcherReviewPanel::ShowStatus() {
    const WatcherImport::Status status = watcher_->GetStatus();
    subject_->SetText(status.subject.empty() || status.subject == "unknown subject" ? "no subject" : status.subject);
    ShowFileStatus(GetPausableStatus(status.file_status, status.files_paused, "pausing, "), status.files_paused);
    file_velocity_->SetText(status.file_velocity_status);
    watcher_status_->SetText(GetCheckerStatusText(status));
    ShowPaused(pause_checking_, status.checking_paused);
    pause_checking_->Enable(status.checking_status == CHECKER_STATUS_OK);
    check_now_->Enable(!status.check_now);
}

std::string GetCheckerStatusText(const WatcherImport::Status& status) {
    if (!status.watcher_status.empty()) return status.watcher_status;
    if (status.checking_paused) return "paused";
    if (!status.next_check_time) return "";
    if (TimeHasPassed(status.next_check_time)) return "checking imminently";
    return fmt::format("next check {}", TimestampToPrettyTimeDelta(status.next_check_time, "now", 0));
}

}  // namespace tarvel::client
