#pragma once

#include "client/gui/pages/sidebars/ManagementPanelImporter.h"

namespace tarvel::client {

class NetworkJobControl;
class URLsImport;

// The panel of a page that downloads the URLs that it is given.
class ManagementPanelImporterURLs final : public ManagementPanelImporter {
public:
    ManagementPanelImporterURLs(wxWindow* parent, PageHost& page, GUIContext& context,
                                std::shared_ptr<ManagementController> management_controller);

    void PendURL(const std::string& url, const ServiceKeysToTags& service_keys_to_tags) override;
    wxWindow* GetSearchInput() const override { return url_input_; }

private:
    void PendURLs(const std::vector<std::string>& urls, const ServiceKeysToTags& service_keys_to_tags);
    void UpdateImportStatus() override;

    const std::shared_ptr<URLsImport> importer_;
    wxBitmapButton* pause_button_;
    NetworkJobControl* file_job_;
    NetworkJobControl* page_job_;
    wxWindow* url_input_;
};

}  // namespace tarvel::client
