#include "client/gui/widgets/tags/ListBoxTagsSelection.h"

#include <unordered_set>

#include "client/core/options/LegacyOptions.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/core/tags/TagDisplay.h"
#include "client/gui/widgets/windows/CanvasTopics.h"
#include "client/media/lists/PageTopics.h"

namespace tarvel::client {

namespace {

// Counting and sorting the tags of so many files takes a few milliseconds.
constexpr size_t MAX_FILES_COUNTED_AT_ONCE = 100;

}  // namespace

ListBoxTagsSelection::ListBoxTagsSelection(wxWindow* parent, GUIContext& context, bool include_counts,
                                           bool collapse_siblings)
    : ListBoxTags(parent, context, 12), include_counts_(include_counts) {
    has_counts_ = true;
    settings_.collapse_siblings = collapse_siblings;
    settings_.sort = context.legacy_options().Load()->default_tag_sort;
    settings_.show.fill(true);
    settings_.show[CONTENT_STATUS_DELETED] = false;
}

void ListBoxTagsSelection::SetTagsByMedia(std::vector<MediaPtr> media) {
    media_ = std::move(media);
    RecalcStrings();
}

void ListBoxTagsSelection::IncrementTagsByMedia(const std::vector<MediaPtr>& media) {
    std::unordered_set<MediaPtr> unseen(media.begin(), media.end());
    for (const MediaPtr& item : media_) unseen.erase(item);
    if (unseen.empty()) return;
    media_.insert(media_.end(), unseen.begin(), unseen.end());
    RecalcStrings();
}

void ListBoxTagsSelection::ChangeTagService(ServiceKey service_key) {
    settings_.tag_service_key = std::move(service_key);
    RecalcStrings();
}

void ListBoxTagsSelection::SetSort(TagSortType sort) {
    settings_.sort = sort;
    RecalcStrings();
}

void ListBoxTagsSelection::SetShow(ContentStatus status, bool show) {
    settings_.show.at(status) = show;
    RecalcStrings();
}

void ListBoxTagsSelection::ForceTagRecalc() {
    if (IsMinimised()) return;
    RecalcStrings();
    Refresh();
}

std::string ListBoxTagsSelection::GetRowText(size_t row) const {
    const Term& term = terms_.GetTerm(row);
    std::string text = GetTextFromTerm(term) + GetStatusCountsText(rows_->counts[row], include_counts_);
    if (!settings_.collapse_siblings) text += GetSiblingText(settings_.tag_service_key, term.GetText());
    return text;
}

std::string ListBoxTagsSelection::GetTextFromTerm(const Term& term) const {
    return RenderTag(term.GetText(), render_for_user_);
}

std::vector<std::string> ListBoxTagsSelection::GetAllTagsForClipboard(bool with_counts) const {
    if (with_counts) return GetRowTexts();
    std::vector<std::string> tags;
    for (const Term& term : terms_.GetTerms()) tags.emplace_back(term.GetText());
    return tags;
}

void ListBoxTagsSelection::RecalcStrings() {
    std::vector<TagsManager::Ptr> files = GetTagsManagers(media_);
    if (files.size() > MAX_FILES_COUNTED_AT_ONCE) return CountOnWorker(std::move(files));

    worker_rows_wanted_ = count_again_ = false;
    ShowRows(SelectionTagCounter(context_.tag_siblings()).Count(std::move(files), settings_));
    if (large_counter_ && large_counter_media_.expired()) {
        tasks_.Run("free tag counts", [counter = std::move(large_counter_)]() mutable { counter.reset(); }, [] {});
    }
}

void ListBoxTagsSelection::CountOnWorker(std::vector<TagsManager::Ptr> files) {
    if (counting_) {
        count_again_ = true;
        return;
    }
    if (!large_counter_) large_counter_ = std::make_shared<SelectionTagCounter>(context_.tag_siblings());
    large_counter_media_ = media_.front();
    counting_ = worker_rows_wanted_ = true;

    // While files keep arriving, each result is shown although it is already a little behind.
    tasks_.Run(
        "count selection tags",
        [counter = large_counter_, files = std::move(files), settings = settings_]() mutable {
            return counter->Count(std::move(files), settings);
        },
        [this](RowsPtr rows) {
            if (worker_rows_wanted_) ShowRows(std::move(rows));
            if (std::exchange(count_again_, false)) RecalcStrings();
        },
        {.finally = [this] { counting_ = false; }});
}

void ListBoxTagsSelection::ShowRows(RowsPtr rows) {
    if (rows == rows_) return;
    rows_ = std::move(rows);
    terms_.ReplaceTerms(rows_->tags);
    DataHasChanged();
}

ListBoxTagsSelectionHoverFrame::ListBoxTagsSelectionHoverFrame(wxWindow* parent, GUIContext& context, Bytes canvas_key)
    : ListBoxTagsSelection(parent, context, false, true), canvas_key_(std::move(canvas_key)) {}

void ListBoxTagsSelectionHoverFrame::Activate() {
    context_.publisher().pub(topic::canvas_manage_tags, canvas_key_);
}

ListBoxTagsSelectionManagementPanel::ListBoxTagsSelectionManagementPanel(
    wxWindow* parent, GUIContext& context, Bytes page_key, std::function<Predicates()> get_current_predicates)
    : ListBoxTagsSelection(parent, context, true, true) {
    page_key_ = std::move(page_key);
    get_current_predicates_ = std::move(get_current_predicates);

    // The counter notices changed tags by itself, so a forced reload is like any other.
    tasks_.Subscribe(topic::new_tags_selection, [this](const Bytes& key, const std::vector<MediaPtr>& media, bool) {
        if (key == page_key_) SetTagsByMedia(media);
    });
    tasks_.Subscribe(topic::increment_tags_selection, [this](const Bytes& key, const std::vector<MediaPtr>& media) {
        if (key == page_key_) IncrementTagsByMedia(media);
    });
    tasks_.Subscribe(topic::change_tag_service, [this](const Bytes& key, const ServiceKey& service_key) {
        if (key == page_key_) ChangeTagService(service_key);
    });
}

void ListBoxTagsSelectionManagementPanel::Activate() {
    ProcessMenuPredicateEvent(GetSelectedPredicates(), EnterMode::TOGGLE);
}

void ListBoxTagsSelectionManagementPanel::ProcessMenuPredicateEvent(const Predicates& predicates, EnterMode mode) {
    if (!predicates.empty()) context_.publisher().pub(topic::enter_predicates, *page_key_, predicates, mode);
}

ListBoxTagsSelectionTagsDialog::ListBoxTagsSelectionTagsDialog(wxWindow* parent, GUIContext& context,
                                                               TagsCallback enter_callback,
                                                               TagsCallback delete_callback)
    : ListBoxTagsSelection(parent, context, true, false),
      enter_callback_(std::move(enter_callback)),
      delete_callback_(std::move(delete_callback)) {
    render_for_user_ = false;
}

void ListBoxTagsSelectionTagsDialog::Activate() {
    if (const Tags tags = GetSelectedTags(); !tags.empty()) enter_callback_(tags);
}

void ListBoxTagsSelectionTagsDialog::DeleteActivate() {
    if (const Tags tags = GetSelectedTags(); !tags.empty()) delete_callback_(tags);
}

}  // namespace tarvel::client
