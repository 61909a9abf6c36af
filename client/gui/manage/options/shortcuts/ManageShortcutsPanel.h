#pragma once

#include "client/gui/manage/options/shortcuts/EditShortcutSetPanel.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

// The built-in shortcut sets and the user's own. The lists are filled once the database has been read. GUI thread only.
class ManageShortcutsPanel : public ManagePanel {
public:
    ManageShortcutsPanel(wxWindow* parent, GUIContext& context);

    void CommitChanges() override;
    bool HasChanges() override {
        return !built_in_->HasExactly(original_built_in_) || !custom_->HasExactly(original_custom_);
    }

private:
    using SetList = BetterListCtrl<ShortcutSetPtr>;

    wxWindow* MakeBuiltInBox();
    wxWindow* MakeCustomBox();
    void ShowSets(const std::vector<SerialisablePtr>& stored);
    ShortcutSetPtr Edit(const ShortcutSetPtr& set);  // null on cancel
    void UpdateSetsInUse();                          // by viewers, after renames and deletions

    GUIContext& context_;
    SetList* built_in_;
    SetList* custom_;
    std::vector<ShortcutSetPtr> original_built_in_, original_custom_;
    std::map<ShortcutSetPtr, std::string> stored_names_;  // of custom sets, also once they are edited
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
