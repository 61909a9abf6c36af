#include "client/gui/manage/tags/ServiceNotebook.h"

#include "client/gui/widgets/tags/AutoCompleteDropdown.h"

namespace tarvel::client {

ServiceNotebook::ServiceNotebook(wxWindow* parent) : BetterNotebook(parent) {
    Bind(EVT_SELECT_UP, [this](wxCommandEvent&) {
        SelectLeft();
        SetSearchFocus();
    });
    Bind(EVT_SELECT_DOWN, [this](wxCommandEvent&) {
        SelectRight();
        SetSearchFocus();
    });
    Bind(wxEVT_NOTEBOOK_PAGE_CHANGED, [this](wxBookCtrlEvent& event) {
        if (event.GetEventObject() == this) CallAfter([this] { SetSearchFocus(); });
        event.Skip();
    });
    CallAfter([this] { SetSearchFocus(); });
}

void ServiceNotebook::SetSearchFocus() {
    if (auto* page = static_cast<ServicePage*>(GetCurrentPage())) page->SetTagBoxFocus();
}

}  // namespace tarvel::client
