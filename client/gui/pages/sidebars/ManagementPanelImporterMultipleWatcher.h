#pragma once

#include "client/downloader/importers/MultipleWatcherImport.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterMultiple.h"

namespace tarvel::client {

class WatcherReviewPanel;

namespace topic {
inline constexpr Topic<> clear_multiwatcher_highlights{"clear_multiwatcher_highlights"};  // on all watcher pages
}

// The panel of a watcher page: each URL that the user enters becomes a watcher in the list.
class ManagementPanelImporterMultipleWatcher final : public ManagementPanelImporterMultiple {
public:
    ManagementPanelImporterMultipleWatcher(wxWindow* parent, PageHost& page, GUIContext& context,
                                           std::shared_ptr<ManagementController> management_controller);

    void PendURL(const std::string& url, const ServiceKeysToTags& service_keys_to_tags) override;
    wxWindow* GetSearchInput() const override { return url_input_; }

private:
    Importers GetImporters() const override;
    double GetLastTimeChanged() const override { return importer_->GetLastTimeWatchersChanged(); }
    ListRow GetRow(const NetworkImporter& importer) const override;
    void FillMenu(wxMenu* menu) override;
    void StoreHighlight(const ImporterPtr& importer) override;
    void ReviewImporter(const ImporterPtr& importer) override;
    void RemoveImporter(const NetworkImporter& importer) override;
    int64_t CountDead() const override { return importer_->GetNumDead(); }
    int64_t CountAlive(const Importers& importers) const override;

    void AddPageDefaults();
    void AddURLs(const std::vector<std::string>& urls, const ServiceKeysToTags& service_keys_to_tags);
    void AddEnteredURLs(const std::vector<std::string>& texts);
    std::vector<std::string> GetSelectedURLs() const;
    void SetOptionsToSelected();

    const std::shared_ptr<MultipleWatcherImport> importer_;
    wxWindow* url_input_;
    WatcherReviewPanel* review_panel_;
};

}  // namespace tarvel::client
