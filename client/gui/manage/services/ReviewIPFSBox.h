#pragma once

#include "client/core/db_actions/ServiceActions.h"
#include "client/gui/manage/services/ReviewServiceBox.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

namespace tarvel::client {

// An IPFS service's daemon, and the directories that the user has pinned on it.
class ReviewIPFSBox : public ReviewServiceBox {
public:
    ReviewIPFSBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    void ShowService() override;

    void CopyMultihashes();
    void ShowSelectedInNewPages();
    void SetNotes();
    void Unpin();
    // Calls `work` with each selected multihash on a worker, while the list is disabled.
    void ForEachSelected(std::string name, std::function<void(const std::string& multihash)> work);

    BetterListCtrl<ServiceDirectory, &ServiceDirectory::name>* list_;
};

}  // namespace tarvel::client
