#pragma once

#include "client/gui/pages/sidebars/ManagementPanel.h"

class wxBitmapButton;

namespace tarvel::client {

class PageImporter;
struct LayoutItem;

// The base of the panels of import pages. The importer lives in the management controller and works on its own
// threads; the panel starts it, shows its state while the page is current, and objects to closing while it works.
class ManagementPanelImporter : public ManagementPanel {
public:
    void Start() override;
    void CheckAbleToClose() override;
    void PageShown() override;
    void REPEATINGPageUpdate() override { UpdateImportStatus(); }

protected:
    // `importer_name` is the controller's variable that holds the importer, such as "hdd_import".
    ManagementPanelImporter(wxWindow* parent, PageHost& page, GUIContext& context,
                            std::shared_ptr<ManagementController> management_controller,
                            const std::string& importer_name);

    virtual void UpdateImportStatus() {}

    // The button calls `flip` and then UpdateImportStatus, which is to call ShowPaused.
    wxBitmapButton* MakePauseButton(wxWindow* parent, std::function<void()> flip, std::string_view tooltip);
    static void ShowPaused(wxBitmapButton* button, bool paused);
    // The window keeps its place while it is hidden, so that the input below never moves under the pointer.
    static LayoutItem KeepRoom(wxWindow* window);

    static std::vector<std::string> KeepWebURLs(const std::vector<std::string>& lines);  // may be several on a line

private:
    void RefreshSort(const Bytes& page_key);

    const std::shared_ptr<PageImporter> page_importer_;
};

}  // namespace tarvel::client
