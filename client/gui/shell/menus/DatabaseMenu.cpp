#include "client/controller/Controller.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/media/store/ClientFilesManager.h"

namespace tarvel::client {

namespace {

void FillMaintainMenu(wxMenu* menu, FrameGUI& frame) {
    wxMenu* files = AppendSubmenu(menu, "file maintenance");
    AppendOptionItem(files, frame.context(), "work during idle time", "Let file maintenance work while you are away.",
                     "file_maintenance_during_idle");
    AppendOptionItem(files, frame.context(), "work during normal time",
                     "Let file maintenance work, slowly, while you use the client.", "file_maintenance_during_active");
}

}  // namespace

void FillDatabaseMenu(wxMenu* menu, FrameGUI& frame, const MenuData&) {
    GUIContext& context = frame.context();
    if (context.files().AllLocationsAreDefault()) {
        AppendMenuItem(menu, "restore from a database backup", "Replace the database and the files with a backup.",
                       [&context] { context.controller().RestoreDatabase(); });
        AppendSeparator(menu);
    }
    FillMaintainMenu(AppendSubmenu(menu, "maintain"), frame);
}

}  // namespace tarvel::client
