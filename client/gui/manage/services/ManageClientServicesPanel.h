#pragma once

#include "client/core/services/Service.h"
#include "client/gui/manage/services/BackgroundCommitPanel.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

namespace tarvel::client {

// Adds, edits and deletes the client's services. Nothing is stored before the dialog's OK. Its opener holds repository
// synchronisation meanwhile.
class ManageClientServicesPanel : public BackgroundCommitPanel {
public:
    ManageClientServicesPanel(wxWindow* parent, GUIContext& context);

    bool CanCancel() override { return !IsCommitting(); }
    bool HasChanges() override { return !list_->HasExactly(original_services_); }

private:
    std::function<void()> PrepareCommit() override;

    // Returns the edited service under a name that no other listed one has, or null on cancel.
    ServicePtr Edit(const ServicePtr& service);
    void Add(ServiceType service_type);
    void Delete();

    GUIContext& context_;
    const std::vector<ServicePtr> original_services_;
    BetterListCtrl<ServicePtr>* list_;
};

}  // namespace tarvel::client
