#include "client/gui/pages/sidebars/ManagementPanel.h"

#include <algorithm>

#include <gtk/gtk.h>

#include "client/controller/sessions/ManagementController.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/inputs/CheckboxCollect.h"
#include "client/gui/widgets/inputs/ChoiceSort.h"
#include "client/gui/widgets/lists/ListBoxEvent.h"
#include "client/gui/widgets/tags/AutoCompleteDropdown.h"
#include "client/gui/widgets/tags/ListBoxTagsSelection.h"
#include "client/gui/widgets/tags/StaticBoxSorterForListBoxTags.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/toolkit/Scrolling.h"
#include "client/gui/widgets/toolkit/SharedStyles.h"
#include "client/gui/widgets/windows/Geometry.h"

namespace tarvel::client {

namespace {

constexpr int SCROLL_STEP = 20;  // pixels

// Lower controls, so that more of them are in view on a small screen. GTK measures a control when it is made, so the
// class must be on the panel before that.
constexpr char LOW_CONTROLS[] = R"(
    .sidebar-controls button, .sidebar-controls entry, .sidebar-controls spinbutton { min-height: 20px; }
    .sidebar-controls button:not(.exact-fit) { padding-top: 0; padding-bottom: 0; }
    .sidebar-controls entry, .sidebar-controls spinbutton { padding-top: 2px; padding-bottom: 2px; })";

}  // namespace

ManagementPanel::ManagementPanel(wxWindow* parent, PageHost& page, GUIContext& context,
                                 std::shared_ptr<ManagementController> management_controller)
    : wxScrolledWindow(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize,
                       wxBORDER_NONE | wxVSCROLL | wxHSCROLL | wxTAB_TRAVERSAL),
      page_(page),
      context_(context),
      management_controller_(std::move(management_controller)),
      page_key_(management_controller_->GetKey("page")) {
    // The horizontal bar appears only when the sash leaves the controls less than their minimum width.
    SetScrollRate(SCROLL_STEP, SCROLL_STEP);
    // An overlay scrollbar is hidden at rest, so nothing would show that more controls follow below.
    gtk_scrolled_window_set_overlay_scrolling(GTK_SCROLLED_WINDOW(GetHandle()), false);
    AddSharedStyle(this, "sidebar-controls", LOW_CONTROLS);
    ScrollToFocusFromKeys(this);
    // Import pages hide the collect control, and GTK warns each time it scrolls a window that has a hidden child.
    auto* top = new wxPanel(this);
    media_sort_ = new ChoiceSort(top, context, management_controller_);
    media_collect_ = new CheckboxCollect(top, context, management_controller_);
    top->SetSizer(Column({media_sort_, media_collect_}));
    sizer_ = Column({{top, FLAGS_EXPAND_SIZER_PERPENDICULAR}});
    SetSizer(sizer_);
}

MediaSort ManagementPanel::GetMediaSort() const {
    return media_sort_->GetSort();
}

MediaCollect ManagementPanel::GetMediaCollect() const {
    return media_collect_->IsShown() ? media_collect_->GetValue() : MediaCollect();
}

void ManagementPanel::PendURL(const std::string&, const ServiceKeysToTags&) {
    throw DataMissing("This page takes no URLs!");
}

void ManagementPanel::PageShown() {
    if (context_.options().GetBoolean("set_search_focus_on_page_change")) SetSearchFocus();
}

void ManagementPanel::SetSearchFocus() {
    wxWindow* input = GetSearchInput();
    if (!input) return;
    tasks_.Post([input] {
        input->SetFocus();
        ScrollIntoView(input);
    });
}

ListBoxTagsSelectionManagementPanel* ManagementPanel::MakeCurrentSelectionTagsBox(
    std::function<Predicates()> get_predicates, int min_rows) {
    auto* box = new StaticBoxSorterForListBoxTags(this, context_, "selection tags");
    auto* list = new ListBoxTagsSelectionManagementPanel(box, context_, page_key_, std::move(get_predicates));
    list->AllowFewerRows(min_rows);
    box->SetTagsBox(list);
    AddToSizer(sizer_, Grow(box));
    return list;
}

void ManagementPanel::JoinSearch(ListBox* terms, AutoCompleteDropdown* searchbox) {
    const auto fit = [terms] { terms->AllowFewerRows(std::clamp(static_cast<int>(terms->size()), 2, 5)); };
    fit();
    terms->Bind(EVT_LIST_BOX, [fit, terms](wxCommandEvent& event) {
        event.Skip();
        const int min_height = terms->GetMinHeight();
        fit();
        if (terms->GetMinHeight() != min_height) PostSizeChangedEvent(terms);
    });
    // Enter then takes the tag that was typed before an old term was removed.
    terms->Bind(wxEVT_LISTBOX_DCLICK, [searchbox](wxCommandEvent&) {
        searchbox->SetFocus();
        searchbox->GetTextCtrl()->SetInsertionPointEnd();  // the toolkit selects the text, which the next key replaces
    });
}

}  // namespace tarvel::client
