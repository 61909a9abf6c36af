#pragma once

#include "client/downloader/importers/SimpleDownloaderImport.h"
#include "client/gui/pages/sidebars/ManagementPanelImporter.h"
#include "client/gui/widgets/controls/Choices.h"

class wxListBox;

namespace tarvel::client {

class BetterStaticText;
class NetworkJobControl;

// The panel of a page that fetches web pages and downloads the files that a formula finds on them.
class ManagementPanelImporterSimpleDownloader final : public ManagementPanelImporter {
public:
    ManagementPanelImporterSimpleDownloader(wxWindow* parent, PageHost& page, GUIContext& context,
                                            std::shared_ptr<ManagementController> management_controller);

    void PageShown() override;
    wxWindow* GetSearchInput() const override { return url_input_; }

private:
    using FormulaPtr = std::shared_ptr<const SimpleDownloaderParsingFormula>;
    using JobCommand = void (SimpleDownloaderImport::*)(const SimpleDownloaderJob&);

    wxWindow* MakeImportsBox(wxWindow* parent);
    wxWindow* MakeParsingBox(wxWindow* parent);
    wxWindow* MakeJobButton(wxWindow* parent, std::string_view label, JobCommand command);

    void RefreshFormulae();
    void EditFormulae();
    void FormulaChosen();
    void PendPageURLs(const std::vector<std::string>& urls);

    void UpdateImportStatus() override;
    void ShowPendingJobs(std::vector<SimpleDownloaderJob> jobs);

    const std::shared_ptr<SimpleDownloaderImport> importer_;
    std::vector<SimpleDownloaderJob> listed_jobs_;

    BetterStaticText* current_action_;
    wxBitmapButton* pause_files_button_;
    NetworkJobControl* file_job_;
    BetterStaticText* parser_status_;
    wxBitmapButton* pause_queue_button_;
    NetworkJobControl* page_job_;
    wxListBox* pending_jobs_;
    wxWindow* url_input_;
    BetterChoice<FormulaPtr>* formulae_;
};

}  // namespace tarvel::client
