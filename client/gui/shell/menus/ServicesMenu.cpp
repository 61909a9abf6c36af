#include "client/core/options/LegacyOptions.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/menus/Menus.h"
#include "foundation/runtime/RuntimeTopics.h"

namespace tarvel::client {

void FillServicesMenu(wxMenu* menu, FrameGUI& frame, const MenuData&) {
    AppendPauseItem(AppendSubmenu(menu, "pause"), frame.context(), "repositories synchronisation",
                    "Pause the synchronisation with all repositories.", &LegacyOptions::pause_repo_sync,
                    topic::wake_idle_workers);
    AppendSeparator(menu);
}

}  // namespace tarvel::client
