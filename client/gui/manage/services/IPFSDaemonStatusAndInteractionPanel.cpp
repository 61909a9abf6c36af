#include "client/gui/manage/services/IPFSDaemonStatusAndInteractionPanel.h"

#include <fmt/format.h>

#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/IPFSDaemon.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

IPFSDaemonStatusAndInteractionPanel::IPFSDaemonStatusAndInteractionPanel(wxWindow* parent,
                                                                         std::function<ServicePtr()> get_service)
    : StaticBox(parent, "ipfs daemon"), get_service_(std::move(get_service)) {
    check_daemon_ = new BetterButton(this, "check daemon", [this] { CheckDaemon(); });
    daemon_status_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    check_nocopy_ = new BetterButton(this, "check nocopy", [this] { CheckNoCopy(); });
    nocopy_status_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    enable_nocopy_ = new BetterButton(this, "enable nocopy", [this] { EnableNoCopy(); });

    const int width = std::max(check_daemon_->GetBestSize().x, check_nocopy_->GetBestSize().x);
    for (BetterButton* button : {check_daemon_, check_nocopy_}) button->SetMinSize({width, wxDefaultCoord});
    for (BetterButton* button : {check_daemon_, check_nocopy_, enable_nocopy_}) button->Disable();
    Add({Row({check_daemon_, {daemon_status_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}}),
         Row({check_nocopy_, {nocopy_status_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, enable_nocopy_})});
    tasks_.Post([this] { CheckDaemon(); });  // the editor that builds the service is not complete yet
}

template <class Ask>
void IPFSDaemonStatusAndInteractionPanel::AskDaemon(Ask ask, std::function<void(const Status&)> then) {
    auto describe = [](const std::exception& error) { return Status{false, fmt::format("Problem: {}", error.what())}; };
    ServicePtr service;
    try {
        service = get_service_();
    } catch (const VetoException& error) {
        return then(describe(error));
    }
    tasks_.Run(
        "ask ipfs daemon",
        [=]() -> Status {
            try {
                IPFSDaemon daemon(GetImportContext(), service);
                return ask(daemon);
            } catch (const std::exception& error) {
                return describe(error);
            }
        },
        std::move(then));
}

void IPFSDaemonStatusAndInteractionPanel::CheckDaemon() {
    for (BetterButton* button : {check_daemon_, check_nocopy_, enable_nocopy_}) button->Disable();
    daemon_status_->SetText("checking…");
    AskDaemon(
        [](IPFSDaemon& daemon) { return Status{true, fmt::format("Running version {}.", daemon.GetDaemonVersion())}; },
        [this](const Status& status) {
            daemon_status_->SetText(status.text);
            check_daemon_->Enable();
            if (status.good) CheckNoCopy();
        });
}

void IPFSDaemonStatusAndInteractionPanel::CheckNoCopy() {
    check_nocopy_->Disable();
    nocopy_status_->SetText("checking…");
    AskDaemon(
        [](IPFSDaemon& daemon) {
            return daemon.GetNoCopyEnabled() ? Status{true, "Nocopy is enabled."}
                                             : Status{false, "Nocopy is not enabled."};
        },
        [this](const Status& status) {
            nocopy_status_->SetText(status.text);
            check_nocopy_->Enable();
            enable_nocopy_->Enable(!status.good);
        });
}

void IPFSDaemonStatusAndInteractionPanel::EnableNoCopy() {
    enable_nocopy_->Disable();
    AskDaemon([](IPFSDaemon& daemon) { return Status{daemon.EnableNoCopy(true), ""}; },
              [this](const Status& status) {
                  if (status.good) return CheckNoCopy();
                  enable_nocopy_->Enable();
                  const auto alive = tasks_.token();
                  if (!status.text.empty()) ShowMessageBox(this, status.text);
                  if (!alive.expired()) ShowMessageBox(this, "Unfortunately, was unable to set nocopy configuration.");
              });
}

}  // namespace tarvel::client
