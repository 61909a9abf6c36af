#include "client/gui/pages/sidebars/ManagementPanelImporter.h"

#include "client/controller/sessions/ManagementController.h"
#include "client/downloader/domains/URLTools.h"
#include "client/downloader/importers/PageImporter.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/CheckboxCollect.h"
#include "client/gui/widgets/inputs/ChoiceSort.h"
#include "client/media/lists/PageTopics.h"

namespace tarvel::client {

ManagementPanelImporter::ManagementPanelImporter(wxWindow* parent, PageHost& page, GUIContext& context,
                                                 std::shared_ptr<ManagementController> management_controller,
                                                 const std::string& importer_name)
    : ManagementPanel(parent, page, context, std::move(management_controller)),
      page_importer_(
          ExpectSerialisable<PageImporter>(management_controller_->GetVariable<SerialisableBase>(importer_name))) {
    media_collect_->Hide();
    tasks_.Subscribe(topic::refresh_query, [this](const Bytes& page_key) { RefreshSort(page_key); });
}

void ManagementPanelImporter::Start() {
    page_importer_->Start(page_key_);
}

void ManagementPanelImporter::CheckAbleToClose() {
    if (page_importer_->CurrentlyWorking()) throw VetoException("This page is still importing.");
}

void ManagementPanelImporter::PageShown() {
    ManagementPanel::PageShown();
    UpdateImportStatus();
}

void ManagementPanelImporter::RefreshSort(const Bytes& page_key) {
    if (page_key == page_key_) media_sort_->BroadcastSort();
}

wxBitmapButton* ManagementPanelImporter::MakePauseButton(wxWindow* parent, std::function<void()> flip,
                                                         std::string_view tooltip) {
    return new BetterBitmapButton(
        parent, GlobalBMPs::pause,
        [this, flip = std::move(flip)] {
            flip();
            UpdateImportStatus();
        },
        tooltip);
}

void ManagementPanelImporter::ShowPaused(wxBitmapButton* button, bool paused) {
    SetBitmapButtonBitmap(button, paused ? GlobalBMPs::play : GlobalBMPs::pause);
}

LayoutItem ManagementPanelImporter::KeepRoom(wxWindow* window) {
    return {window, wxSizerFlags(FLAGS_EXPAND_PERPENDICULAR).ReserveSpaceEvenIfHidden()};
}

std::vector<std::string> ManagementPanelImporter::KeepWebURLs(const std::vector<std::string>& lines) {
    std::vector<std::string> urls = SplitPastedURLs(lines);
    std::erase_if(urls, [](const std::string& text) { return !IsWebURL(text); });
    return urls;
}

}  // namespace tarvel::client
