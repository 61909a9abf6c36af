#pragma once

#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/media/store/MissingFolders.h"

namespace tarvel::client {

class GUIContext;

// Lets the user say where missing folders of the file store are now. It is shown while the client boots, and needs
// nothing of the context but the database. GUI thread only.
class RepairFileSystemPanel : public ManagePanel {
public:
    RepairFileSystemPanel(wxWindow* parent, GUIContext& context, const std::set<MissingFolder>& missing);

    void CommitChanges() override;  // waits for the database
    bool HasChanges() override { return !corrections_.empty(); }

private:
    ListRow GetRow(const MissingFolder& folder) const;
    bool HasFolder(const std::filesystem::path& location, const std::string& prefix) const;
    void SetLocationOfSelected();
    void AddPossibleLocation();

    GUIContext& context_;
    std::map<std::string, std::filesystem::path> corrections_;  // by prefix
    mutable std::map<std::filesystem::path, bool> are_there_;   // locations, as of the user's last click
    BetterListCtrl<MissingFolder>* list_;
};

}  // namespace tarvel::client
