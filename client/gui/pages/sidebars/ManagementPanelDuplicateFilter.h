#pragma once

#include <memory>

#include "client/gui/pages/sidebars/ManagementPanel.h"
#include "client/media/db_actions/SearchActions.h"

namespace tarvel::client {

class AutoCompleteDropdownTagsRead;
class BetterStaticText;
class CheckBox;
class DuplicatePreparationPanel;
class ListBoxTagsActiveSearchPredicates;

// The management panel of the duplicates page. Its tab "preparation" finds potential pairs; in its tab "filtering" the
// user narrows them by a search, and judges them in the duplicate filter or in the page's grid.
class ManagementPanelDuplicateFilter : public ManagementPanel {
public:
    ManagementPanelDuplicateFilter(wxWindow* parent, PageHost& page, GUIContext& context,
                                   std::shared_ptr<ManagementController> management_controller);

    void PageShown() override;
    void REPEATINGPageUpdate() override;

private:
    wxWindow* MakeFilteringTab(wxWindow* notebook);
    wxWindow* MakeFilterBox(wxWindow* tab);
    wxWindow* MakeQuickBox(wxWindow* tab);

    FileSearchContextPtr GetSearch() const;
    void SearchChanged();
    void RefreshCountIfDirty();
    void LaunchFilter();
    void ShowRandomPotentials();
    void SetCurrentMediaAs(DuplicateType duplicate_type);

    bool count_dirty_ = true;
    bool refreshing_count_ = false;
    bool fetching_random_potentials_ = false;

    DuplicatePreparationPanel* preparation_;
    ListBoxTagsActiveSearchPredicates* predicates_;
    AutoCompleteDropdownTagsRead* searchbox_;
    CheckBox* both_files_match_;
    BetterStaticText* count_text_;
    wxWindow* refresh_count_button_;
    wxWindow* launch_button_;
    wxWindow* show_random_button_;
};

}  // namespace tarvel::client
