#include <fmt/format.h>

#include "client/controller/Controller.h"
#include "client/core/Topics.h"
#include "client/core/commands/ShortcutActions.h"
#include "client/core/options/ClientPaths.h"
#include "client/gui/manage/files/ReviewLibraryStatistics.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/ServiceCommands.h"
#include "client/gui/shell/menus/AboutWindow.h"
#include "client/gui/shell/menus/DebugActions.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/gui/widgets/toolkit/GlobalBMPs.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/RuntimeTopics.h"

namespace tarvel::client {

namespace {

MenuCallback OpenHelpPage(GUIContext& context, const char* file_name) {
    return [&context, file_name] { LaunchPathInWebBrowser(GetInstallation().help_dir / file_name, context.options()); };
}

void AppendFlagItem(wxMenu* menu, std::string_view label, std::atomic<bool>& flag) {
    AppendMenuCheckItem(menu, label, fmt::format("Switch the {} on or off.", label), flag, [&flag] { flag = !flag; });
}

void FillDebugModesMenu(wxMenu* menu, GUIContext& context) {
    AppendMenuCheckItem(menu, "force idle mode", "Make the client count as idle, so that maintenance runs.",
                        TG::force_idle_mode, [&context] { FlipForceIdleMode(context); });
    AppendFlagItem(menu, "no page limit mode", TG::no_page_limit_mode);
    AppendFlagItem(menu, "thumbnail debug mode", TG::thumbnail_debug_mode);
    AppendMenuItem(menu, "simulate a wake from sleep", "Act as if the computer had just woken from sleep.",
                   [&context] { context.controller().SimulateWakeFromSleepEvent(); });
}

void FillProfileModesMenu(wxMenu* menu) {
    AppendFlagItem(menu, "db profile mode", TG::db_profile_mode);
    AppendFlagItem(menu, "menu profile mode", TG::menu_profile_mode);
    AppendFlagItem(menu, "pubsub profile mode", TG::pubsub_profile_mode);
    AppendMenuCheckItem(
        menu, "ui timer profile mode", "Switch the ui timer profile mode on or off.", TG::ui_timer_profile_mode, [] {
            TG::ui_timer_profile_mode = !TG::ui_timer_profile_mode;
            ShowText(fmt::format("ui timer profile mode {}", TG::ui_timer_profile_mode ? "activated" : "deactivated"));
        });
}

void FillReportModesMenu(wxMenu* menu) {
    AppendFlagItem(menu, "callto report mode", TG::callto_report_mode);
    AppendFlagItem(menu, "daemon report mode", TG::daemon_report_mode);
    AppendFlagItem(menu, "db report mode", TG::db_report_mode);
    AppendFlagItem(menu, "file import report mode", TG::file_import_report_mode);
    AppendFlagItem(menu, "file report mode", TG::file_report_mode);
    AppendFlagItem(menu, "gui report mode", TG::gui_report_mode);
    AppendFlagItem(menu, "hover window report mode", TG::hover_window_report_mode);
    AppendFlagItem(menu, "media load report mode", TG::media_load_report_mode);
    AppendFlagItem(menu, "network report mode", TG::network_report_mode);
    AppendFlagItem(menu, "pubsub report mode", TG::pubsub_report_mode);
    AppendFlagItem(menu, "similar files metadata generation report mode", TG::phash_generation_report_mode);
    AppendFlagItem(menu, "shortcut report mode", TG::shortcut_report_mode);
    AppendFlagItem(menu, "subprocess report mode", TG::subprocess_report_mode);
    AppendFlagItem(menu, "subscription report mode", TG::subscription_report_mode);
}

void FillDebugMenu(wxMenu* menu, FrameGUI& frame) {
    FillDebugModesMenu(AppendSubmenu(menu, "debug modes"), frame.context());
    FillProfileModesMenu(AppendSubmenu(menu, "profile modes"));
    FillReportModesMenu(AppendSubmenu(menu, "report modes"));
    FillGUIActionsMenu(AppendSubmenu(menu, "gui actions"), frame);
    FillDataActionsMenu(AppendSubmenu(menu, "data actions"), frame);
    FillNetworkActionsMenu(AppendSubmenu(menu, "network actions"), frame);
    AppendMenuItem(menu, "run and initialise server for testing",
                   "Start a server beside the client, with a tag and a file repository.",
                   [&frame] { AutoServerSetup(frame); });
}

}  // namespace

void FlipForceIdleMode(GUIContext& context) {
    TG::force_idle_mode = !TG::force_idle_mode;
    context.publisher().pub(topic::wake_idle_workers);
    context.publisher().pub(topic::set_status_bar_dirty);
}

void FillHelpMenu(wxMenu* menu, FrameGUI& frame, const MenuData&) {
    GUIContext& context = frame.context();
    AppendMenuItem(menu, "help and getting started guide", "Open the local help in your web browser.",
                   OpenHelpPage(context, "index.html"));
    wxMenu* links = AppendSubmenu(menu, "links");
    AppendMenuBitmapItem(links, "client api", "Read how other programs can use the client.", GlobalBMPs::link,
                         OpenHelpPage(context, "client_api.html"));
    AppendMenuBitmapItem(links, "database recovery", "Read what to do when the database is damaged.", GlobalBMPs::help,
                         OpenHelpPage(context, "database recovery.txt"));
    AppendMenuItem(menu, "changelog", "Open the list of changes in your web browser.",
                   OpenHelpPage(context, "changelog.html"));
    AppendSeparator(menu);
    AppendMenuItem(menu, "add the public tag repository", "Set the client up with the public tag repository.",
                   [&frame] { AutoRepoSetup(frame); });
    AppendSeparator(menu);
    AppendMenuItem(menu, "library statistics", "See how much you have collected, viewed and sorted out.",
                   [&frame] { ShowLibraryStatistics(&frame, frame.context(), frame.tasks()); });
    AppendSeparator(menu);
    AppendMenuCheckItem(menu, "darkmode", "Use the dark colours for thumbnails, tag lists and the media viewer.",
                        context.options().GetString("current_colourset") == "darkmode",
                        [&frame] { frame.FlipDarkmode(); });
    AppendOptionItem(menu, context, "advanced mode", "Show the menu items and controls for experienced users.",
                     "advanced_mode");
    AppendSeparator(menu);
    FillDebugMenu(AppendSubmenu(menu, "debug"), frame);
    AppendSeparator(menu);
    AppendMenuItem(menu, "hardcoded shortcuts", "List the shortcuts that cannot be changed.",
                   [&frame] { ShowMessageBox(&frame, SHORTCUT_HELP); });
    AppendMenuItem(menu, "about", "See the versions of the client and its components.",
                   [&frame] { ShowAboutWindow(frame); });
}

}  // namespace tarvel::client
