#include "client/gui/widgets/tags/AutoCompleteDropdownTagsRead.h"

#include <algorithm>
#include <ranges>

#include "client/core/Topics.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/tag_rules/TagSearch.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/EditAdvancedORPredicates.h"
#include "client/gui/widgets/tags/ListBoxTagsAC.h"
#include "client/gui/widgets/tags/SelectionTagCounter.h"
#include "client/gui/widgets/toolkit/SpokenNames.h"
#include "client/media/lists/PageTopics.h"

namespace tarvel::client {

namespace {

// Both in seconds.
constexpr double SYSTEM_PREDICATES_REFRESH_PERIOD = 300;
constexpr double TIME_TO_GATHER_CHANGES = 1;  // while files are archived, deleted or imported one after another

// What a typed tag or namespace searches for; no value when nothing is left of the text.
std::optional<Predicate> GetPredicate(const AutocompleteEntry& entry) {
    const std::optional<Predicate> of_namespace = entry.GetNamespacePredicate();
    return of_namespace ? of_namespace : entry.GetTypedPredicate();
}

// Whether files were added, deleted, archived or the like, which the counts of system predicates tell.
bool HasFileChanges(const ServiceKeysToContentUpdates& updates) {
    return std::ranges::any_of(updates | std::views::values | std::views::join,
                               [](const ContentUpdate& update) { return update.GetDataType() == CONTENT_TYPE_FILES; });
}

}  // namespace

AutoCompleteDropdownTagsRead::AutoCompleteDropdownTagsRead(wxWindow* parent, GUIContext& context, Bytes page_key,
                                                           const FileSearchContext& file_search_context,
                                                           AutoCompleteReadOptions options)
    : AutoCompleteDropdownTags(parent, context, file_search_context.GetFileServiceKey(),
                               file_search_context.GetTagServiceKey(), options.allow_all_known_files),
      page_key_(std::move(page_key)),
      options_(std::move(options)),
      include_current_(file_search_context.IncludeCurrentTags()),
      include_pending_(file_search_context.IncludePendingTags()) {
    SetSpokenName(GetTextCtrl(), "search");
    CreateButtons();
    InitLists<ListBoxTagsACRead>();
    Subscribe();
}

void AutoCompleteDropdownTagsRead::CreateButtons() {
    auto* include_current = new OnOffButton(dropdown_window_, page_key_, topic::notify_include_current,
                                            "include current tags", "exclude current tags", include_current_);
    SetToolTipText(include_current, "select whether to include current tags in the search");
    auto* include_pending = new OnOffButton(dropdown_window_, page_key_, topic::notify_include_pending,
                                            "include pending tags", "exclude pending tags", include_pending_);
    SetToolTipText(include_pending, "select whether to include pending tags in the search");

    synchronised_ =
        new OnOffButton(dropdown_window_, page_key_, topic::notify_search_immediately, "searching immediately",
                        "waiting -- tag counts may be inaccurate", options_.synchronised);
    SetToolTipText(synchronised_, "select whether to renew the search as soon as a new predicate is entered");

    or_advanced_ = new BetterButton(dropdown_window_, "OR", [this] { AdvancedORInput(); });
    SetToolTipText(or_advanced_, "Advanced OR Search input.");
    or_advanced_->SetMinSize({ConvertTextToPixelWidth(this, 6), wxDefaultCoord});
    or_cancel_ = new BetterBitmapButton(
        dropdown_window_, GlobalBMPs::trash_delete, [this] { CancelORConstruction(); },
        "Cancel OR Predicate construction.");
    or_rewind_ = new BetterBitmapButton(
        dropdown_window_, GlobalBMPs::previous, [this] { RewindORConstruction(); },
        "Rewind OR Predicate construction.");

    AddButtonPair(include_current, include_pending);
    synchronised_->Show(options_.searches_by_itself);
    const LayoutItem or_advanced = options_.searches_by_itself ? LayoutItem(or_advanced_) : Grow(or_advanced_);
    AddToSizer(dropdown_sizer_, Row({Grow(synchronised_), or_advanced, or_cancel_, or_rewind_}));
    UpdateORButtons();
}

void AutoCompleteDropdownTagsRead::Subscribe() {
    auto set_flag = [this](bool& flag) {
        return [this, &flag](const Bytes& page_key, bool value) {
            if (page_key != page_key_) return;
            flag = value;
            SetListDirty();
            context_.publisher().pub(topic::refresh_query, page_key_);
        };
    };
    tasks_.Subscribe(topic::notify_include_current, set_flag(include_current_));
    tasks_.Subscribe(topic::notify_include_pending, set_flag(include_pending_));
    tasks_.Subscribe(topic::synchronised_wait_switch, [this](const Bytes& page_key) {
        if (page_key == page_key_) synchronised_->Flip();
    });
    tasks_.Subscribe(topic::notify_new_options, [this] { UpdateORButtons(); });
    tasks_.Subscribe(topic::content_updates_gui, [this](const ContentUpdatesPtr& updates) {
        if (LacksNewTag(*updates)) SetListDirty();
        if (!GetText().empty() || !HasFileChanges(*updates)) return;
        if (!IsShownOnScreen()) {
            files_changed_while_hidden_ = true;
        } else if (!std::exchange(counts_are_old_, true)) {
            ScheduleListRefresh(TIME_TO_GATHER_CHANGES);
        }
    });
}

void AutoCompleteDropdownTagsRead::PageShown() {
    if (!std::exchange(files_changed_while_hidden_, false) || !GetText().empty()) return;
    counts_are_old_ = true;
    ScheduleListRefresh();
}

std::shared_ptr<FileSearchContext> AutoCompleteDropdownTagsRead::GetFileSearchContext(Predicates predicates) const {
    auto search = std::make_shared<FileSearchContext>(GetFileServiceKey(), GetTagServiceKey(), std::move(predicates));
    search->SetIncludeCurrentTags(include_current_);
    search->SetIncludePendingTags(include_pending_);
    return search;
}

bool AutoCompleteDropdownTagsRead::IsSynchronised() const {
    return synchronised_->IsOn();
}

void AutoCompleteDropdownTagsRead::DoBroadcastChoices(Predicates predicates, bool shift_down) {
    predicates = or_construction_.Choose(std::move(predicates), shift_down);
    if (!predicates.empty()) {
        context_.publisher().pub(topic::enter_predicates, page_key_, std::move(predicates), EnterMode::TOGGLE);
    }
    UpdateORButtons();
    ClearInput();
}

AutoCompleteDropdown::Fetch AutoCompleteDropdownTagsRead::MakeResultsFetch(JobKeyPtr job_key) {
    AutocompleteRequest request = MakeRequest(ParseSearchText(), std::move(job_key));
    if (std::exchange(counts_are_old_, false)) request.cache.system_predicates = nullptr;
    request.include_current = include_current_;
    request.include_pending = include_pending_;
    if (options_.get_media && IsSynchronised() && request.entry.HasSubtag()) {
        auto files = GetTagsManagers(options_.get_media());
        if (!files.empty()) request.files = std::make_shared<const AutocompleteCache::Files>(std::move(files));
    }

    auto insert_static = [entry = request.entry, unusual = options_.include_unusual_predicate_types,
                          or_predicate = or_construction_.GetPredicate()](Terms& terms) {
        InsertStaticPredicatesForRead(terms, entry, unusual, or_predicate);
    };
    Fetch fetch;
    insert_static(fetch.stubs);
    fetch.work = [&context = context_, request = std::move(request), insert_static] {
        AutocompleteAnswer answer = ReadFetch(context.db(), context.tag_siblings(), request);
        insert_static(answer.matches);
        return answer;
    };
    return fetch;
}

bool AutoCompleteDropdownTagsRead::ShouldTakeResponsibilityForEnter() const {
    // The stubs do not offer the typed tag, so they count as stale.
    return IsResultsPageShowing() && !GetText().empty() && (IsListStale() || IsShowingStubs());
}

void AutoCompleteDropdownTagsRead::TakeResponsibilityForEnter(bool shift_down) {
    const AutocompleteEntry entry = ParseSearchText();
    if (entry.IsForSystemPredicates()) {
        const Terms found = FindSystemPredicates(cache_, entry);
        if (!found.empty()) GetSearchResultsList()->Choose({*found.front().GetPredicate()}, shift_down);
        return;
    }
    if (const auto predicate = GetPredicate(entry)) BroadcastChoices({*predicate}, shift_down);
}

void AutoCompleteDropdownTagsRead::EnterPastedLines(const std::vector<std::string>& lines) {
    Predicates predicates;
    for (const std::string& line : lines) {
        if (const auto predicate = GetPredicate(ParseEntry(line))) predicates.push_back(*predicate);
    }
    BroadcastChoices(std::move(predicates));
}

bool AutoCompleteDropdownTagsRead::HandleEscape() {
    if (or_construction_.GetNumMembers() == 0) return AutoCompleteDropdownTags::HandleEscape();
    CancelORConstruction();
    return true;
}

void AutoCompleteDropdownTagsRead::ResultsWereFetched() {
    if (GetText().empty() && !counts_are_old_) ScheduleListRefresh(SYSTEM_PREDICATES_REFRESH_PERIOD);
}

void AutoCompleteDropdownTagsRead::FileServiceChanged() {
    context_.publisher().pub(topic::change_file_service, page_key_, GetFileServiceKey());
    context_.publisher().pub(topic::refresh_query, page_key_);
}

void AutoCompleteDropdownTagsRead::TagServiceChanged() {
    context_.publisher().pub(topic::change_tag_service, page_key_, GetTagServiceKey());
    context_.publisher().pub(topic::refresh_query, page_key_);
}

AutocompleteEntry AutoCompleteDropdownTagsRead::ParseEntry(std::string text) const {
    return ParseReadEntry(std::move(text), GetTagServiceKey(), context_.tag_siblings());
}

// Whether files got a tag that the typed text finds and the list does not offer. Changed counts alone do not matter:
// the rows should not move while an import runs.
bool AutoCompleteDropdownTagsRead::LacksNewTag(const ServiceKeysToContentUpdates& updates) const {
    if (GetText().empty()) return false;
    const AutocompleteEntry entry = ParseSearchText();
    if (!entry.HasSubtag()) return false;
    const TagSearch search(GetTagServiceKey(), entry.search_text, &context_.tag_siblings());
    auto is_offered = [&](const std::string& tag) {
        return std::ranges::any_of(GetSearchResultsList()->GetTermList().GetTerms(), [&](const Term& term) {
            const Predicate* predicate = term.GetPredicate();
            return predicate && predicate->GetType() == PREDICATE_TYPE_TAG && predicate->GetValue<std::string>() == tag;
        });
    };
    for (const auto& [service_key, service_updates] : updates) {
        for (const ContentUpdate& update : service_updates) {
            const auto* mapping = std::get_if<MappingRow>(&update.GetRow());
            const bool adds = update.GetAction() == CONTENT_UPDATE_ADD || update.GetAction() == CONTENT_UPDATE_PEND;
            if (mapping && adds && search.Finds(mapping->tag) && !is_offered(mapping->tag)) return true;
        }
    }
    return false;
}

void AutoCompleteDropdownTagsRead::AdvancedORInput() {
    const auto predicates = EditInDialog<EditAdvancedORPredicates>(this, "enter advanced OR predicates");
    if (predicates && !predicates->empty()) BroadcastChoices(*predicates);
}

void AutoCompleteDropdownTagsRead::CancelORConstruction() {
    or_construction_.Cancel();
    UpdateORButtons();
    ClearInput();
    SetFocus();
}

void AutoCompleteDropdownTagsRead::RewindORConstruction() {
    or_construction_.Rewind();
    UpdateORButtons();
    ClearInput();
    SetFocus();
}

void AutoCompleteDropdownTagsRead::UpdateORButtons() {
    bool changed = or_advanced_->Show(context_.options().GetBoolean("advanced_mode"));
    changed |= or_cancel_->Show(or_construction_.GetNumMembers() > 0);
    changed |= or_rewind_->Show(or_construction_.GetNumMembers() > 1);
    if (changed) LayOutDropdown();
}

}  // namespace tarvel::client
