#include "client/controller/Controller.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/menus/Menus.h"
#include "foundation/runtime/system/Launching.h"

namespace tarvel::client {

namespace {

void FillFoldersMenu(wxMenu* menu, FrameGUI& frame, const MenuData& /*data*/) {
    wxMenu* pause = AppendSubmenu(menu, "pause");
    AppendPauseItem(pause, frame.context(), "import folders", "Pause the client's import folders.",
                    &LegacyOptions::pause_import_folders_sync, topic::notify_restart_import_folders_daemon);
    AppendSeparator(menu);
}

void FillOpenMenu(wxMenu* menu, GUIContext& context) {
    AppendMenuItem(menu, "installation directory", "Open the folder that the client is installed in.",
                   [] { LaunchDirectory(GetInstallation().base_dir); });
    AppendMenuItem(menu, "database directory", "Open the folder that holds the client's database.",
                   [&context] { LaunchDirectory(context.controller().GetDBDir()); });
}

}  // namespace

void FillFileMenu(wxMenu* menu, FrameGUI& frame, const MenuData& data) {
    AppendMenuItem(menu, "import files", "Add new files to the database.", [&frame] { frame.ImportFiles(); });
    AppendSeparator(menu);
    FillFoldersMenu(AppendSubmenu(menu, "import and export folders"), frame, data);
    AppendSeparator(menu);
    FillOpenMenu(AppendSubmenu(menu, "open"), frame.context());
    AppendSeparator(menu);
    AppendMenuItem(menu, "restart", "Shut the client down and start it again.", [&frame] { frame.Exit(true); });
    AppendMenuItem(menu, "exit and force shutdown maintenance",
                   "Shut the client down and run the maintenance that is due.", [&frame] { frame.Exit(false, true); });
    AppendMenuItem(menu, "exit", "Shut the client down.", [&frame] { frame.Exit(); });
}

}  // namespace tarvel::client
