#include "client/gui/manage/tags/ManageTagPairsPanel.h"

#include <algorithm>

#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/tags/TagPairsPage.h"
#include "client/gui/manage/tags/TagServices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

ManageTagPairsPanel::ManageTagPairsPanel(wxWindow* parent, GUIContext& context, ContentType content_type,
                                         const std::set<std::string>& tags)
    : ManagePanel(parent), context_(context), notebook_(new ServiceNotebook(this)) {
    const ServicesManager& services = context.services();
    const ServiceKey default_key = context.legacy_options().Load()->default_tag_repository;
    for (ServiceType type : {TAG_REPOSITORY, LOCAL_TAG}) {
        for (const ServicePtr& service : services.GetServices({type}, false)) {
            if (type == TAG_REPOSITORY &&
                !AccountHasPermission(services, service->GetServiceKey(), content_type, PERMISSION_ACTION_PETITION)) {
                continue;
            }
            auto* page = new TagPairsPage(notebook_, context, ToKnownService(*service), content_type, tags);
            pages_.push_back(notebook_->AddServicePage(page, default_key));
        }
    }
    SetSizer(Column({Grow(notebook_)}));
}

void ManageTagPairsPanel::CommitChanges() {
    if (std::ranges::any_of(pages_, &TagPairsPage::HasUncommittedPair) &&
        !Confirm(this, "Are you sure you want to OK? You have an uncommitted pair.", {.focus_no = true})) {
        throw VetoException();
    }

    ServiceKeysToContentUpdates all_updates;
    for (TagPairsPage* page : pages_) {
        std::vector<ContentUpdate> updates = page->GetContentUpdates();
        if (updates.empty()) continue;
        CheckChangesCanBeSaved(context_.services(), page->GetService(), [page] { page->DropChanges(); });
        all_updates[page->GetService().key] = std::move(updates);
    }
    if (!all_updates.empty()) context_.WriteContentUpdates(all_updates);
}

bool ManageTagPairsPanel::HasChanges() {
    return std::ranges::any_of(pages_, [](const TagPairsPage* page) {
        return page->HasUncommittedPair() || !page->GetContentUpdates().empty();
    });
}

}  // namespace tarvel::client
