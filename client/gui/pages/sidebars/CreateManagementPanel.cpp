#include "client/gui/pages/sidebars/CreateManagementPanel.h"

#include <fmt/format.h>

#include "client/controller/sessions/ManagementController.h"
#include "client/gui/pages/sidebars/ManagementPanelDuplicateFilter.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterHDD.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterMultipleGallery.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterMultipleWatcher.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterSimpleDownloader.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterURLs.h"
#include "client/gui/pages/sidebars/ManagementPanelPetitions.h"
#include "client/gui/pages/sidebars/ManagementPanelQuery.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

ManagementPanel* CreateManagementPanel(wxWindow* parent, PageHost& page, GUIContext& context,
                                       std::shared_ptr<ManagementController> management_controller) {
    switch (management_controller->GetType().value_or(MANAGEMENT_TYPE_DUMPER)) {
        case MANAGEMENT_TYPE_QUERY:
            return new ManagementPanelQuery(parent, page, context, std::move(management_controller));
        case MANAGEMENT_TYPE_DUPLICATE_FILTER:
            return new ManagementPanelDuplicateFilter(parent, page, context, std::move(management_controller));
        case MANAGEMENT_TYPE_IMPORT_HDD:
            return new ManagementPanelImporterHDD(parent, page, context, std::move(management_controller));
        case MANAGEMENT_TYPE_IMPORT_MULTIPLE_GALLERY:
            return new ManagementPanelImporterMultipleGallery(parent, page, context, std::move(management_controller));
        case MANAGEMENT_TYPE_IMPORT_MULTIPLE_WATCHER:
            return new ManagementPanelImporterMultipleWatcher(parent, page, context, std::move(management_controller));
        case MANAGEMENT_TYPE_IMPORT_URLS:
            return new ManagementPanelImporterURLs(parent, page, context, std::move(management_controller));
        case MANAGEMENT_TYPE_IMPORT_SIMPLE_DOWNLOADER:
            return new ManagementPanelImporterSimpleDownloader(parent, page, context, std::move(management_controller));
        case MANAGEMENT_TYPE_PETITIONS:
            return new ManagementPanelPetitions(parent, page, context, std::move(management_controller));
        default:
            throw DataMissing(fmt::format("The page \"{}\" is of a type that this client cannot show.",
                                          management_controller->GetPageName()));
    }
}

}  // namespace tarvel::client
