#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/downloader/network/ConsentLogin.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/gui/manage/network/ReviewAllBandwidthPanel.h"
#include "client/gui/manage/network/ReviewNetworkJobs.h"
#include "client/gui/manage/network/ReviewNetworkSessionsPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/URLRouter.h"
#include "client/gui/shell/menus/DownloaderDefinitionsMenu.h"
#include "client/gui/shell/menus/ImportSettingsCommands.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/gui/widgets/dialogs/DialogManageUPnP.h"
#include "client/gui/widgets/windows/Frames.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

void FillPauseMenu(wxMenu* menu, GUIContext& context) {
    AppendPauseItem(menu, context, "subscriptions", "Pause the client's subscriptions.",
                    &LegacyOptions::pause_subs_sync, topic::notify_restart_subs_sync_daemon);
    AppendSeparator(menu);
    AppendMenuCheckItem(menu, "all new network traffic", "Let no new network job start.",
                        context.options().GetBoolean("pause_all_new_network_traffic"), [&context] {
                            context.network_engine().PausePlayNewJobs();
                            context.SaveClientOptions();
                        });
    AppendOptionItem(menu, context, "paged file import queues", "Pause the file queues of all import pages.",
                     "pause_all_file_queues");
    AppendOptionItem(menu, context, "gallery searches", "Pause the searches of all gallery pages.",
                     "pause_all_gallery_searches");
    AppendOptionItem(menu, context, "watcher checkers", "Pause the checks of all watchers.",
                     "pause_all_watcher_checkers");
}

void FillDataMenu(wxMenu* menu, FrameGUI& frame) {
    AppendMenuItem(menu, "review bandwidth usage", "See where you are using data, and set the limits.",
                   [&frame] { ShowInFrame<ReviewAllBandwidthPanel>(&frame, "review bandwidth", frame.context()); });
    AppendMenuItem(menu, "review current network jobs", "See the requests that are waiting or running.",
                   [&frame] { ShowInFrame<ReviewNetworkJobs>(&frame, "review network jobs", frame.context()); });
    AppendMenuItem(menu, "review session cookies", "See, edit and import the cookies of each site.", [&frame] {
        ShowInFrame<ReviewNetworkSessionsPanel>(&frame, "review session cookies", frame.context());
    });
    AppendMenuItem(menu, "manage http headers", "Edit the headers that are sent to each site.",
                   [&frame] { ManageNetworkHeaders(frame); });
    AppendSeparator(menu);
    AppendMenuItem(menu, "manage upnp", "See and edit your router's port mappings.",
                   [&frame] { DialogManageUPnP(&frame).ShowModal(); });
}

void FillDownloadersMenu(wxMenu* menu, FrameGUI& frame) {
    GUIContext& context = frame.context();
    AppendMenuItem(menu, "manage subscriptions", "Edit the searches that the client repeats in the background.",
                   [&frame] { ManageSubscriptions(frame); });
    if (context.options().GetBoolean("advanced_mode")) {
        AppendMenuItem(menu, "nudge subscriptions awake", "Let subscriptions that are due run now.",
                       [&context] { context.publisher().pub(topic::notify_restart_subs_sync_daemon); });
    }
    AppendSeparator(menu);
    wxMenu* clipboard = AppendSubmenu(menu, "watch clipboard for urls");
    auto restart = [&frame] { frame.url_router().RestartClipboardWatcher(); };
    AppendOptionItem(clipboard, context, "watcher urls", "Watch each thread whose URL you copy.",
                     "watch_clipboard_for_watcher_urls", restart);
    AppendOptionItem(clipboard, context, "other recognised urls", "Download each recognised URL that you copy.",
                     "watch_clipboard_for_other_recognised_urls", restart);
    AppendSeparator(menu);
    AppendImportDownloadersItem(menu, frame);
    AppendSeparator(menu);
    AppendMenuItem(menu, "manage default tag import options", "Choose the tags that downloads get by default.",
                   [&frame] { ManageDefaultTagImportOptions(frame); });
    AppendMenuItem(menu, "manage downloader and url display",
                   "Choose the downloaders that are offered first, and the URLs that the media viewer shows.",
                   [&frame] { ManageDownloaderDisplay(frame); });
    AppendSeparator(menu);
    AppendManageLoginsItem(menu, frame);
    if (const auto site = GetConsentSite()) {
        AppendMenuItem(AppendSubmenu(menu, "DEBUG"), "do tumblr GDPR click-through",
                       "Agree to that site's privacy form.", [&context, site] {
                           context.workers().CallToThread(
                               "consent form", [&context, site] { LoginTumblrGDPR(context.network_engine(), *site); });
                       });
    }
}

}  // namespace

void FillNetworkMenu(wxMenu* menu, FrameGUI& frame, const MenuData&) {
    FillPauseMenu(AppendSubmenu(menu, "pause"), frame.context());
    AppendSeparator(menu);
    FillDataMenu(AppendSubmenu(menu, "data"), frame);
    FillDownloadersMenu(AppendSubmenu(menu, "downloaders"), frame);
    FillDownloaderDefinitionsMenu(AppendSubmenu(menu, "downloader definitions"), frame);
}

}  // namespace tarvel::client
