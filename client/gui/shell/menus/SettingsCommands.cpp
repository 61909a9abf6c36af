#include "client/gui/shell/menus/SettingsCommands.h"

#include "client/core/Topics.h"
#include "client/gui/manage/options/ManageOptionsPanel.h"
#include "client/gui/manage/options/shortcuts/ManageShortcutsPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/tags/TagListTopics.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/runtime/RuntimeTopics.h"

namespace tarvel::client {

void ManageOptions(FrameGUI& frame) {
    Publisher& publisher = frame.context().publisher();
    ManageInDialog<ManageOptionsPanel>(&frame, {"manage options", "manage_options_dialog"}, frame.context());

    publisher.pub(topic::wake_daemons);
    publisher.pub(topic::set_status_bar_dirty);
    publisher.pub(topic::refresh_page_name, Bytes());  // of all pages
    publisher.pub(topic::notify_new_colourset);
    publisher.pub(topic::notify_new_favourite_tags);
}

void ManageShortcuts(FrameGUI& frame) {
    ManageInDialog<ManageShortcutsPanel>(&frame, "manage shortcuts", frame.context());
}

}  // namespace tarvel::client
