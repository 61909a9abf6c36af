#pragma once

#include "client/gui/editors/importing/MergeSubscriptions.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class BetterListCtrlPanel;

// Lists all subscriptions, edits them one at a time, and runs commands on many. It returns the same object for a
// subscription that was not changed, and a new one for any other, so that the caller need not store them all. But a new
// one may share its queries with the old one, as copying all URLs would take too long: the caller loads the objects for
// this dialog, and drops them on cancel.
class EditSubscriptionsPanel : public EditPanel<Subscriptions> {
public:
    EditSubscriptionsPanel(wxWindow* parent, GUIContext& context, const Subscriptions& subscriptions,
                           bool globally_paused);

    Subscriptions GetValue() override { return list_->GetData(); }

protected:
    std::string DescribeValue() override { return list_->HasExactly(original_) ? "" : "changed"; }

private:
    using Change = std::function<void(Subscription&)>;

    void AddButtons(BetterListCtrlPanel* panel);

    SubscriptionPtr ShowSubscriptionDialog(const SubscriptionPtr& subscription);  // null on cancel
    void Add();
    SubscriptionPtr Edit(const SubscriptionPtr& subscription);
    void AddUnderFreeNames(const Subscriptions& subscriptions);
    void ReplaceSelected(std::optional<Subscriptions> (*ask)(wxWindow*, const Subscriptions&));

    void ChangeSelected(const Change& change);
    void Reset();
    void SelectByQueryText();
    void OverwriteCheckerOptions();
    void OverwriteTagImportOptions();

    GUIContext& context_;
    const Subscriptions original_;
    BetterListCtrl<SubscriptionPtr>* list_;
};

}  // namespace tarvel::client
