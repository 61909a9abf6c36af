#pragma once

#include <wx/panel.h>

#include "client/core/services/KnownServices.h"
#include "client/gui/widgets/controls/Containers.h"

namespace tarvel::client {

// A page of a tag dialog, which edits one service.
class ServicePage : public wxPanel {
public:
    const KnownService& GetService() const { return service_; }
    virtual void SetTagBoxFocus() = 0;

protected:
    ServicePage(wxWindow* parent, KnownService service) : wxPanel(parent), service_(std::move(service)) {}

    const KnownService service_;
};

// A notebook of ServicePages that keeps the focus in the tag box of the current page. Up and Down in an empty
// autocomplete turn its pages. GUI thread only.
class ServiceNotebook : public BetterNotebook {
public:
    explicit ServiceNotebook(wxWindow* parent);

    template <class Page>
    Page* AddServicePage(Page* page, const ServiceKey& key_to_select) {
        return AppendPage(page, page->GetService().name, page->GetService().key == key_to_select);
    }

    void SetSearchFocus();
};

}  // namespace tarvel::client
