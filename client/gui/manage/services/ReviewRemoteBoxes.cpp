#include "client/gui/manage/services/ReviewRemoteBoxes.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServiceRepository.h"
#include "client/downloader/network/NetworkJobTarvel.h"
#include "client/gui/manage/services/BusyButton.h"
#include "client/gui/manage/services/ConnectionBoxes.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

BandwidthGauges::BandwidthGauges(wxWindow* parent)
    : wxPanel(parent), summary_(new BetterStaticText(this)), row_(Row()) {
    SetSizer(Column({{summary_, wxSizerFlags().Expand()}, row_}));
}

void BandwidthGauges::SetValue(const std::string& summary, const std::vector<BandwidthGauge>& rules) {
    summary_->SetText(summary);
    if (gauges_.size() != rules.size()) {
        row_->Clear(true);
        gauges_.clear();
        while (gauges_.size() < rules.size()) {
            const auto flags = wxSizerFlags(1).Expand().Border(wxTOP | wxRIGHT, 4);
            AddToSizer(row_, {gauges_.emplace_back(new TextAndGauge(this)), flags});
        }
        PostSizeChangedEvent(this);
    }
    for (size_t i = 0; i < rules.size(); ++i) gauges_[i]->SetValue(rules[i].text, rules[i].value, rules[i].range);
}

// ---- the connection

ReviewNetworkUseBox::ReviewNetworkUseBox(wxWindow* parent, GUIContext& context, ServicePtr service)
    : ReviewServiceBox(parent, context, std::move(service), "this client's network use") {
    address_ = new BetterStaticText(this);
    status_ = WrappedText(this, "");
    accept_certificate_ = new BetterButton(this, "accept the new certificate", [this] { AcceptNewCertificate(); });
    accept_certificate_->Hide();
    bandwidth_ = new BandwidthGauges(this);
    Add({address_, status_, ButtonRow({accept_certificate_}), bandwidth_});
    tasks_.Subscribe(topic::notify_new_options, [this] { QueueShowService(); });  // all repositories may be paused
}

void ReviewNetworkUseBox::ShowService() {
    const auto service = GetServiceAs<ServiceRemote>();
    const repository::Credentials credentials = service->GetCredentials();
    const std::string status = service->GetStatusString();
    address_->SetText(fmt::format("{}:{}", credentials.GetHost(), credentials.GetPort()));
    status_->SetText(status);
    if (accept_certificate_->Show(TellsOfChangedCertificate(status))) PostSizeChangedEvent(this);
    bandwidth_->SetValue(service->GetBandwidthCurrentMonthSummary(), service->GetBandwidthStringsAndGaugeTuples());
}

void ReviewNetworkUseBox::AcceptNewCertificate() {
    if (!ForgetPinnedCertificate(this, context_, service_->GetServiceKey())) return;
    tasks_.Run(
        "refresh account", [service = GetServiceAs<ServiceRestricted>()] { service->SyncAccount(true); }, [] {},
        {.disable = {accept_certificate_}});
}

// ---- the account

ReviewAccountBox::ReviewAccountBox(wxWindow* parent, GUIContext& context, ServicePtr service)
    : ReviewServiceBox(parent, context, std::move(service),
                       "tarvel service account - shared by all clients using the same access key") {
    title_and_expiry_ = WrappedText(this, "");
    status_ = WrappedText(this, "");
    next_sync_ = new BetterStaticText(this);
    bandwidth_ = new BandwidthGauges(this);
    refresh_ = new BetterButton(this, "refresh account", [this] { RefreshAccount(); });
    copy_account_key_ = new BetterButton(this, "copy account key", [this] {
        ToClipboard(GetServiceAs<ServiceRestricted>()->GetAccount()->GetAccountKey().ToHex());
    });
    permissions_ = new MenuButton(this, "see special permissions", {});
    Add({title_and_expiry_, status_, next_sync_, bandwidth_, ButtonRow({refresh_, copy_account_key_, permissions_})});
    tasks_.Subscribe(topic::notify_new_options, [this] { QueueShowService(); });
}

void ReviewAccountBox::ShowService() {
    const auto service = GetServiceAs<ServiceRestricted>();
    const repository::AccountPtr account = service->GetAccount();
    title_and_expiry_->SetText(
        fmt::format("{} that {}", account->GetAccountType()->GetTitle(), account->GetExpiresString()));
    status_->SetText(account->GetStatusString());
    next_sync_->SetText(service->GetNextAccountSyncStatus());
    bandwidth_->SetValue(account->GetBandwidthCurrentMonthSummary(), account->GetBandwidthStringsAndGaugeTuples());
    refresh_->Enable(!refreshing_ && service->CanSyncAccount(false));
    copy_account_key_->Enable(!account->GetAccountKey().empty());

    MenuItems items;
    for (const std::string& text : account->GetAccountType()->GetPermissionStrings())
        items.push_back(MenuItem::Label(text));
    if (items.empty()) items.push_back(MenuItem::Label("no special permissions"));
    permissions_->SetMenuItems(std::move(items));
}

void ReviewAccountBox::RefreshAccount() {
    if (context_.legacy_options().Load()->pause_repo_sync) {
        throw VetoException(
            "All repositories are currently paused under the services->pause menu! Please unpause them "
            "and then try again!");
    }
    if (auto* repository = dynamic_cast<ServiceRepository*>(service_.get()); repository && repository->IsPaused()) {
        throw VetoException("The service is paused! Please unpause it to refresh its account.");
    }
    refreshing_ = true;
    auto options = BusyButton(refresh_, "fetching…");
    options.finally = [this, restore_label = options.finally] {
        restore_label();
        refreshing_ = false;
        QueueShowService();
    };
    options.on_error = [this](std::exception_ptr error) {
        ShowException(error);
        ShowMessageBox(this, DescribeError(error).text);
    };
    tasks_.Run(
        "refresh account", [service = GetServiceAs<ServiceRestricted>()] { service->SyncAccount(true); }, [] {},
        std::move(options));
}

}  // namespace tarvel::client
