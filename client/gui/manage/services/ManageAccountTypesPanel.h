#pragma once

#include "client/downloader/services/ServerAdministration.h"
#include "client/gui/manage/services/BackgroundCommitPanel.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

namespace tarvel::client {

// Adds, edits and deletes the account types of one service of a server. The opener has fetched them from it.
class ManageAccountTypesPanel : public BackgroundCommitPanel {
public:
    ManageAccountTypesPanel(wxWindow* parent, ServerAdministration server,
                            const ServerAdministration::AccountTypes& types);

    bool HasChanges() override { return !list_->HasExactly(original_); }

private:
    std::function<void()> PrepareCommit() override;

    repository::AccountTypePtr Edit(const repository::AccountTypePtr& type);  // null on cancel
    void Add();
    void Delete();

    const ServerAdministration server_;
    const std::vector<repository::AccountTypePtr> original_;
    BetterListCtrl<repository::AccountTypePtr>* list_;
    std::map<Bytes, Bytes> replacements_;  // from the key of each deleted type to that of the type its accounts get
};

}  // namespace tarvel::client
