#include "client/gui/editors/importing/EditSubscriptionPanel.h"

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/editors/importing/EditSubscriptionQueryPanel.h"
#include "client/gui/editors/importing/GUGKeyAndNameSelector.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/editors/importing/SubscriptionTexts.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/HelpRow.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/EditObjectInDialog.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr char FILE_LIMITS_HELP[] =
    "Subscriptions are for keeping up with new files, not for large one-time syncs.\n\n"
    "A sync starts at the newest files of a search and walks back until it reaches files that it has seen before, or "
    "until it hits a file limit. It never returns for what lay beyond the limit.\n\n"
    "The limits are brakes. When a site changes its URL format or its markup, every file suddenly looks new, and "
    "without a limit the subscription would download the whole search again.\n\n"
    "So keep them low: about 100 for the first check and 100 thereafter. If you want an artist's whole back catalogue, "
    "get it once with a gallery download page, and let the subscription fetch what comes after.";

constexpr char NORMAL_LIMIT_HELP[] =
    "When a normal check hits its file limit before it reaches files that it has seen, you get a popup. There are two "
    "usual reasons.\n\n"
    "There was a backlog: a great many files were posted since the last check. The subscription has left a gap, which "
    "you can fill by running the same query on a gallery download page.\n\n"
    "The site has changed, so that the URLs of old files look new. If many of your subscriptions to one site hit "
    "their limit at once, or most of the files were 'already in db', please tell the maintainer of that downloader.";

}  // namespace

EditSubscriptionPanel::EditSubscriptionPanel(wxWindow* parent, GUIContext& context, const Subscription& subscription)
    : EditPanel(parent), context_(context), subscription_(subscription.Duplicate()) {
    const Subscription::Settings& settings = subscription_->ToTuple();
    name_ = new TextCtrl(this, subscription_->GetName());
    delay_ = new BetterStaticText(this, GetSubscriptionDelayText(*subscription_), wxST_ELLIPSIZE_END);
    wxWindow* queries_box = MakeQueriesBox();
    wxWindow* control_box = MakeControlBox();
    wxWindow* limits_box = MakeLimitsBox();
    wxWindow* presentation_box = MakePresentationBox();
    file_options_ = new FileImportOptionsButton(this, context, settings.file_import_options, true);
    tag_options_ = new TagImportOptionsButton(this, context, settings.tag_import_options, true, {}, true);
    SetSizer(Column({
        WrapInText(name_, this, "name: "),
        delay_,
        Grow(queries_box),
        Row({Grow(Column({control_box, Grow(limits_box)})), Grow(presentation_box)}),  // below, they would not fit
        EvenRow({file_options_, tag_options_}),
    }));
    SetFocusLater(name_);
}

wxWindow* EditSubscriptionPanel::MakeQueriesBox() {
    auto* box = new StaticBox(this, "site and queries");
    source_ = new GUGKeyAndNameSelector(box, context_, subscription_->GetGUGKeyAndName());
    box->Add({source_, Grow(MakeQueryList(box)),
              new CheckerOptionsButton(box, subscription_->ToTuple().checker_options,
                                       [this](const CheckerOptionsPtr& options) { SetCheckerOptions(options); })});
    return box;
}

wxWindow* EditSubscriptionPanel::MakeQueryList(wxWindow* parent) {
    auto* panel = new BetterListCtrlPanel(parent);
    queries_ = panel->MakeList<SubscriptionQueryPtr>(
        FitListToDisplay(list_layout::subscription_queries),
        [this](const SubscriptionQueryPtr& query) { return GetSubscriptionQueryRow(*subscription_, *query); });
    queries_->UseSimpleDelete();
    queries_->SetData(subscription_->GetQueries());

    panel->AddButton("add", [this] { AddQuery(); });
    panel->AddEditButton(
        [this] { queries_->EditSelected([this](const SubscriptionQueryPtr& query) { return EditQuery(query); }); });
    panel->AddButton("copy queries", [this] { CopyQueries(); }, Enabled::ON_SELECTION);
    panel->AddButton("paste queries", [this] { PasteQueries(); });
    panel->AddDeleteButton();
    panel->AddSeparator();
    panel->AddButton("pause/play", [this] { ChangeSelected(&Query::PausePlay); }, Enabled::ON_SELECTION);
    panel->AddButton(
        "retry failed",
        [this] {
            ChangeSelected(&Query::RetryFailures);
            EndDelay();
        },
        [this] { return AnySelected(&Query::CanRetryFailed); });
    panel->AddButton(
        "retry ignored", [this] { ChangeSelected(&Query::RetryIgnored); },
        [this] { return AnySelected(&Query::CanRetryIgnored); });
    panel->AddButton(
        "check now",
        [this] {
            ChangeSelected(&Query::CheckNow);
            EndDelay();
            queries_->Sort();
        },
        [this] { return AnySelected(&Query::CanCheckNow); });
    panel->AddButton(
        "reset cache", [this] { ResetCache(); }, [this] { return AnySelected(std::not_fn(&Query::IsInitialSync)); });
    if (context_.options().GetBoolean("advanced_mode")) {
        panel->AddSeparator();
        panel->AddButton("show 'quality' info", [this] { ShowQualityInfo(); }, Enabled::ON_SELECTION);
    }
    return panel;
}

wxWindow* EditSubscriptionPanel::MakeControlBox() {
    auto* box = new StaticBox(this, "control");
    paused_ = new CheckBox(box, subscription_->ToTuple().paused);
    box->Add(WrapInGrid(box, {{"currently paused: ", paused_}}));
    return box;
}

wxWindow* EditSubscriptionPanel::MakeLimitsBox() {
    auto* box = new StaticBox(this, "file limits");
    box->Add({HelpRow(box, FILE_LIMITS_HELP, {}, "help about file limits -->"),
              HelpRow(box, NORMAL_LIMIT_HELP, {}, "help about hitting the normal file limit -->")});

    const Subscription::Settings& settings = subscription_->ToTuple();
    const int64_t max = context_.options().GetBoolean("advanced_mode") ? 10000 : 1000;
    initial_file_limit_ = WithToolTip(new SpinCtrl(box, 1, max, settings.initial_file_limit.value_or(max)),
                                      "The first sync will add no more than this many URLs.");
    periodic_file_limit_ = WithToolTip(new SpinCtrl(box, 1, max, settings.periodic_file_limit.value_or(max)),
                                       "Normal syncs will add no more than this many URLs, stopping early if they find "
                                       "several URLs the query has seen before.");
    box->Add(WrapInGrid(box, {{"on first check, get at most this many files: ", initial_file_limit_},
                              {"on normal checks, get at most this many newer files: ", periodic_file_limit_}}));
    return box;
}

wxWindow* EditSubscriptionPanel::MakePresentationBox() {
    auto* box = new StaticBox(this, "presentation");
    const Subscription::PresentationOptions& options = subscription_->GetPresentationOptions();
    show_popup_ = WithToolTip(new CheckBox(box, options.show_a_popup_while_working),
                              "Careful with this! Leave it on to begin with, just in case it goes wrong!");
    publish_to_button_ = new CheckBox(box, options.publish_files_to_popup_button);
    publish_to_page_ = new CheckBox(box, options.publish_files_to_page);
    publish_label_ =
        WithToolTip(new NoneableTextCtrl(box, "", "no, use subscription name", options.publish_label_override),
                    "This is great to merge multiple subs to a combined location!");
    merge_publish_events_ =
        WithToolTip(new CheckBox(box, options.merge_query_publish_events),
                    "If unchecked, each query will produce its own 'subscription_name: query' button or page.");
    box->Add(WrapInGrid(box, {{"show a popup while working: ", show_popup_},
                              {"publish new files to a popup button: ", publish_to_button_},
                              {"publish new files to a page: ", publish_to_page_},
                              {"publish to a specific label: ", publish_label_},
                              {"publish all queries to the same page/popup button: ", merge_publish_events_}}));
    return box;
}

// ---- adding and editing queries

std::set<std::string> EditSubscriptionPanel::GetQueryTexts() const {
    std::set<std::string> texts;
    for (const SubscriptionQueryPtr& query : queries_->GetData()) texts.insert(query->GetQueryText());
    return texts;
}

std::string EditSubscriptionPanel::GetExample() const {
    return context_.domain_manager().GetInitialSearchText(source_->GetValue());
}

SubscriptionQueryPtr EditSubscriptionPanel::ShowQueryDialog(const SubscriptionQueryPtr& query) {
    return EditObjectInDialog<EditSubscriptionQueryPanel>(this, "edit subscription query", query, context_,
                                                          GetExample());
}

void EditSubscriptionPanel::AddQuery() {
    const SubscriptionQueryPtr added = ShowQueryDialog(std::make_shared<Query>(GetExample()));
    if (!added) return;
    if (GetQueryTexts().contains(added->GetQueryText())) {
        return ShowMessageBox(this, fmt::format("You already have a query for \"{}\", so nothing new has been added.",
                                                added->GetQueryText()));
    }
    queries_->AddData(added);
}

SubscriptionQueryPtr EditSubscriptionPanel::EditQuery(const SubscriptionQueryPtr& query) {
    SubscriptionQueryPtr edited = ShowQueryDialog(query);
    if (edited && edited->GetQueryText() != query->GetQueryText() && GetQueryTexts().contains(edited->GetQueryText())) {
        ShowMessageBox(this,
                       fmt::format("You already have a query for \"{}\"! The edit you just made will not be saved.",
                                   edited->GetQueryText()));
        return nullptr;
    }
    return edited;
}

void EditSubscriptionPanel::CopyQueries() {
    std::vector<std::string> texts;
    for (const SubscriptionQueryPtr& query : queries_->GetSelected()) texts.push_back(query->GetQueryText());
    if (const std::string text = JoinTexts(texts, "\n"); !text.empty()) ToClipboard(text);
}

void EditSubscriptionPanel::PasteQueries() {
    if (!Confirm(this,
                 "This will add new queries by pulling them from your clipboard. It assumes they are currently in your "
                 "clipboard and newline separated. Is that ok?")) {
        return;
    }
    std::string text;
    try {
        text = GetClipboardText();
    } catch (const DataMissing& error) {
        return ShowMessageBox(this, error.what());
    } catch (const TarvelException&) {
        return ShowMessageBox(this, "I could not understand what was in the clipboard");
    }

    const PastedQueries pasted(text, GetQueryTexts());
    if (!pasted.present.empty()) ShowMessageBox(this, pasted.GetMessage());
    std::vector<SubscriptionQueryPtr> added;
    for (const std::string& query_text : pasted.added) added.push_back(std::make_shared<Query>(query_text));
    queries_->AddDatas(added);
}

// ---- commands for the selected queries

bool EditSubscriptionPanel::AnySelected(const std::function<bool(const Query&)>& test) const {
    return std::ranges::any_of(queries_->GetSelected(),
                               [&](const SubscriptionQueryPtr& query) { return test(*query); });
}

void EditSubscriptionPanel::ChangeSelected(const std::function<void(Query&)>& change) {
    const std::vector<SubscriptionQueryPtr> selected = queries_->GetSelected();
    for (const SubscriptionQueryPtr& query : selected) change(*query);
    queries_->UpdateDatas(selected);
}

void EditSubscriptionPanel::EndDelay() {
    subscription_->ScrubDelay();
    delay_->SetText(GetSubscriptionDelayText(*subscription_));
}

void EditSubscriptionPanel::ResetCache() {
    if (Confirm(this,
                "Resetting these queries will delete all their cached urls, meaning when the subscription next runs, "
                "they will have to download all those links over again. This may be expensive in time and data. Only "
                "do this if you know what it means. Do you want to do it?")) {
        ChangeSelected(&Query::Reset);
    }
}

void EditSubscriptionPanel::ShowQualityInfo() {
    std::vector<std::pair<std::string, FileSeedCachePtr>> names_and_caches;
    for (const SubscriptionQueryPtr& query : queries_->GetSelected()) {
        names_and_caches.emplace_back(query->GetHumanName(), query->GetFileSeedCache());
    }
    tasks_.Run(
        "read the quality of queries",
        [&db = context_.db(), names_and_caches] {
            std::vector<std::string> lines;
            for (const auto& [name, cache] : names_and_caches) lines.push_back(ReadQueryQualityInfo(db, name, *cache));
            return JoinTexts(lines, "\n");
        },
        [this](const std::string& text) { ShowMessageBox(this, text); });
}

void EditSubscriptionPanel::SetCheckerOptions(const CheckerOptionsPtr& options) {
    Subscription::Settings settings = subscription_->ToTuple();
    settings.queries = queries_->GetData();
    subscription_->SetTuple(std::move(settings));
    subscription_->SetCheckerOptions(options);
    queries_->UpdateDatas();
}

SubscriptionPtr EditSubscriptionPanel::GetValue() {
    auto subscription = std::make_shared<Subscription>(name_->GetText());
    subscription->SetTuple({.gug_key_and_name = source_->GetValue(),
                            .queries = queries_->GetData(),
                            .checker_options = subscription_->ToTuple().checker_options,
                            .initial_file_limit = initial_file_limit_->GetValue(),
                            .periodic_file_limit = periodic_file_limit_->GetValue(),
                            .paused = paused_->GetValue(),
                            .file_import_options = file_options_->GetValue(),
                            .tag_import_options = tag_options_->GetValue(),
                            .no_work_until = subscription_->ToTuple().no_work_until,
                            .no_work_until_reason = ""});
    subscription->SetPresentationOptions({.show_a_popup_while_working = show_popup_->GetValue(),
                                          .publish_files_to_popup_button = publish_to_button_->GetValue(),
                                          .publish_files_to_page = publish_to_page_->GetValue(),
                                          .publish_label_override = publish_label_->GetValue(),
                                          .merge_query_publish_events = merge_publish_events_->GetValue()});
    return subscription;
}

std::string EditSubscriptionPanel::DescribeValue() {
    return DescribeSubscriptionSettings(*GetValue());
}

}  // namespace tarvel::client
