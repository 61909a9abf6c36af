#include "client/gui/editors/importing/EditSubscriptionsPanel.h"

#include "client/core/import_options/TagImportOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/editors/importing/EditSubscriptionPanel.h"
#include "client/gui/editors/importing/EditTagImportOptionsPanel.h"
#include "client/gui/editors/importing/SubscriptionTexts.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/EditCheckerOptions.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/EditObjectInDialog.h"

namespace tarvel::client {

EditSubscriptionsPanel::EditSubscriptionsPanel(wxWindow* parent, GUIContext& context,
                                               const Subscriptions& subscriptions, bool globally_paused)
    : EditPanel(parent), context_(context), original_(subscriptions) {
    const LayoutItem help =
        HelpPageRow(this, "html subscriptions", "subscriptions", "getting_started_subscriptions.html");
    wxWindow* warning = nullptr;
    if (globally_paused) {
        warning = WithColour(
            new BetterStaticText(
                this, "SUBSCRIPTIONS ARE CURRENTLY GLOBALLY PAUSED! CHECK THE NETWORK MENU TO UNPAUSE THEM."),
            {127, 0, 0});
    }

    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<SubscriptionPtr>(list_layout::subscriptions, [](const SubscriptionPtr& subscription) {
        return GetSubscriptionRow(*subscription);
    });
    list_->UseSimpleDelete();
    list_->SetData(subscriptions);
    AddButtons(panel);

    SetSizer(Column({help, warning, Grow(panel)}));
    SetFocusLater(list_);
}

void EditSubscriptionsPanel::AddButtons(BetterListCtrlPanel* panel) {
    auto on_selected = [this](Change change) { return [this, change] { ChangeSelected(change); }; };
    auto any_selected = [this](bool (Subscription::*test)() const) {
        return [this, test] { return std::ranges::any_of(list_->GetSelected(), test); };
    };

    panel->AddButton("add", [this] { Add(); });
    panel->AddEditButton([this] { list_->EditSelected([this](const SubscriptionPtr& old) { return Edit(old); }); });
    panel->AddDeleteButton();
    panel->AddSeparator();
    panel->AddImportExportButtons<Subscription>([this](const SubscriptionPtr& added) { AddUnderFreeNames({added}); });

    panel->NewButtonRow();
    panel->AddButton(
        "merge", [this] { ReplaceSelected(AskToMerge); }, [this] { return MayBeMergeable(list_->GetSelected()); });
    panel->AddButton(
        "separate", [this] { ReplaceSelected(AskToSeparate); },
        [this] { return list_->HasOneSelected() && (*list_->GetFirstSelected())->GetQueries().size() > 1; });
    panel->AddSeparator();
    panel->AddButton("pause/resume", on_selected(&Subscription::PauseResume), Enabled::ON_SELECTION);
    panel->AddButton("retry failures", on_selected(&Subscription::RetryFailures),
                     any_selected(&Subscription::CanRetryFailures));
    panel->AddButton("retry ignored", on_selected(&Subscription::RetryIgnored),
                     any_selected(&Subscription::CanRetryIgnored));
    panel->AddButton("scrub delays", on_selected(&Subscription::ScrubDelay),
                     any_selected(&Subscription::CanScrubDelay));
    panel->AddButton("check queries now", on_selected(&Subscription::CheckNow),
                     any_selected(&Subscription::CanCheckNow));
    panel->AddButton("reset", [this] { Reset(); }, any_selected(&Subscription::CanReset));

    panel->NewButtonRow();
    panel->AddButton("select subscriptions", [this] { SelectByQueryText(); });
    panel->AddButton("overwrite checker timings", [this] { OverwriteCheckerOptions(); }, Enabled::ON_SELECTION);
    panel->AddButton("overwrite tag import options", [this] { OverwriteTagImportOptions(); }, Enabled::ON_SELECTION);
}

// ---- adding and replacing

SubscriptionPtr EditSubscriptionsPanel::ShowSubscriptionDialog(const SubscriptionPtr& subscription) {
    return EditObjectInDialog<EditSubscriptionPanel>(this, {"edit subscription", "edit_subscription_dialog"},
                                                     subscription, context_);
}

void EditSubscriptionsPanel::Add() {
    const auto empty = std::make_shared<Subscription>(
        "new subscription", NetworkDomainManager::GetDefaultGUGKeyAndName(context_.options()));
    if (SubscriptionPtr added = ShowSubscriptionDialog(empty)) {
        AddUnderFreeNames({added});
        list_->Sort();
    }
}

SubscriptionPtr EditSubscriptionsPanel::Edit(const SubscriptionPtr& subscription) {
    SubscriptionPtr edited = ShowSubscriptionDialog(subscription);
    if (edited) edited->SetNonDupeName(list_->GetNames(subscription));
    return edited;
}

void EditSubscriptionsPanel::AddUnderFreeNames(const Subscriptions& subscriptions) {
    std::set<std::string> names = list_->GetNames();
    for (const SubscriptionPtr& subscription : subscriptions) {
        subscription->SetNonDupeName(names);
        names.insert(subscription->GetName());
    }
    list_->AddDatas(subscriptions);
}

void EditSubscriptionsPanel::ReplaceSelected(std::optional<Subscriptions> (*ask)(wxWindow*, const Subscriptions&)) {
    const Subscriptions selected = list_->GetSelected();
    const std::optional<Subscriptions> replacements = ask(this, selected);
    if (!replacements) return;
    list_->DeleteDatas(selected);
    AddUnderFreeNames(*replacements);
    list_->Sort();
}

// ---- commands for the selected subscriptions

void EditSubscriptionsPanel::ChangeSelected(const Change& change) {
    for (const SubscriptionPtr& subscription : list_->GetSelected()) {
        auto changed = std::make_shared<Subscription>(*subscription);
        change(*changed);
        list_->ReplaceData(subscription, changed);
    }
}

void EditSubscriptionsPanel::Reset() {
    if (Confirm(this,
                "Resetting these subscriptions will delete all their remembered urls, meaning when they next run, they "
                "will try to download them all over again. This may be expensive in time and data. Only do it if you "
                "are willing to wait. Do you want to do it?")) {
        ChangeSelected(&Subscription::Reset);
    }
}

void EditSubscriptionsPanel::SelectByQueryText() {
    const auto text = EnterText(this,
                                "This selects subscriptions based on query text. Please enter some search text, and "
                                "any subscription that has a query that includes that text will be selected.");
    if (!text) return;
    Subscriptions matches = list_->GetData();
    std::erase_if(matches, [&](const SubscriptionPtr& listed) { return !listed->HasQuerySearchText(*text); });
    list_->SelectNone();
    list_->SelectDatas(matches);
}

void EditSubscriptionsPanel::OverwriteCheckerOptions() {
    const auto edited = EditInDialog<EditCheckerOptions>(this, "edit check timings",
                                                         GetDefaultCheckerOptions("artist subscription").value());
    if (!edited) return;
    const auto options = std::make_shared<const CheckerOptions>(*edited);
    ChangeSelected([&](Subscription& subscription) { subscription.SetCheckerOptions(options); });
}

void EditSubscriptionsPanel::OverwriteTagImportOptions() {
    const auto options = EditInDialog<EditTagImportOptionsPanel>(
        this, "edit tag import options", context_, *context_.domain_manager().GetDefaultTagImportOptionsForPosts(),
        true, true);
    if (options) ChangeSelected([&](Subscription& subscription) { subscription.SetTagImportOptions(*options); });
}

}  // namespace tarvel::client
