#include "client/gui/manage/services/ReviewServicesPanel.h"

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/services/ReviewServicePanel.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

namespace {

// Null for the types that get no page.
const char* GetKindName(ServiceType service_type) {
    switch (service_type) {
        case TAG_REPOSITORY:
            return "tag repositories";
        case FILE_REPOSITORY:
            return "file repositories";
        case MESSAGE_DEPOT:
            return "message depots";
        case SERVER_ADMIN:
            return "administrative servers";
        case LOCAL_FILE_DOMAIN:
        case LOCAL_FILE_TRASH_DOMAIN:
        case COMBINED_LOCAL_FILE:
            return "files";
        case LOCAL_TAG:
            return "tags";
        case LOCAL_RATING_LIKE:
            return "like/dislike ratings";
        case LOCAL_RATING_NUMERICAL:
            return "numerical ratings";
        case LOCAL_BOORU:
            return "booru";
        case CLIENT_API_SERVICE:
            return "client api";
        case IPFS:
            return "ipfs";
        default:
            return nullptr;
    }
}

// The width at which all tabs of the notebook, and of those inside it, are visible.
int GetTabsWidth(const BetterNotebook& notebook) {
    constexpr int TAB_PADDING = 34;  // pixels
    int width = TAB_PADDING;
    int inner_width = 0;
    for (size_t i = 0; i < notebook.GetPageCount(); ++i) {
        width += notebook.GetTextExtent(notebook.GetPageText(i)).x + TAB_PADDING;
        if (auto* inner = dynamic_cast<BetterNotebook*>(notebook.GetPage(i)))
            inner_width = std::max(inner_width, GetTabsWidth(*inner));
    }
    return std::max(width, inner_width);
}

}  // namespace

ReviewServicesPanel::ReviewServicesPanel(wxWindow* parent, GUIContext& context)
    : ReviewPanel(parent), context_(context) {
    notebook_ = MakeNotebook(this);
    local_notebook_ = notebook_->AppendPage(MakeNotebook(notebook_), "local");
    remote_notebook_ = notebook_->AppendPage(MakeNotebook(notebook_), "remote");
    SetSizer(Column({Grow(notebook_)}));
    RefreshServices();

    notebook_->Bind(wxEVT_NOTEBOOK_PAGE_CHANGED, [this](wxBookCtrlEvent& event) {  // also of the inner notebooks
        event.Skip();
        if (!IsBeingDeleted()) tasks_.Post([this] { PageChanged(); });  // once all levels have changed
    });
    tasks_.Subscribe(topic::notify_new_services_gui, [this] { RefreshServices(); });
}

BetterNotebook* ReviewServicesPanel::MakeNotebook(wxWindow* parent) {
    auto* notebook = new BetterNotebook(parent);
    notebook->SetFitToCurrentPage(true);
    return notebook;
}

ReviewServicePanel* ReviewServicesPanel::GetCurrentPage() const {
    wxWindow* page = notebook_;
    while (auto* notebook = dynamic_cast<BetterNotebook*>(page)) page = notebook->GetCurrentPage();
    return dynamic_cast<ReviewServicePanel*>(page);
}

void ReviewServicesPanel::RefreshServices() {
    const ReviewServicePanel* current = GetCurrentPage();
    const ServiceKey shown_key = current ? current->GetServiceKey() : LOCAL_FILE_SERVICE_KEY;
    pages_.clear();
    local_notebook_->DeleteAllPages();
    remote_notebook_->DeleteAllPages();

    std::map<std::string_view, BetterNotebook*> kinds;
    for (const ServicePtr& service : context_.services().GetServices({}, false)) {
        const char* kind_name = GetKindName(service->GetServiceType());
        if (!kind_name) continue;
        BetterNotebook*& kind = kinds[kind_name];
        if (!kind) {
            auto* parent = Contains(REMOTE_SERVICES, service->GetServiceType()) ? remote_notebook_ : local_notebook_;
            kind = parent->AppendPage(MakeNotebook(parent), kind_name);
        }
        pages_.push_back(kind->AppendPage(new ReviewServicePanel(kind, context_, service), service->GetName()));
    }
    notebook_->SelectPage(local_notebook_);
    // Beyond this width the tabs scroll.
    GetSizer()->SetMinSize(std::min(GetTabsWidth(*notebook_), ConvertTextToPixelWidth(this, 140)), 0);
    ShowService(shown_key);
}

void ReviewServicesPanel::ShowService(const ServiceKey& service_key) {
    auto found = std::ranges::find(pages_, service_key, &ReviewServicePanel::GetServiceKey);
    if (found != pages_.end()) {
        for (wxWindow* page = *found; page != notebook_; page = page->GetParent()) {
            static_cast<BetterNotebook*>(page->GetParent())->SelectPage(page);
        }
    }
    PageChanged();
}

void ReviewServicesPanel::PageChanged() {
    if (ReviewServicePanel* page = GetCurrentPage()) {
        page->MakeBoxes();
        page->InvalidateBestSize();  // and that of the notebooks around it
    }
    PostSizeChangedEvent(notebook_);
}

}  // namespace tarvel::client
