#pragma once

#include "client/core/commands/ShortcutSet.h"
#include "client/gui/manage/options/shortcuts/EditShortcutAndCommandPanel.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

namespace tarvel::client {

using ShortcutSetPtr = std::shared_ptr<ShortcutSet>;

// Edits the name and the rows of one shortcut set. Of rows with the same shortcut, the last one counts.
class EditShortcutSetPanel : public EditPanel<ShortcutSetPtr> {
public:
    EditShortcutSetPanel(wxWindow* parent, GUIContext& context, const ShortcutSet& set);

    ShortcutSetPtr GetValue() override;

private:
    using RowPtr = std::shared_ptr<const ShortcutAndCommand>;

    RowPtr EditRow(const ShortcutAndCommand& row);  // null on cancel

    GUIContext& context_;
    const bool is_custom_;
    TextCtrl* name_;
    BetterListCtrl<RowPtr>* list_;
};

}  // namespace tarvel::client
