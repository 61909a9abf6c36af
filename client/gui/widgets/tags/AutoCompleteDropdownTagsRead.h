#pragma once

#include <functional>
#include <vector>

#include "client/gui/widgets/tags/AutoCompleteDropdownTags.h"
#include "client/gui/widgets/tags/ORConstruction.h"
#include "client/media/lists/Media.h"
#include "client/media/search/FileSearchContext.h"

namespace tarvel::client {

class OnOffButton;

struct AutoCompleteReadOptions {
    // The media of the page. While there are any and the search is synchronised, their tags are offered instead of
    // those of the database.
    std::function<std::vector<MediaPtr>()> get_media = {};
    bool synchronised = true;
    bool searches_by_itself = true;               // false hides the choice whether to search immediately
    bool include_unusual_predicate_types = true;  // wildcards and namespaces
    bool allow_all_known_files = true;
};

// The search box. It publishes what the user chooses as topic::enter_predicates, for the page's
// ListBoxTagsActiveSearchPredicates, and topic::refresh_query when a domain or an include button changes.
class AutoCompleteDropdownTagsRead final : public AutoCompleteDropdownTags {
public:
    AutoCompleteDropdownTagsRead(wxWindow* parent, GUIContext& context, Bytes page_key,
                                 const FileSearchContext& file_search_context, AutoCompleteReadOptions options = {});

    // A new search for the predicates, with the domains and include flags that the buttons show. It is not complete.
    std::shared_ptr<FileSearchContext> GetFileSearchContext(Predicates predicates) const;
    bool IsSynchronised() const;
    void PageShown();  // brings the counts up to date if files have changed meanwhile

private:
    void DoBroadcastChoices(Predicates predicates, bool shift_down) override;
    Fetch MakeResultsFetch(JobKeyPtr job_key) override;
    bool ShouldTakeResponsibilityForEnter() const override;
    void TakeResponsibilityForEnter(bool shift_down) override;
    void EnterPastedLines(const std::vector<std::string>& lines) override;
    bool HandleEscape() override;
    void ResultsWereFetched() override;
    void FileServiceChanged() override;
    void TagServiceChanged() override;

    void CreateButtons();
    void Subscribe();
    AutocompleteEntry ParseEntry(std::string text) const;
    AutocompleteEntry ParseSearchText() const { return ParseEntry(GetText()); }
    bool LacksNewTag(const ServiceKeysToContentUpdates& updates) const;
    void AdvancedORInput();
    void CancelORConstruction();
    void RewindORConstruction();
    void UpdateORButtons();

    const Bytes page_key_;
    const AutoCompleteReadOptions options_;
    bool include_current_, include_pending_;
    bool counts_are_old_ = false;  // and will soon be read again
    bool files_changed_while_hidden_ = false;
    ORConstruction or_construction_;

    OnOffButton* synchronised_ = nullptr;
    wxWindow* or_advanced_ = nullptr;
    wxWindow* or_cancel_ = nullptr;
    wxWindow* or_rewind_ = nullptr;
};

}  // namespace tarvel::client
