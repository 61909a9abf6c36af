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
    AppendMenuItem(menu, "manage tag censorship", "Choose the tags that are hidden on each service.",
                   [&frame] { frame.ManageTagCensorship(&frame, {}); });
    AppendMenuItem(menu, "manage tag siblings", "Edit which tags are shown and searched as other tags.",
                   [&frame] { frame.ManageTagSiblings(&frame, {}); });
    AppendMenuItem(menu, "manage tag parents", "Edit which tags bring other tags with them.",
                   [&frame] { frame.ManageTagParents(&frame, {}); });
}

}  // namespace tarvel::client
