#pragma once

#include "client/gui/pages/sidebars/ManagementPanelImporter.h"

namespace tarvel::client {

class BetterStaticText;
class HDDImport;

// The panel of a page that imports files from the disk.
class ManagementPanelImporterHDD final : public ManagementPanelImporter {
public:
    ManagementPanelImporterHDD(wxWindow* parent, PageHost& page, GUIContext& context,
                               std::shared_ptr<ManagementController> management_controller);

private:
    void UpdateImportStatus() override;

    const std::shared_ptr<HDDImport> importer_;
    BetterStaticText* current_action_;
    wxBitmapButton* pause_button_;
};

}  // namespace tarvel::client
