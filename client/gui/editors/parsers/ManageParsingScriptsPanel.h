#pragma once

#include "client/gui/editors/parsers/EditParsingScriptFileLookupPanel.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"

namespace tarvel::client {

// Edits the file lookup scripts of the database. It is disabled until they are read.
class ManageParsingScriptsPanel : public ManagePanel {
public:
    ManageParsingScriptsPanel(wxWindow* parent, GUIContext& context);

    void CommitChanges() override;
    bool HasChanges() override { return !scripts_->HasExactly(original_); }

private:
    void AddButtons(BetterListCtrlPanel* panel);
    LookupScriptPtr CopyUnderFreeName(const ParseRootFileLookup& script,
                                      const LookupScriptPtr& replaced = nullptr) const;
    bool AddIfScript(const SerialisablePtr& object);
    void AddNew();
    void Edit();
    void ImportFromPng();

    GUIContext& context_;
    bool loaded_ = false;
    std::vector<LookupScriptPtr> original_;
    BetterListCtrl<LookupScriptPtr>* scripts_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
