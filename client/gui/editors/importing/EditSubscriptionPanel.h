#pragma once

#include "client/downloader/importers/Subscription.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterStaticText;
class CheckBox;
class FileImportOptionsButton;
class GUGKeyAndNameSelector;
class NoneableTextCtrl;
class SpinCtrl;
class TagImportOptionsButton;
class TextCtrl;

// Edits a duplicate of one subscription: its source, queries, limits and options.
class EditSubscriptionPanel : public EditPanel<SubscriptionPtr> {
public:
    EditSubscriptionPanel(wxWindow* parent, GUIContext& context, const Subscription& subscription);

    SubscriptionPtr GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    using Query = SubscriptionQuery;

    wxWindow* MakeQueriesBox();
    wxWindow* MakeQueryList(wxWindow* parent);
    wxWindow* MakeControlBox();
    wxWindow* MakeLimitsBox();
    wxWindow* MakePresentationBox();

    std::set<std::string> GetQueryTexts() const;
    std::string GetExample() const;                                           // what a new query begins with
    SubscriptionQueryPtr ShowQueryDialog(const SubscriptionQueryPtr& query);  // null on cancel
    void AddQuery();
    SubscriptionQueryPtr EditQuery(const SubscriptionQueryPtr& query);  // null if it is to stay as it is
    void CopyQueries();
    void PasteQueries();

    bool AnySelected(const std::function<bool(const Query&)>& test) const;
    void ChangeSelected(const std::function<void(Query&)>& change);
    void EndDelay();
    void ResetCache();
    void ShowQualityInfo();
    void SetCheckerOptions(const CheckerOptionsPtr& options);

    GUIContext& context_;
    const SubscriptionPtr subscription_;  // holds the checker options and the delay; the list holds the queries

    TextCtrl* name_;
    BetterStaticText* delay_;
    GUGKeyAndNameSelector* source_;
    BetterListCtrl<SubscriptionQueryPtr>* queries_;
    CheckBox* paused_;
    SpinCtrl* initial_file_limit_;
    SpinCtrl* periodic_file_limit_;
    CheckBox* show_popup_;
    CheckBox* publish_to_button_;
    CheckBox* publish_to_page_;
    NoneableTextCtrl* publish_label_;
    CheckBox* merge_publish_events_;
    FileImportOptionsButton* file_options_;
    TagImportOptionsButton* tag_options_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
