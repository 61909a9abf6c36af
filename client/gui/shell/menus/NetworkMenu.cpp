#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/downloader/network/ConsentLogin.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/URLRouter.h"
#include "client/gui/shell/menus/DownloaderDefinitionsMenu.h"
#include "client/gui/shell/menus/Menus.h"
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

void FillDownloadersMenu(wxMenu* menu, FrameGUI& frame) {
    GUIContext& context = frame.context();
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
    AppendManageLoginsItem(menu, frame);
    AppendMenuItem(
        AppendSubmenu(menu, "DEBUG"), "do tumblr GDPR click-through", "Agree to that site's privacy form.", [&context] {
            context.workers().CallToThread("consent form", [&context] { LoginTumblrGDPR(context.network_engine()); });
        });
}

}  // namespace

void FillNetworkMenu(wxMenu* menu, FrameGUI& frame, const MenuData&) {
    FillPauseMenu(AppendSubmenu(menu, "pause"), frame.context());
    AppendSeparator(menu);
    FillDownloadersMenu(AppendSubmenu(menu, "downloaders"), frame);
    FillDownloaderDefinitionsMenu(AppendSubmenu(menu, "downloader definitions"), frame);
}

}  // namespace tarvel::client
