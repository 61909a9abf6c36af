#pragma once

#include <functional>
#include <memory>

#include <wx/scrolwin.h>

#include "client/core/options/MediaCollect.h"
#include "client/core/options/MediaSort.h"
#include "client/gui/pages/sidebars/PageHost.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/media/search/Predicate.h"

class wxBoxSizer;

namespace tarvel::client {

class AutoCompleteDropdown;
class CheckboxCollect;
class ChoiceSort;
class ListBox;
class ListBoxTagsSelectionManagementPanel;
class ManagementController;
class ServiceKeysToTags;

// The upper left part of a page: the controls that decide what its media panel shows. All state that a session stores
// lives in the ManagementController. GUI thread only.
//
// The base puts the sort and collect controls at the top of `sizer_`. The constructor of a subclass adds its own boxes
// and usually ends with MakeCurrentSelectionTagsBox.
class ManagementPanel : public wxScrolledWindow {
public:
    MediaSort GetMediaSort() const;
    MediaCollect GetMediaCollect() const;  // collects nothing while the control is hidden

    // ---- the page calls these

    virtual void CheckAbleToClose() {}  // throws VetoException with the reason
    virtual void CleanBeforeClose() {}
    virtual void CleanBeforeDestroy() {}
    virtual void PageHidden() {}
    virtual void PageShown();
    virtual wxWindow* GetSearchInput() const { return nullptr; }  // null if the page has none
    void SetSearchFocus();                                        // after the current event
    virtual void Start() {}                                       // once the page shows its initial files
    virtual void REPEATINGPageUpdate() {}                         // every 0.25 s while the page is current

    // URL download and watcher pages queue the URL; any other page throws.
    virtual void PendURL(const std::string& url, const ServiceKeysToTags& service_keys_to_tags);

protected:
    // On a low screen the lists give up rows, down to these, so that the page need not scroll.
    static constexpr int MIN_RESULT_ROWS = 3, MIN_TAG_ROWS = 3;

    ManagementPanel(wxWindow* parent, PageHost& page, GUIContext& context,
                    std::shared_ptr<ManagementController> management_controller);

    // Adds the box "selection tags", which takes all remaining height. With a source of predicates, the menu of its
    // list offers to change the search.
    ListBoxTagsSelectionManagementPanel* MakeCurrentSelectionTagsBox(std::function<Predicates()> get_predicates = {},
                                                                     int min_rows = MIN_TAG_ROWS);

    // For the terms of a search and the box that adds to them. The list gives up rows, too, but as long as there are no
    // more than five terms, all of them stay in view. After a double click has removed one, the keys go to the box.
    static void JoinSearch(ListBox* terms, AutoCompleteDropdown* searchbox);

    bool ShouldScrollToChildOnFocus(wxWindow*) override { return false; }

    PageHost& page_;
    GUIContext& context_;
    WindowTasks tasks_{this};
    const std::shared_ptr<ManagementController> management_controller_;
    const Bytes page_key_;
    wxBoxSizer* sizer_;
    ChoiceSort* media_sort_;
    CheckboxCollect* media_collect_;
};

}  // namespace tarvel::client
