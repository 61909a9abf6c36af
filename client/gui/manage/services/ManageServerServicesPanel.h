#pragma once

#include "client/downloader/services/ServerAdministration.h"
#include "client/gui/manage/services/BackgroundCommitPanel.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

namespace tarvel::client {

// Adds, edits and deletes the services of a server. The opener has fetched them from it.
class ManageServerServicesPanel : public BackgroundCommitPanel {
public:
    ManageServerServicesPanel(wxWindow* parent, ServerAdministration server,
                              const ServerAdministration::Services& services);

    bool HasChanges() override { return !list_->HasExactly(former_); }

private:
    std::function<void()> PrepareCommit() override;

    // Returns the edited service with a name and a port that no other listed one has, or null on cancel.
    server::ServerServicePtr Edit(const server::ServerServicePtr& service);
    void Add(ServiceType service_type);
    void Delete();

    const ServerAdministration server_;
    const ServerAdministration::Services former_;
    BetterListCtrl<server::ServerServicePtr>* list_;
};

}  // namespace tarvel::client
