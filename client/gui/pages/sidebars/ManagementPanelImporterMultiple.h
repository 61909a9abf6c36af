#pragma once

#include "client/gui/pages/sidebars/ManagementPanelImporter.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

class BetterStaticText;
class MediaResult;
class MultipleImporter;
class NetworkImporter;
class StaticBox;

// The base of the panels of gallery and watcher pages. It lists the page's importers, runs commands on the selected
// ones, and keeps the highlight: the one importer whose files the page shows, and which the review panel shows in full.
//
// The constructor of a subclass calls MakeList, adds its buttons and controls, and ends with FinishLayout.
class ManagementPanelImporterMultiple : public ManagementPanelImporter {
public:
    using ImporterPtr = std::shared_ptr<NetworkImporter>;
    using Importers = std::vector<ImporterPtr>;

    // The seconds between two refreshes of a list of this length.
    static int64_t GetUpdatePeriod(size_t num_rows);

    void CheckAbleToClose() override;
    void UpdateImportStatusNow();

protected:
    // What the texts call the importers.
    struct Words {
        std::string_view box_title;
        std::string_view one;      // "query"
        std::string_view many;     // "queries"
        std::string_view in_menu;  // "importers"
        std::string_view owners;   // "downloaders"
    };

    ManagementPanelImporterMultiple(wxWindow* parent, PageHost& page, GUIContext& context,
                                    std::shared_ptr<ManagementController> management_controller,
                                    const std::string& importer_name, Words words);

    // ---- what the subclass knows

    virtual Importers GetImporters() const = 0;
    virtual double GetLastTimeChanged() const = 0;
    virtual ListRow GetRow(const NetworkImporter& importer) const = 0;
    virtual void FillMenu(wxMenu* menu) = 0;
    virtual void StoreHighlight(const ImporterPtr& importer) = 0;  // null for none
    virtual void ReviewImporter(const ImporterPtr& importer) = 0;  // shows it in the review panel; null for none
    virtual void RemoveImporter(const NetworkImporter& importer) = 0;
    virtual int64_t CountDead() const { return 0; }
    virtual int64_t CountAlive(const Importers&) const { return 0; }  // those that removing would stop for good

    // ---- building

    void MakeList(const ListLayout& layout, int sort_column);  // with the two highlight buttons
    void AddPauseFilesButton();
    void AddRetryAndRemoveButtons();
    void FinishLayout(wxWindow* review_panel, ImporterPtr stored_highlight);
    void AppendShowFilesAndRetryItems(wxMenu* menu);
    void AppendPauseFilesItem(wxMenu* menu);

    ListCell GetNameCell(const NetworkImporter& importer, const std::string& name) const;
    ListCell GetPauseCell(bool paused, bool stopped = false) const;
    static ListCell GetAddedCell(int64_t creation_time);

    // ---- commands

    template <class Importer>
    std::vector<std::shared_ptr<Importer>> GetSelected() const {
        std::vector<std::shared_ptr<Importer>> selected;
        for (const ImporterPtr& importer : list_->GetSelected()) {
            selected.push_back(std::static_pointer_cast<Importer>(importer));
        }
        return selected;
    }

    // Returns a callback that runs the command on each selected importer and refreshes the list.
    template <class Importer, class Command>
    std::function<void()> OnSelected(Command command) {
        return [this, command] {
            for (const auto& importer : GetSelected<Importer>()) std::invoke(command, *importer);
            UpdateImportStatusNow();
        };
    }

    // Lists the new importers. If `highlight` is set and nothing is highlighted, it highlights the first.
    void ShowNewImporters(const Importers& added, bool highlight);
    void ClearHighlightAndMediaPanel();
    const ImporterPtr& GetHighlighted() const { return highlighted_; }

    StaticBox* box_;
    BetterListCtrlPanel* list_panel_;
    wxWindow* review_place_;  // the parent of the review panel

private:
    enum class Files { PRESENTED, NEW, ALL };
    using MediaResults = std::vector<std::shared_ptr<MediaResult>>;

    static MediaResults ReadLocalFiles(TarvelDB& db, const Importers& importers, Files files);

    void UpdateImportStatus() override;
    void ShowTotals();
    std::string GetCountText(int64_t count) const;  // "1 query", "2,000 queries"
    void RefreshList();

    bool CanHighlight() const;
    void HighlightSelected();
    void Highlight(const ImporterPtr& importer);
    void SetHighlight(ImporterPtr importer);
    void ShowSelectedFiles(Files files);
    void ShowFiles(const MediaResults& media_results);
    bool CanRetryFailed() const;
    void RemoveSelected();

    const Words words_;
    const std::shared_ptr<MultipleImporter> multiple_importer_;
    ImporterPtr highlighted_;
    double last_time_changed_ = 0;
    double next_update_time_ = LONG_AGO;  // an uptime

    // Files are read on a worker. Only the answer to the latest request is shown.
    int64_t files_request_ = 0;
    std::optional<MediaResults> arrived_while_loading_;  // set while the highlighted importer's files are read

    BetterStaticText* top_status_;
    BetterStaticText* bottom_status_;
    BetterListCtrl<ImporterPtr>* list_ = nullptr;
};

}  // namespace tarvel::client
