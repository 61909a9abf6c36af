#include "client/gui/widgets/dialogs/DialogManageUPnP.h"

#include <fmt/format.h>

#include "client/gui/widgets/controls/Kit.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

constexpr const char* PORT_IS_TAKEN = "That external port already exists!";

ListRow GetRow(const UPnPMapping& mapping) {
    return {
        mapping.description,
        mapping.internal_client,
        {std::to_string(mapping.internal_port), mapping.internal_port},
        {std::to_string(mapping.external_port), mapping.external_port},
        mapping.protocol,
        {mapping.lease_time == 0 ? "indefinite" : TimeDeltaToPrettyTimeDelta(static_cast<double>(mapping.lease_time)),
         mapping.lease_time}};
}

std::optional<UPnPMapping> AskForMapping(wxWindow* parent, const UPnPMapping& mapping) {
    DialogInputUPnPMapping dialog(parent, mapping);
    return dialog.ShowModal() == wxID_OK ? std::optional(dialog.GetInfo()) : std::nullopt;
}

void AddMapping(const UPnPMapping& mapping) {
    AddUPnPMapping(mapping.internal_client, mapping.internal_port, mapping.external_port, mapping.protocol,
                   mapping.description, mapping.lease_time);
}

void ReplaceMapping(const UPnPMapping& old_mapping, const UPnPMapping& new_mapping) {
    RemoveUPnPMapping(old_mapping.external_port, old_mapping.protocol);
    try {
        AddMapping(new_mapping);
    } catch (...) {
        LogErrors([&] { AddMapping(old_mapping); });  // a refused edit must not delete the mapping
        throw;
    }
}

}  // namespace

std::pair<int, std::string> GetUPnPMappingKey(const UPnPMapping& mapping) {
    return {mapping.external_port, mapping.protocol};
}

DialogManageUPnP::DialogManageUPnP(wxWindow* parent) : Dialog(parent, "manage local upnp") {
    status_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    panel_ = new BetterListCtrlPanel(this);
    list_ = panel_->MakeList<UPnPMapping, &GetUPnPMappingKey>(list_layout::manage_upnp_mappings, GetRow);
    list_->OnDelete([this] { Remove(); });
    panel_->AddButton("add custom mapping", [this] { Add(); });
    panel_->AddEditButton([this] { Edit(); }, "edit mapping");
    panel_->AddButton("remove mapping", [this] { Remove(); }, Enabled::ON_SELECTION);
    SetContent(Column({status_, Grow(panel_), ButtonRow({NewDialogButton(this, wxID_OK, "ok")})}),
               {760, wxDefaultCoord});
    RefreshMappings();
}

void DialogManageUPnP::RefreshMappings() {
    status_->SetText("Refreshing mappings--please wait…");
    list_->SetData({});
    tasks_.Run("read upnp mappings", GetUPnPMappings,
               [this](const std::vector<UPnPMapping>& mappings) {
                   list_->SetData(mappings);
                   if (!external_ip_text_) FetchExternalIP();
                   status_->SetText(*external_ip_text_);
               },
               {.disable = {panel_}, .on_error = [this](std::exception_ptr error) {
                    status_->SetText("Could not load mappings.");
                    ShowException(error);
                    ShowMessageBox(this, fmt::format("Could not load mappings:\n\n{}", DescribeError(error).text));
                }});
}

void DialogManageUPnP::FetchExternalIP() {
    external_ip_text_ = "Loading external IP…";
    tasks_.Run(
        "read external ip",
        [] {
            try {
                return fmt::format("External IP: {}", GetExternalIP());
            } catch (const std::exception& error) {
                return fmt::format("Error finding external IP: {}", error.what());
            }
        },
        [this](const std::string& text) { status_->SetText(*(external_ip_text_ = text)); });
}

void DialogManageUPnP::ChangeMappings(std::function<void()> change) {
    tasks_.Run("change upnp mappings", std::move(change), [this] { RefreshMappings(); }, {.disable = {panel_}});
}

void DialogManageUPnP::Add() {
    auto mapping = AskForMapping(this, {"tarvel service", "", DEFAULT_SERVICE_PORT, DEFAULT_SERVICE_PORT, "TCP", 0});
    if (!mapping) return;
    if (list_->HasData(*mapping)) return ShowMessageBox(this, PORT_IS_TAKEN);
    ChangeMappings([mapping = *mapping]() mutable {
        mapping.internal_client = GetLocalIP();
        AddMapping(mapping);
    });
}

void DialogManageUPnP::Edit() {
    const auto alive = tasks_.token();
    std::vector<std::pair<UPnPMapping, UPnPMapping>> changes;
    for (const UPnPMapping& mapping : list_->GetSelected()) {
        const auto edited = AskForMapping(this, mapping);
        if (!edited) break;
        if (GetUPnPMappingKey(*edited) != GetUPnPMappingKey(mapping) && list_->HasData(*edited)) {
            ShowMessageBox(this, PORT_IS_TAKEN);
            break;
        }
        changes.emplace_back(mapping, *edited);
    }
    if (changes.empty() || alive.expired()) return;
    ChangeMappings([changes] {
        for (const auto& [old_mapping, new_mapping] : changes) ReplaceMapping(old_mapping, new_mapping);
    });
}

void DialogManageUPnP::Remove() {
    ChangeMappings([mappings = list_->GetSelected()] {
        for (const UPnPMapping& mapping : mappings) RemoveUPnPMapping(mapping.external_port, mapping.protocol);
    });
}

DialogInputUPnPMapping::DialogInputUPnPMapping(wxWindow* parent, const UPnPMapping& mapping)
    : Dialog(parent, "configure upnp mapping"), internal_client_(mapping.internal_client) {
    external_port_ = new SpinCtrl(this, 0, 65535, mapping.external_port);
    protocol_ = new BetterChoice<std::string>(this, {{"TCP", "TCP"}, {"UDP", "UDP"}}, mapping.protocol);
    internal_port_ = new SpinCtrl(this, 0, 65535, mapping.internal_port);
    description_ = new TextCtrl(this, mapping.description);
    SetMinSizeInCharacters(description_, 32);
    duration_ = new SpinCtrl(this, 0, 86400, mapping.lease_time);
    SetContent(
        Column({WrapInGrid(this, {{"external port: ", external_port_},
                                  {"protocol type: ", protocol_},
                                  {"internal port: ", internal_port_},
                                  {"description: ", description_},
                                  {"duration (0 = indefinite): ", duration_}}),
                ButtonRow({NewDialogButton(this, wxID_OK, "OK"), NewDialogButton(this, wxID_CANCEL, "Cancel")})}));
    SetFocusLater(external_port_);
}

UPnPMapping DialogInputUPnPMapping::GetInfo() const {
    return {description_->GetText(),    internal_client_,      internal_port_->GetValue(),
            external_port_->GetValue(), protocol_->GetValue(), duration_->GetValue()};
}

}  // namespace tarvel::client
