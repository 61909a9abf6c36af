#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServiceRestricted.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/services/RepositorySync.h"
#include "client/gui/manage/services/ReviewServicesPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/ServiceCommands.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/gui/widgets/dialogs/AccountDialogs.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/Frames.h"

namespace tarvel::client {

namespace {

// Offers what the user's account on the service may do.
void FillServiceMenu(wxMenu* menu, FrameGUI& frame, const ServiceRestricted& service) {
    const ServiceKey& key = service.GetServiceKey();
    auto append = [&](const char* label, const char* description, void (*command)(FrameGUI&, const ServiceKey&)) {
        AppendMenuItem(menu, label, description, [&frame, key, command] { command(frame, key); });
    };
    auto may_overrule = [&](ContentType content_type) {
        return service.HasPermission(content_type, PERMISSION_ACTION_OVERRULE);
    };
    if (service.GetServiceType() == SERVER_ADMIN && !may_overrule(CONTENT_TYPE_SERVICES)) return;

    if (service.HasPermission(CONTENT_TYPE_ACCOUNTS, PERMISSION_ACTION_CREATE)) {
        AppendMenuItem(menu, "create new accounts", "Make registration keys for new users.",
                       [&frame, key] { DialogGenerateNewAccounts(&frame, frame.context(), key).ShowModal(); });
    }
    if (may_overrule(CONTENT_TYPE_ACCOUNTS)) {
        AppendMenuItem(menu, "modify an account", "Change an account's type or expiry.",
                       [&frame] { ShowMessageBox(&frame, "this does not work yet!"); });
        append("get an account's info", "See what an account has uploaded.", ShowAccountInfo);
        if (service.GetServiceType() == FILE_REPOSITORY) {
            append("get an uploader's ip address", "See from where a file was uploaded.", FetchIP);
        }
    }
    if (may_overrule(CONTENT_TYPE_ACCOUNT_TYPES)) {
        AppendSeparator(menu);
        append("manage account types", "Edit what each kind of account may do.", ManageAccountTypes);
    }
    if (service.GetServiceType() == SERVER_ADMIN) {
        AppendSeparator(menu);
        append("manage services", "Add, edit and delete the server's services.", ManageServerServices);
        append("make a backup", "Let the server copy its database and files.", BackupService);
    }
}

void FillAdministrationMenu(wxMenu* menu, FrameGUI& frame) {
    using Types = ServicesManager::Types;
    for (const Types& types : {Types(REPOSITORIES.begin(), REPOSITORIES.end()), Types{SERVER_ADMIN}}) {
        for (const ServicePtr& service : frame.context().services().GetServices(types, false)) {
            FillServiceMenu(AppendSubmenu(menu, service->GetName()), frame, static_cast<ServiceRestricted&>(*service));
        }
    }
}

}  // namespace

void FillServicesMenu(wxMenu* menu, FrameGUI& frame, const MenuData&) {
    AppendPauseItem(AppendSubmenu(menu, "pause"), frame.context(), "repositories synchronisation",
                    "Pause the synchronisation with all repositories.", &LegacyOptions::pause_repo_sync,
                    topic::notify_restart_repo_sync_daemon);
    AppendSeparator(menu);
    AppendMenuItem(menu, "review services", "See what your services hold and what they are doing.", [&frame] {
        ShowInFrame<ReviewServicesPanel>(&frame, {"review services", "review_services"}, frame.context());
    });
    AppendMenuItem(menu, "manage services", "Add, edit and delete the client's services.",
                   [&frame] { ManageServices(frame); });
    FillAdministrationMenu(AppendSubmenu(menu, "administrate services"), frame);
    AppendSeparator(menu);
    AppendMenuItem(menu, "import repository update files",
                   "Add update files from a folder instead of downloading them.",
                   [&frame] { ImportUpdateFiles(frame); });
    AppendSeparator(menu);
    AppendMenuItem(menu, "manage tag censorship", "Choose the tags that are hidden on each service.",
                   [&frame] { frame.ManageTagCensorship(&frame, {}); });
    AppendMenuItem(menu, "manage tag siblings", "Edit which tags are shown and searched as other tags.",
                   [&frame] { frame.ManageTagSiblings(&frame, {}); });
    AppendMenuItem(menu, "manage tag parents", "Edit which tags bring other tags with them.",
                   [&frame] { frame.ManageTagParents(&frame, {}); });
}

}  // namespace tarvel::client
