#include "client/gui/pages/sidebars/ManagementPanelImporterHDD.h"

#include "client/controller/sessions/ManagementController.h"
#include "client/downloader/importers/HDDImport.h"
#include "client/gui/editors/importing/FileSeedCacheStatusControl.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/pages/sidebars/ImporterReviewPanel.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

ManagementPanelImporterHDD::ManagementPanelImporterHDD(wxWindow* parent, PageHost& page, GUIContext& context,
                                                       std::shared_ptr<ManagementController> management_controller)
    : ManagementPanelImporter(parent, page, context, std::move(management_controller), "hdd_import"),
      importer_(management_controller_->GetVariable<HDDImport>("hdd_import")) {
    auto* box = new StaticBox(this, "import summary");
    current_action_ = new BetterStaticText(box, "", wxST_ELLIPSIZE_END);
    pause_button_ = MakePauseButton(box, [this] { importer_->PausePlay(); }, "pause/play files");
    auto* status = new FileSeedCacheStatusControl(box, context, page_key_);
    status->SetFileSeedCache(importer_->GetFileSeedCache());
    auto* options = new FileImportOptionsButton(
        box, context, importer_->GetFileImportOptions(), false,
        [this](const FileImportOptionsPtr& edited) { importer_->SetFileImportOptions(edited); });
    box->Add({Row({{current_action_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, pause_button_}), status, options});

    AddToSizer(sizer_, box);
    MakeCurrentSelectionTagsBox();
    UpdateImportStatus();
}

void ManagementPanelImporterHDD::UpdateImportStatus() {
    const auto [action, paused] = importer_->GetStatus();
    current_action_->SetText(GetPausableStatus(action, paused, "pausing - "));
    ShowPaused(pause_button_, paused);
}

}  // namespace tarvel::client
