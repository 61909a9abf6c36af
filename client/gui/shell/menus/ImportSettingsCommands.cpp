#include "client/gui/shell/menus/ImportSettingsCommands.h"

#include <unordered_set>

#include <fmt/format.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/jobs/JobKey.h"
#include "client/core/options/LegacyOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/editors/importing/EditDefaultTagImportOptionsPanel.h"
#include "client/gui/editors/importing/EditDownloaderDisplayPanel.h"
#include "client/gui/editors/importing/EditSubscriptionsPanel.h"
#include "client/gui/editors/sites/EditNetworkContextCustomHeadersPanel.h"
#include "client/gui/shell/DelayedDialogs.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/database/WriteInTurn.h"
#include "foundation/runtime/threads/JobSchedulers.h"

namespace tarvel::client {

namespace {

// Reads them one by one, so that other database jobs get their turn. Returns nullopt if the user cancels.
std::optional<Subscriptions> LoadSubscriptions(GUIContext& context) {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job_key->SetVariable(popup_title, "loading subscriptions");
    context.schedulers().CallLater(1.0, "show the loading of subscriptions",
                                   [&publisher = context.publisher(), job_key] {
                                       if (!job_key->IsDeleted()) publisher.pub(topic::message, job_key);
                                   });
    ScopeExit remove_popup([&] { job_key->Delete(); });

    const std::set<std::string> names = context.db().Read(action::serialisable_names, SERIALISABLE_TYPE_SUBSCRIPTION);
    Subscriptions subscriptions;
    for (const std::string& name : names) {
        if (job_key->IsCancelled()) return std::nullopt;
        const int64_t number = std::ssize(subscriptions) + 1;
        job_key->SetVariable(popup_text_1,
                             fmt::format("{}: {}", ConvertValueRangeToPrettyString(number, std::ssize(names)), name));
        job_key->SetVariable(popup_gauge_1, {number, std::ssize(names)});
        subscriptions.push_back(ExpectSerialisable<Subscription>(
            context.db().Read(action::serialisable_named, SERIALISABLE_TYPE_SUBSCRIPTION, name, std::nullopt).at(0)));
    }
    return subscriptions;
}

// Stores what was changed, one by one: with the URLs of years, all together would hold up the database for long. If
// this is interrupted, queries that were moved from one subscription to another are in both rather than in none.
void SaveSubscriptions(TarvelDB& db, const Subscriptions& stored, const Subscriptions& edited) {
    std::set<std::string> old_names;
    for (const SubscriptionPtr& subscription : stored) old_names.insert(subscription->GetName());
    std::set<std::string> superfluous_names = old_names;
    for (const SubscriptionPtr& subscription : edited) superfluous_names.erase(subscription->GetName());

    const std::unordered_set<SubscriptionPtr> unchanged(stored.begin(), stored.end());
    for (const bool has_old_name : {false, true}) {
        std::vector<std::function<void()>> unfinished;
        for (const SubscriptionPtr& subscription : edited) {
            if (unchanged.contains(subscription) || old_names.contains(subscription->GetName()) != has_old_name)
                continue;
            unfinished.push_back(db.BeginWrite(action::write_serialisable, StoredObject::From(*subscription)));
            if (TG::program_is_shutting_down) continue;  // the database would soon take no more of them
            unfinished.back()();
            unfinished.pop_back();
        }
        // If one fails, such as on a full disk, the older records of the same queries must stay.
        for (const auto& wait : unfinished) wait();
    }
    for (const std::string& name : superfluous_names) {
        WriteInTurn(db, action::delete_serialisable_named, SERIALISABLE_TYPE_SUBSCRIPTION, name, std::nullopt);
    }
}

}  // namespace

void ManageSubscriptions(FrameGUI& frame) {
    const EditedDaemon daemon{DaemonHold::SUBSCRIPTIONS, TG::subscriptions_running, "Waiting for subs to finish.",
                              topic::notify_new_subscriptions};
    RunDelayedDialog(frame, daemon, [&frame, &context = frame.context()](const WindowToken& window) {
        const std::optional<Subscriptions> stored = LoadSubscriptions(context);
        if (!stored) return;
        const auto edited = context.gui_thread().CallBlocking(window, [&frame, &context, stored] {
            return EditInDialog<EditSubscriptionsPanel>(&frame, {"manage subscriptions", "manage_subscriptions_dialog"},
                                                        context, *stored,
                                                        context.legacy_options().Load()->pause_subs_sync);
        });
        if (edited) SaveSubscriptions(context.db(), *stored, *edited);
    });
}

void ManageDefaultTagImportOptions(FrameGUI& frame) {
    NetworkDomainManager& domains = frame.context().domain_manager();
    if (auto edited = EditInDialog<EditDefaultTagImportOptionsPanel>(
            &frame, "manage default tag import options", frame.context(), domains.GetURLClasses(), domains.GetParsers(),
            domains.GetURLClassKeysToParserKeys(), domains.GetDefaultTagImportOptions())) {
        domains.SetDefaultTagImportOptions(std::move(*edited));
    }
}

void ManageDownloaderDisplay(FrameGUI& frame) {
    NetworkDomainManager& domains = frame.context().domain_manager();
    if (auto edited = EditInDialog<EditDownloaderDisplayPanel>(
            &frame, "manage downloader display", domains.GetGUGs(), domains.GetURLClasses(),
            DownloaderDisplay{domains.GetGUGKeysToDisplay(), domains.GetURLClassKeysToDisplay()})) {
        domains.SetGUGKeysToDisplay(std::move(edited->gug_keys));
        domains.SetURLClassKeysToDisplay(std::move(edited->url_class_keys));
    }
}

void ManageNetworkHeaders(FrameGUI& frame) {
    NetworkDomainManager& domains = frame.context().domain_manager();
    if (auto edited = EditInDialog<EditNetworkContextCustomHeadersPanel>(
            &frame, "manage network headers", frame.context(), domains.GetNetworkContextsToCustomHeaderDicts())) {
        domains.SetNetworkContextsToCustomHeaderDicts(std::move(*edited));
    }
}

}  // namespace tarvel::client
