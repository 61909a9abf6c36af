#include "client/gui/manage/tags/SuggestionPanels.h"

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/db_actions/TagActions.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/network/ParseRootFileLookup.h"
#include "client/gui/editors/parsers/ScriptManagementControl.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/media/db_actions/SearchActions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_RELATED_TAGS = 100;
constexpr int64_t SCRIPT_SECONDS = 30;

}  // namespace

// ---- favourites

FavouriteTagsPanel::FavouriteTagsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                       SuggestionCallback on_activate)
    : SuggestionPanel(parent, context, std::move(service_key)) {
    list_ = new ListBoxTagsSuggestionsFavourites(this, context, service_key_, std::move(on_activate));
    list_->SetTags(context.options().GetSuggestedTagsFavourites(service_key_));
    SetSizer(Column({Grow(list_)}));
}

// ---- recent tags

RecentTagsPanel::RecentTagsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                 SuggestionCallback on_activate)
    : SuggestionPanel(parent, context, std::move(service_key)) {
    auto* clear_button = new BetterButton(this, "clear", [this] {
        context_.db().Write(action::push_recent_tags, service_key_, std::nullopt);
        RefreshRecentTags();
    });
    list_ = new ListBoxTagsSuggestionsFavourites(this, context, service_key_, std::move(on_activate), false);
    SetSizer(Column({clear_button, Grow(list_)}));
}

void RecentTagsPanel::RefreshRecentTags() {
    if (!context_.services().ServiceExists(service_key_)) return;
    tasks_.Run(
        "read recent tags", [&db = context_.db(), key = service_key_] { return db.Read(action::recent_tags, key); },
        [this, request = ++newest_request_](const std::vector<std::string>& tags) {
            if (request == newest_request_) list_->SetTags(tags);
        });
}

// ---- related tags

RelatedTagsPanel::RelatedTagsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                   SuggestionCallback on_activate)
    : SuggestionPanel(parent, context, std::move(service_key)) {
    const auto make_button = [this](std::string_view label, IntegerOption budget) {
        return new BetterButton(this, label,
                                [this, budget] { FetchRelatedTags(context_.options().GetInteger(budget)); });
    };
    auto* buttons = EvenRow({make_button("medium", "related_tags_search_2_duration_ms"),
                             make_button("thorough", "related_tags_search_3_duration_ms")});
    list_ = new ListBoxTagsSuggestionsRelated(this, context, std::move(on_activate));
    SetSizer(Column({buttons, Grow(list_)}));
}

void RelatedTagsPanel::SetFile(const MediaResultPtr& file) {
    file_ = file;
    list_->SetPredicates({});
    FetchRelatedTags(context_.options().GetInteger("related_tags_search_1_duration_ms"));
}

// One search runs at a time, so that paging through files in the viewer does not queue a search for each of them.
void RelatedTagsPanel::FetchRelatedTags(int64_t budget_ms) {
    if (!file_ || !context_.services().ServiceExists(service_key_)) return;
    const uint64_t request = ++newest_request_;
    if (std::exchange(searching_, true)) {
        next_budget_ms_ = budget_ms;
        return;
    }

    RelatedTagsQuery query{service_key_, file_->GetHash(), {}, MAX_RELATED_TAGS, static_cast<double>(budget_ms) / 1000};
    for (const TagText& tag : file_->GetTagsManager()->GetCurrentAndPending(service_key_))
        query.search_tags.insert(tag.str());
    tasks_.Run(
        "read related tags",
        [&db = context_.db(), query] {
            Predicates predicates = db.Read(action::related_tags, query);
            SortPredicates(predicates);
            return predicates;
        },
        [this, request](const Predicates& predicates) {
            if (request == newest_request_) list_->SetPredicates(predicates);
        },
        {.finally = [this] {
            searching_ = false;
            if (auto next = std::exchange(next_budget_ms_, std::nullopt)) FetchRelatedTags(*next);
        }});
}

// ---- file lookup scripts

FileLookupScriptTagsPanel::FileLookupScriptTagsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                                     SuggestionCallback on_activate)
    : SuggestionPanel(parent, context, std::move(service_key)) {
    script_choice_ = new BetterChoice<ScriptPtr>(this);
    script_choice_->AllowNarrow(20);
    fetch_button_ = new BetterButton(this, "fetch tags", [this] { FetchTags(); });
    script_control_ = new ScriptManagementControl(this, context);
    add_all_button_ = new BetterButton(this, "add all", [this] { list_->ActivateAll(); });
    list_ = new ListBoxTagsSuggestionsFavourites(this, context, service_key_, std::move(on_activate));
    SetSizer(Column({script_choice_, fetch_button_, script_control_, add_all_button_, Grow(list_)}));

    script_choice_->Disable();
    fetch_button_->Disable();
    LoadScripts();
}

void FileLookupScriptTagsPanel::LoadScripts() {
    tasks_.Run(
        "read file lookup scripts",
        [&db = context_.db()] {
            std::map<std::string, ScriptPtr> scripts;
            for (const SerialisablePtr& object :
                 db.Read(action::serialisable_named, SERIALISABLE_TYPE_PARSE_ROOT_FILE_LOOKUP, std::nullopt,
                         std::nullopt)) {
                if (auto script = std::dynamic_pointer_cast<const ParseRootFileLookup>(object))
                    scripts[script->GetName()] = script;
            }
            return scripts;
        },
        [this](const std::map<std::string, ScriptPtr>& scripts) {
            script_choice_->SetChoices({scripts.begin(), scripts.end()});
            const auto favourite = context_.options().GetNoneableString("favourite_file_lookup_script");
            if (favourite && scripts.contains(*favourite)) script_choice_->SetValue(scripts.at(*favourite));
            script_choice_->Enable(!scripts.empty());
            fetch_button_->Enable(!scripts.empty());
        });
}

void FileLookupScriptTagsPanel::SetFile(const MediaResultPtr& file) {
    file_ = file;
    CancelFetch();
    script_control_->SetJobKey(nullptr);
    have_fetched_ = false;
    ShowTags({});
}

void FileLookupScriptTagsPanel::TakeFocusForUser() {
    have_fetched_ ? FocusSuggestions(*list_) : fetch_button_->SetFocus();
}

void FileLookupScriptTagsPanel::FetchTags() {
    const ScriptPtr script = script_choice_->GetValue();
    std::optional<std::string> input;
    if (script->UsesUserInput()) {
        input = EnterText(this, "Enter the custom input for the file lookup script.");
        if (!input) return;
    }

    CancelFetch();
    job_key_ = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true, .stop_time = GetNow() + SCRIPT_SECONDS});
    script_control_->SetJobKey(job_key_);
    tasks_.Run(
        "run file lookup script",
        [&context = context_, script, input, file = file_, job_key = job_key_] {
            ScopeExit finish([&] { job_key->Finish(); });
            const FileIdentifier identifier =
                input ? FileIdentifier(*input)
                      : script->ConvertMediaToFileIdentifier(*file, context.db(), context.files());
            return GetTagsFromParseResults(script->DoQuery(context.network_engine(), *job_key, identifier));
        },
        [this, request = newest_request_](const std::set<std::string>& tags) {
            if (request != newest_request_) return;
            have_fetched_ = true;
            ShowTags(tags);
            if (!tags.empty() && fetch_button_->HasFocus()) FocusSuggestions(*list_);
        });
}

void FileLookupScriptTagsPanel::CancelFetch() {
    ++newest_request_;
    if (job_key_) std::exchange(job_key_, nullptr)->Cancel();
}

void FileLookupScriptTagsPanel::ShowTags(const std::set<std::string>& tags) {
    list_->SetTags(tags);
    add_all_button_->Enable(!tags.empty());
}

}  // namespace tarvel::client
