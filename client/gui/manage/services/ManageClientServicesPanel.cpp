#include "client/gui/manage/services/ManageClientServicesPanel.h"

#include <functional>

#include <fmt/format.h>

#include "client/core/db_actions/ServiceActions.h"
#include "client/core/services/ServiceRemote.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/services/PendingUploads.h"
#include "client/gui/manage/services/EditClientServicePanel.h"
#include "client/gui/manage/services/ReviewContentBoxes.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/EditObjectInDialog.h"
#include "foundation/base/model/Keys.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

ListRow GetRow(const ServicePtr& service) {
    const ServiceType type = service->GetServiceType();
    const bool deletable = Contains(ADDREMOVABLE_SERVICES, type);
    const char* text = Contains(MUST_HAVE_AT_LEAST_ONE_SERVICES, type) ? "must have at least one"
                       : deletable                                     ? "yes"
                                                                       : "";
    return {service_string_lookup[type], service->GetName(), {text, deletable}};
}

bool MayBeDeleted(const ServicePtr& service) {
    return Contains(ADDREMOVABLE_SERVICES, service->GetServiceType());
}

// The session and the pinned certificate belong to the account and the server that the service had until now.
void ForgetFormerServers(NetworkSessionManager& sessions, const std::vector<ServicePtr>& former,
                         const std::vector<ServicePtr>& services) {
    for (const ServicePtr& service : services) {
        const auto before = std::ranges::find(former, service->GetServiceKey(), &Service::GetServiceKey);
        const auto* remote = dynamic_cast<const ServiceRemote*>(service.get());
        if (before == former.end() || !remote) continue;
        const auto old_credentials = dynamic_cast<const ServiceRemote&>(**before).GetCredentials();
        const auto credentials = remote->GetCredentials();
        if (credentials == old_credentials) continue;
        sessions.ClearSession(NetworkContext(NETWORK_CONTEXT_TARVEL, service->GetServiceKey()));
        if (credentials.GetAddress() != old_credentials.GetAddress()) {
            sessions.ClearPinnedCertificate(service->GetServiceKey());
        }
    }
}

}  // namespace

ManageClientServicesPanel::ManageClientServicesPanel(wxWindow* parent, GUIContext& context)
    : BackgroundCommitPanel(parent), context_(context), original_services_(context.services().GetServices({}, false)) {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<ServicePtr>(list_layout::manage_services, GetRow);
    list_->OnDelete([this] { Delete(); });

    MenuItems add_items;
    for (ServiceType type : ADDREMOVABLE_SERVICES) {
        const char* text = service_string_lookup[type];
        add_items.push_back(MenuItem::Normal(text, fmt::format("Add a new {}.", text), [this, type] { Add(type); }));
    }
    panel->AddMenuButton("add", std::move(add_items));
    panel->AddEditButton([this] { list_->EditSelected([this](const ServicePtr& service) { return Edit(service); }); });
    panel->AddButton(
        "delete", [this] { list_->ProcessDeleteAction(); },
        [this] { return std::ranges::any_of(list_->GetSelected(), MayBeDeleted); });

    list_->SetData(original_services_);
    SetSizer(Column({Grow(panel)}));
}

ServicePtr ManageClientServicesPanel::Edit(const ServicePtr& service) {
    const ServicePtr edited = EditObjectInDialog<EditClientServicePanel>(this, "edit service", service, context_);
    if (edited) edited->SetName(GetNonDupeName(edited->GetName(), list_->GetNames(service)));
    return edited;
}

void ManageClientServicesPanel::Add(ServiceType service_type) {
    if (ServicePtr service = Edit(GenerateService(GenerateKey(), service_type, "new service"))) {
        list_->AddData(service);
        list_->Sort();
    }
}

void ManageClientServicesPanel::Delete() {
    std::vector<ServicePtr> doomed = list_->GetSelected();
    std::erase_if(doomed, std::not_fn(MayBeDeleted));
    for (ServiceType type : MUST_HAVE_AT_LEAST_ONE_SERVICES) {
        auto count = [type](const auto& services) {
            return std::ranges::count(services, type, &Service::GetServiceType);
        };
        if (count(doomed) > 0 && count(doomed) == count(list_->GetData())) {
            return ShowMessageBox(this, fmt::format("Unfortunately, you must have at least one service of the type "
                                                    "\"{}\". You cannot delete them all.",
                                                    service_string_lookup[type]));
        }
    }
    if (doomed.empty()) return;
    tasks_.Run(
        "see what goes with services",
        [&db = context_.db(), doomed, stored = original_services_] {
            std::vector<std::string> lines;
            bool gets_tags = false;
            for (const ServicePtr& service : doomed) {
                lines.push_back(service->GetName());
                if (std::ranges::count(stored, service->GetServiceKey(), &Service::GetServiceKey) == 0) continue;
                gets_tags |= Contains(TAG_SERVICES, service->GetServiceType());
                const std::string content = DescribeServiceCounts(
                    service->GetServiceType(), db.Read(action::service_info, service->GetServiceKey()));
                if (!content.empty()) lines.back() += fmt::format(" - {}", content);
                if (const std::string loss = DescribeLossOfService(db, *service); !loss.empty())
                    lines.back() += fmt::format("\n{}", loss);
            }
            if (gets_tags) {
                lines.emplace_back(
                    "\nTheir tag siblings and parents go, too. Downloads, subscriptions and duplicate merges that put "
                    "tags there will put them nowhere, until you choose another tag service in their options.");
            }
            return lines;
        },
        [this, doomed](const std::vector<std::string>& lines) {
            if (ConfirmServiceDeletion(this, lines)) list_->DeleteDatas(doomed);
        },
        {.disable = {this}});
}

std::function<void()> ManageClientServicesPanel::PrepareCommit() {
    std::vector<ServicePtr> services = list_->GetData();
    auto has = [](const std::vector<ServicePtr>& list, const ServicePtr& service) {
        return std::ranges::count(list, service->GetServiceKey(), &Service::GetServiceKey) > 0;
    };
    std::vector<std::string> deleted_names;
    for (const ServicePtr& service : original_services_) {
        if (!has(services, service)) deleted_names.push_back(service->GetName());
    }
    CheckServicesMayBeDeleted(this, deleted_names);
    // A service that a worker added while the dialog was open must not be deleted with all its content.
    for (const ServicePtr& service : context_.services().GetServices()) {
        if (!has(original_services_, service) && !has(services, service)) services.push_back(service);
    }
    return [&context = context_, former = original_services_, services] {
        ForgetFormerServers(context.session_manager(), former, services);
        context.SetServices(services);
    };
}

}  // namespace tarvel::client
