#include "client/gui/manage/services/ReviewClientAPIBox.h"

#include <fmt/format.h>

#include "client/core/options/ClientPaths.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/dialogs/APIPermissionsPanels.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/http/api/APIManager.h"

namespace tarvel::client {

ReviewClientAPIBox::ReviewClientAPIBox(wxWindow* parent, GUIContext& context, ServicePtr service)
    : ReviewServiceBox(parent, context, std::move(service), "client api") {
    status_ = new BetterStaticText(this);
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<PermissionsPtr>(list_layout::client_api_permissions, [](const PermissionsPtr& permissions) {
        return ListRow{permissions->GetName(), permissions->GetBasicPermissionsString(),
                       permissions->GetAdvancedPermissionsString()};
    });
    list_->OnDelete([this] { Delete(); });
    panel->AddMenuButton(
        "add", {MenuItem::Normal("manually", "Enter the details of the share manually.",
                                 [this] { EditAndStore(APIPermissions()); }),
                MenuItem::Normal("from api request",
                                 "Listen for an access permission request from an external program via the API.",
                                 [this] { AddFromAPI(); })});
    panel->AddEditButton([this] { Edit(); });
    panel->AddButton("duplicate", [this] { Duplicate(); }, Enabled::ON_SELECTION);
    panel->AddDeleteButton();
    panel->AddSeparator();
    panel->AddButton("open client api base url", [this] { OpenBaseURL(); });
    panel->AddButton(
        "copy api access key", [this] { ToClipboard(list_->GetFirstSelected().value()->GetAccessKey().ToHex()); },
        Enabled::ON_SINGLE_SELECTION);
    Add({status_, Grow(panel)});
}

void ReviewClientAPIBox::ShowService() {
    status_->SetText(GetLocalServerStatus("client api"));
    list_->SetData(context_.api_manager().GetAllPermissions());
}

bool ReviewClientAPIBox::EditAndStore(const APIPermissions& permissions) {
    auto edited = EditInDialog<EditAPIPermissionsPanel>(this, "edit api access permissions", context_, permissions);
    if (!edited) return false;
    context_.api_manager().AddAccess(*edited);
    ShowService();
    list_->SelectDatas({*edited});
    return true;
}

void ReviewClientAPIBox::AddFromAPI() {
    if (!GetServiceAs<ServiceClientAPI>()->GetPort()) {
        return ShowMessageBox(this, "The service is not running, so you cannot add new access via the API!");
    }
    const auto alive = tasks_.token();
    PermissionsPtr requested;
    {
        DialogNullipotent dialog(this, "waiting for API access permissions request");
        auto* panel = new CaptureAPIAccessPermissionsRequestPanel(&dialog, context_.api_permissions_request());
        dialog.SetPanel(panel);
        dialog.ShowModal();
        requested = panel->GetAPIAccessPermissions();
    }
    if (requested && !alive.expired()) EditAndStore(*requested);
}

void ReviewClientAPIBox::Edit() {
    for (const PermissionsPtr& permissions : list_->GetSelected()) {
        if (!EditAndStore(*permissions)) return;
    }
}

void ReviewClientAPIBox::Duplicate() {
    std::vector<PermissionsPtr> all = context_.api_manager().GetAllPermissions();
    std::set<std::string> names = list_->GetNames();
    for (const PermissionsPtr& original : list_->GetSelected()) {
        const std::string name = GetNonDupeName(original->GetName(), names);
        names.insert(name);
        all.push_back(std::make_shared<APIPermissions>(name, GenerateKey(), original->GetBasicPermissions(),
                                                       original->GetSearchTagFilter()));
    }
    context_.api_manager().SetPermissions(all);
    ShowService();
}

void ReviewClientAPIBox::Delete() {
    std::vector<Bytes> access_keys;
    for (const PermissionsPtr& permissions : list_->GetSelected()) access_keys.push_back(permissions->GetAccessKey());
    if (access_keys.empty() || !ConfirmRemoval(this, access_keys.size(), {.focus_no = true})) return;
    context_.api_manager().DeleteAccess(access_keys);
    ShowService();
}

void ReviewClientAPIBox::OpenBaseURL() {
    const auto port = GetServiceAs<ServiceClientAPI>()->GetPort();
    if (!port) throw VetoException("The service is not running, so you cannot view it in a web browser!");
    LaunchURLInWebBrowser(fmt::format("http://127.0.0.1:{}/", *port), context_.options());
}

}  // namespace tarvel::client
