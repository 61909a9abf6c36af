#include "client/gui/manage/services/ManageServerServicesPanel.h"

#include "client/gui/manage/services/EditServersideService.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/EditObjectInDialog.h"
#include "foundation/base/model/Keys.h"

namespace tarvel::client {

using server::ServerService;
using server::ServerServicePtr;

namespace {

constexpr ListLayout SERVER_SERVICES{"server_services", 6, 24, {{{"port", 8}, {"name", STRETCH}, {"type", 34}}}};

}  // namespace

ManageServerServicesPanel::ManageServerServicesPanel(wxWindow* parent, ServerAdministration server,
                                                     const ServerAdministration::Services& services)
    : BackgroundCommitPanel(parent), server_(std::move(server)), former_(services) {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<ServerServicePtr>(SERVER_SERVICES, [](const ServerServicePtr& service) {
        return ListRow{{std::to_string(service->GetPort()), service->GetPort()},
                       service->GetName(),
                       {service_string_lookup[service->GetServiceType()], service->GetServiceType()}};
    });
    list_->OnDelete([this] { Delete(); });
    panel->AddMenuButton(
        "add",
        {MenuItem::Normal("tag repository", "Create a new tag repository.", [this] { Add(TAG_REPOSITORY); }),
         MenuItem::Normal("file repository", "Create a new file repository.", [this] { Add(FILE_REPOSITORY); })});
    panel->AddEditButton([this] { list_->EditSelected([this](const auto& service) { return Edit(service); }); });
    panel->AddDeleteButton();
    list_->SetData(services);
    SetSizer(Column({Grow(panel)}));
}

ServerServicePtr ManageServerServicesPanel::Edit(const ServerServicePtr& service) {
    const ServerServicePtr edited = EditObjectInDialog<EditServersideService>(this, "edit serverside service", service);
    if (!edited) return nullptr;
    auto others = list_->GetData();
    std::erase(others, service);
    edited->SetName(GetNonDupeName(edited->GetName(), list_->GetNames(service)));
    if (std::ranges::count(others, edited->GetPort(), &ServerService::GetPort) > 0)
        edited->SetPort(GetNextFreePort(others));
    return edited;
}

void ManageServerServicesPanel::Add(ServiceType service_type) {
    const int port = GetNextFreePort(list_->GetData());
    if (auto service = Edit(ServerService::GenerateService(GenerateKey(), service_type, "new service", port))) {
        list_->AddData(service);
        list_->Sort();
    }
}

void ManageServerServicesPanel::Delete() {
    const auto selected = list_->GetSelected();
    std::vector<std::string> names;
    for (const ServerServicePtr& service : selected) names.push_back(service->GetName());
    if (selected.empty() || !ConfirmServiceDeletion(this, names)) return;
    list_->DeleteDatas(selected);
}

std::function<void()> ManageServerServicesPanel::PrepareCommit() {
    const auto services = list_->GetData();
    std::set<int> ports;
    for (const ServerServicePtr& service : services) {
        if (!ports.insert(service->GetPort()).second) {
            throw VetoException("It looks like some of those services share ports! Please give them unique ports!");
        }
    }
    std::vector<std::string> deleted_names;
    for (const ServerServicePtr& service : former_) {
        if (std::ranges::count(services, service->GetServiceKey(), &ServerService::GetServiceKey) == 0)
            deleted_names.push_back(service->GetName());
    }
    CheckServicesMayBeDeleted(this, deleted_names);
    return [server = server_, former = former_, services] { server.SetServices(former, services); };
}

}  // namespace tarvel::client
