#include "client/gui/manage/services/EditServersideService.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/BandwidthRulesCtrl.h"
#include "client/gui/widgets/inputs/BytesControls.h"

namespace tarvel::client {

namespace {

constexpr int64_t PROPOSED_MAX_STORAGE = int64_t{5} << 30;

std::shared_ptr<SerialisableDictionary> GetSettings(const server::ServerService& service) {
    return std::get<std::shared_ptr<SerialisableDictionary>>(service.ToTuple());
}

}  // namespace

EditServersideService::EditServersideService(wxWindow* parent, const server::ServerService& service)
    : EditPanel(parent), service_(service.Duplicate()) {
    const auto settings = GetSettings(*service_);
    auto make_summary = [&](wxWindow* box, const char* tracker) {
        return new BetterStaticText(box, settings->Get<BandwidthTracker>(tracker)->GetCurrentMonthSummary());
    };

    auto* basic = new StaticBox(this, "basic information");
    name_ = new TextCtrl(basic, service.GetName());
    port_ = new SpinCtrl(basic, 1, 65535, service.GetPort());
    upnp_port_ = new NoneableSpinCtrl(
        basic, {.message = "external upnp port", .none_phrase = "do not forward port", .min = 1, .max = 65535},
        service.GetPort());
    upnp_port_->SetValue(service.GetUPnPPort());
    basic->Add({WrapInGrid(basic, {{"name: ", name_}, {"port: ", port_}, {"upnp port: ", upnp_port_}}),
                make_summary(basic, "bandwidth_tracker")});
    bandwidth_rules_ = new BandwidthRulesCtrl(this, *settings->Get<BandwidthRules>("bandwidth_rules"));
    BetterBoxSizer* column = Column({basic, Grow(bandwidth_rules_)});

    if (service.GetServiceType() == FILE_REPOSITORY) {
        auto* box = new StaticBox(this, "file repository");
        log_uploader_ips_ = new CheckBox(box, settings->Get<bool>("log_uploader_ips"));
        max_storage_ = new NoneableBytesControl(box, PROPOSED_MAX_STORAGE);
        max_storage_->SetValue(settings->Get<std::optional<int64_t>>("max_storage"));
        box->Add(WrapInGrid(
            box, {{"log file uploader IP addresses?: ", log_uploader_ips_}, {"max file storage: ", max_storage_}}));
        AddToSizer(column, box);
    } else if (service.GetServiceType() == SERVER_ADMIN) {
        auto* box = new StaticBox(this, "server-wide bandwidth");
        box->Add(make_summary(box, "server_bandwidth_tracker"));
        server_bandwidth_rules_ = new BandwidthRulesCtrl(box, *settings->Get<BandwidthRules>("server_bandwidth_rules"));
        box->Add(Grow(server_bandwidth_rules_));
        AddToSizer(column, Grow(box));
    }
    SetSizer(column);
    name_->SelectAll();
    SetFocusLater(name_);
}

server::ServerServicePtr EditServersideService::GetValue() {
    if (name_->GetText().empty()) throw VetoException("Please enter a name!");
    const auto settings = GetSettings(*service_);
    settings->Set("upnp_port", upnp_port_->GetValue());
    settings->Set("bandwidth_rules", bandwidth_rules_->GetValue());
    if (max_storage_) {
        settings->Set("log_uploader_ips", log_uploader_ips_->GetValue());
        settings->Set("max_storage", max_storage_->GetValue());
    }
    if (server_bandwidth_rules_) settings->Set("server_bandwidth_rules", server_bandwidth_rules_->GetValue());
    return server::ServerService::GenerateService(service_->GetServiceKey(), service_->GetServiceType(),
                                                  name_->GetText(), port_->GetValue(), settings);
}

std::string EditServersideService::DescribeValue() {
    const server::ServerServicePtr service = GetValue();
    return fmt::format("{} {} {}", service->GetName(), service->GetPort(), GetSettings(*service)->DumpToString());
}

}  // namespace tarvel::client
