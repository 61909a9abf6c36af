#pragma once

#include "client/downloader/importers/MultipleGalleryImport.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterMultiple.h"

namespace tarvel::client {

class GalleryImportPanel;
class TextAndPasteCtrl;

// The panel of a gallery downloader page: each query that the user enters becomes an importer in the list.
class ManagementPanelImporterMultipleGallery final : public ManagementPanelImporterMultiple {
public:
    ManagementPanelImporterMultipleGallery(wxWindow* parent, PageHost& page, GUIContext& context,
                                           std::shared_ptr<ManagementController> management_controller);

    wxWindow* GetSearchInput() const override;

private:
    Importers GetImporters() const override;
    double GetLastTimeChanged() const override { return importer_->GetLastTimeImportsChanged(); }
    ListRow GetRow(const NetworkImporter& importer) const override;
    void FillMenu(wxMenu* menu) override;
    void StoreHighlight(const ImporterPtr& importer) override;
    void ReviewImporter(const ImporterPtr& importer) override;
    void RemoveImporter(const NetworkImporter& importer) override;

    wxWindow* MakeCogButton();
    void AddPageDefaults();
    void PendQueries(const std::vector<std::string>& queries);
    void SetGUGKeyAndName(const GUGKeyAndName& key_and_name);
    void CopySelectedQueries();
    void SetOptionsToSelected();

    const std::shared_ptr<MultipleGalleryImport> importer_;
    TextAndPasteCtrl* query_input_;
    GalleryImportPanel* review_panel_;
};

}  // namespace tarvel::client
