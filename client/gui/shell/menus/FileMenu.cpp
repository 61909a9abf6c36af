#include "client/core/options/LegacyOptions.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/gui/shell/FolderCommands.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/gui/shell/menus/SettingsCommands.h"
#include "client/media/export/ExportFolder.h"
#include "client/media/export/ExportPaths.h"
#include "foundation/runtime/system/Launching.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

// An item for each folder, and one for all of them if there are several.
void FillFolderNamesMenu(wxMenu* menu, FrameGUI& frame, const std::set<std::string>& names, std::string_view all_label,
                         void (*run)(FrameGUI&, std::optional<std::string>)) {
    if (names.size() > 1) {
        AppendMenuItem(menu, all_label, "Let all of these folders work now, except for those that are paused.",
                       [&frame, run] { run(frame, std::nullopt); });
        AppendSeparator(menu);
    }
    for (const std::string& name : names) {
        AppendMenuItem(menu, name, "Let this folder work now.", [&frame, run, name] { run(frame, name); });
    }
}

void FillFoldersMenu(wxMenu* menu, FrameGUI& frame, const MenuData& data) {
    wxMenu* pause = AppendSubmenu(menu, "pause");
    AppendPauseItem(pause, frame.context(), "import folders", "Pause the client's import folders.",
                    &LegacyOptions::pause_import_folders_sync, topic::notify_restart_import_folders_daemon);
    AppendPauseItem(pause, frame.context(), "export folders", "Pause the client's export folders.",
                    &LegacyOptions::pause_export_folders_sync, topic::notify_restart_export_folders_daemon);
    AppendSeparator(menu);
    FillFolderNamesMenu(AppendSubmenu(menu, "check import folder now"), frame, data.import_folder_names, "check all",
                        CheckImportFolder);
    FillFolderNamesMenu(AppendSubmenu(menu, "check export folder now"), frame, data.export_folder_names, "run all",
                        RunExportFolder);
    AppendSeparator(menu);
    AppendMenuItem(menu, "manage import folders", "Manage the folders from which the client imports files by itself.",
                   [&frame] { ManageImportFolders(frame); });
    AppendMenuItem(menu, "manage export folders", "Manage the folders to which the client exports files by itself.",
                   [&frame] { ManageExportFolders(frame); });
}

void FillOpenMenu(wxMenu* menu, GUIContext& context) {
    AppendMenuItem(menu, "installation directory", "Open the folder that the client is installed in.",
                   [] { LaunchDirectory(GetInstallation().base_dir); });
    AppendMenuItem(menu, "database directory", "Open the folder that holds the client's database.",
                   [] { LaunchDirectory(GetDatabaseFolder()); });
    AppendMenuItem(menu, "quick export directory", "Open the folder that files are exported to by default.",
                   [&context] { LaunchDirectory(GetExportPath(*context.legacy_options().Load())); });
}

}  // namespace

void FillFileMenu(wxMenu* menu, FrameGUI& frame, const MenuData& data) {
    AppendMenuItem(menu, "import files", "Add new files to the database.", [&frame] { frame.ImportFiles(); });
    AppendSeparator(menu);
    FillFoldersMenu(AppendSubmenu(menu, "import and export folders"), frame, data);
    AppendSeparator(menu);
    FillOpenMenu(AppendSubmenu(menu, "open"), frame.context());
    AppendSeparator(menu);
    AppendMenuItem(menu, "options", "Change how the client looks and works.", [&frame] { ManageOptions(frame); });
    AppendMenuItem(menu, "shortcuts", "Change the keyboard and mouse shortcuts.", [&frame] { ManageShortcuts(frame); });
    AppendSeparator(menu);
    AppendMenuItem(menu, "restart", "Shut the client down and start it again.", [&frame] { frame.Exit(true); });
    AppendMenuItem(menu, "exit and force shutdown maintenance",
                   "Shut the client down and run the maintenance that is due.", [&frame] { frame.Exit(false, true); });
    AppendMenuItem(menu, "exit", "Shut the client down.", [&frame] { frame.Exit(); });
}

}  // namespace tarvel::client
