#include "client/gui/editors/parsers/ScriptManagementControl.h"

#include "client/core/options/ClientPaths.h"
#include "client/downloader/network/LookupNode.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/MainWindow.h"

namespace tarvel::client {

ScriptManagementControl::ScriptManagementControl(wxWindow* parent, GUIContext& context)
    : StaticBox(parent, "script control"), context_(context) {
    status_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    gauge_ = new Gauge(this);
    link_button_ =
        new BetterBitmapButton(this, GlobalBMPs::link, [this] { ShowLinksMenu(); }, "urls found by the script");
    cancel_button_ = new BetterBitmapButton(this, GlobalBMPs::stop, [this] { job_key_->Cancel(); }, "cancel");
    Add({status_, Row({{gauge_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, link_button_, cancel_button_})});
    ShowJob();
}

void ScriptManagementControl::SetJobKey(JobKeyPtr job_key) {
    job_key_ = std::move(job_key);
    if (MainWindow* main_window = context_.main_window())
        main_window->RegisterUIUpdateWindow(this, [this] { ShowJob(); });
    ShowJob();
}

void ScriptManagementControl::ShowJob() {
    const PopupGauge empty{0, 1};
    const PopupGauge gauge = job_key_ ? job_key_->GetIfHasVariable(script_gauge).value_or(empty) : empty;
    status_->SetText(job_key_ ? job_key_->GetIfHasVariable(script_status).value_or("") : "");
    gauge_->SetProgress(gauge.value, gauge.range);
    link_button_->Enable(job_key_ && !job_key_->GetURLs().empty());
    cancel_button_->Enable(job_key_ && !job_key_->IsDone());
    if (!job_key_ && context_.main_window()) context_.main_window()->UnregisterUIUpdateWindow(this);
}

void ScriptManagementControl::ShowLinksMenu() {
    wxMenu* menu = CreateMenu();
    for (const std::string& url : job_key_->GetURLs()) {
        AppendMenuItem(menu, url, "launch this url in your browser",
                       [this, url] { LaunchURLInWebBrowser(url, context_.options()); });
    }
    ShowPopupMenu(this, menu);
}

}  // namespace tarvel::client
