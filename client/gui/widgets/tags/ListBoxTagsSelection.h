#pragma once

#include <memory>
#include <vector>

#include "client/gui/widgets/tags/ListBoxTags.h"
#include "client/gui/widgets/tags/SelectionTagCounter.h"

namespace tarvel::client {

// The tags of some media, with how many files have each. A few files are counted at once. Many are counted by a worker,
// and the list keeps its old rows until that has finished.
class ListBoxTagsSelection : public ListBoxTags {
public:
    ListBoxTagsSelection(wxWindow* parent, GUIContext& context, bool include_counts = true,
                         bool collapse_siblings = false);

    // Files whose tags have changed since the last call are always counted again.
    void SetTagsByMedia(std::vector<MediaPtr> media);
    void IncrementTagsByMedia(const std::vector<MediaPtr>& media);
    void ChangeTagService(ServiceKey service_key);
    void SetSort(TagSortType sort);
    void SetShow(ContentStatus status, bool show);  // all but deleted tags show at first
    void ForceTagRecalc() override;

    bool IsCounting() const { return counting_; }
    std::string GetRowText(size_t row) const override;

protected:
    std::string GetTextFromTerm(const Term& term) const override;
    std::string GetSimplifiedTextFromTerm(const Term& term) const override { return std::string(term.GetText()); }
    std::vector<std::string> GetAllTagsForClipboard(bool with_counts) const override;

    bool render_for_user_ = true;

private:
    using RowsPtr = std::shared_ptr<const SelectionTagCounter::Rows>;

    void RecalcStrings();
    void CountOnWorker(std::vector<TagsManager::Ptr> files);
    void ShowRows(RowsPtr rows);

    const bool include_counts_;
    SelectionTagCounter::Settings settings_;
    std::vector<MediaPtr> media_;
    RowsPtr rows_;  // in the order of terms_

    // The worker's counter is kept while its media live, so that going back to a large selection costs nothing.
    std::shared_ptr<SelectionTagCounter> large_counter_;
    std::weak_ptr<Media> large_counter_media_;
    bool counting_ = false;
    bool worker_rows_wanted_ = false;  // false once a later, small selection is shown
    bool count_again_ = false;
};

// In the media viewer: no counts. Activation opens the viewer's tag dialog.
class ListBoxTagsSelectionHoverFrame : public ListBoxTagsSelection {
public:
    ListBoxTagsSelectionHoverFrame(wxWindow* parent, GUIContext& context, Bytes canvas_key);

protected:
    void Activate() override;

private:
    const Bytes canvas_key_;
};

// Beside a page: follows its selection. Activation enters the selected tags into its search.
class ListBoxTagsSelectionManagementPanel : public ListBoxTagsSelection {
public:
    ListBoxTagsSelectionManagementPanel(wxWindow* parent, GUIContext& context, Bytes page_key,
                                        std::function<Predicates()> get_current_predicates = {});

protected:
    void Activate() override;
    void ProcessMenuPredicateEvent(const Predicates& predicates, EnterMode mode) override;
};

// In the tag dialog: tags as they are stored. Activation and the delete keys hand the selected tags to the callbacks.
class ListBoxTagsSelectionTagsDialog : public ListBoxTagsSelection {
public:
    ListBoxTagsSelectionTagsDialog(wxWindow* parent, GUIContext& context, TagsCallback enter_callback,
                                   TagsCallback delete_callback);

protected:
    void Activate() override;
    void DeleteActivate() override;

private:
    TagsCallback enter_callback_, delete_callback_;
};

}  // namespace tarvel::client
