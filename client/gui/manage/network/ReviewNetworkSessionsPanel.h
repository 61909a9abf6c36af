#pragma once

#include "client/gui/manage/network/CookiesReviewPanel.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

namespace tarvel::client {

class CheckBox;

// Lists the sessions of web domains and repositories. Changes take effect at once.
class ReviewNetworkSessionsPanel final : public CookiesReviewPanel {
public:
    ReviewNetworkSessionsPanel(wxWindow* parent, GUIContext& context);

private:
    ListRow GetRow(const NetworkContext& network_context) const;
    void RefreshList() override;
    void CreateSession();
    void ReviewSelected();
    void ClearSelected();

    BetterListCtrl<NetworkContext>* list_;
    CheckBox* show_empty_;
};

}  // namespace tarvel::client
