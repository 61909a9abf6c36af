#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "client/gui/pages/sidebars/ManagementPanel.h"
#include "client/media/db_actions/SearchActions.h"

namespace tarvel::client {

class AutoCompleteDropdownTagsRead;
class ListBoxTagsActiveSearchPredicates;
class MediaResult;

// The management panel of a search page. It runs each search on a worker and swaps the results into the page; only the
// newest search ever reaches it. A page that was opened with given files has no search box.
class ManagementPanelQuery : public ManagementPanel {
public:
    ManagementPanelQuery(wxWindow* parent, PageHost& page, GUIContext& context,
                         std::shared_ptr<ManagementController> management_controller);
    ~ManagementPanelQuery() override;

    Predicates GetPredicates() const;
    AutoCompleteDropdownTagsRead* GetSearchBox() const { return searchbox_; }  // null when search is disabled
    bool IsSearching() const;

    void CleanBeforeClose() override;
    void CleanBeforeDestroy() override { CancelJobs(); }
    wxWindow* GetSearchInput() const override;
    void Start() override;
    void PageShown() override;
    void REPEATINGPageUpdate() override { UpdateCancelButton(); }

private:
    void MakeSearchBox();
    std::shared_ptr<const FileSearchContext> GetStoredSearch() const;
    void StoreSearch(Predicates predicates, bool complete);
    void RefreshQuery();
    void ShowNoFiles();
    void StartQuery(FileSearchContextPtr search);
    void ShowFinishedQuery(const JobKeyPtr& job_key, const std::vector<std::shared_ptr<MediaResult>>& media_results);
    void CancelJobs();
    void UpdateCancelButton();

    JobKeyPtr query_job_key_;
    bool closed_while_searching_ = false;
    // These are null when search is disabled.
    ListBoxTagsActiveSearchPredicates* current_predicates_box_ = nullptr;
    AutoCompleteDropdownTagsRead* searchbox_ = nullptr;
    wxWindow* cancel_search_button_ = nullptr;
};

}  // namespace tarvel::client
