#pragma once

#include "client/downloader/domains/NetworkContext.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class CheckBox;
class TimeDeltaButton;

// Lists the network contexts with their recent use of bandwidth, and edits the default rules. It refreshes itself.
class ReviewAllBandwidthPanel : public ReviewPanel {
public:
    ReviewAllBandwidthPanel(wxWindow* parent, GUIContext& context);

private:
    std::optional<int64_t> GetSearchDistance() const;  // nullopt for "show all"
    ListRow GetRow(const NetworkContext& network_context) const;
    void RefreshList();
    void SearchDistanceChanged();

    void ReviewSelected();
    void DeleteSelectedHistory();
    void EditDefaultRules();
    void ResetDefaultRules();

    GUIContext& context_;
    TimeDeltaButton* distance_;
    CheckBox* show_all_;
    BetterListCtrl<NetworkContext>* list_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
