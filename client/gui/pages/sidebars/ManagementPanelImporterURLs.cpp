#include "client/gui/pages/sidebars/ManagementPanelImporterURLs.h"

#include "client/controller/sessions/ManagementController.h"
#include "client/downloader/importers/URLsImport.h"
#include "client/gui/editors/importing/FileSeedCacheStatusControl.h"
#include "client/gui/editors/importing/GallerySeedLogStatusControl.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"
#include "client/gui/widgets/inputs/TextAndPasteCtrl.h"

namespace tarvel::client {

ManagementPanelImporterURLs::ManagementPanelImporterURLs(wxWindow* parent, PageHost& page, GUIContext& context,
                                                         std::shared_ptr<ManagementController> management_controller)
    : ManagementPanelImporter(parent, page, context, std::move(management_controller), "urls_import"),
      importer_(management_controller_->GetVariable<URLsImport>("urls_import")) {
    auto* box = new StaticBox(this, "url downloader");
    pause_button_ = MakePauseButton(box, [this] { importer_->PausePlay(); }, "pause/play downloads");
    auto* file_status = new FileSeedCacheStatusControl(box, context, page_key_);
    file_status->SetFileSeedCache(importer_->GetFileSeedCache());
    file_job_ = new NetworkJobControl(box, context);
    auto* log_status = new GallerySeedLogStatusControl(box, context, {});
    log_status->SetGallerySeedLog(importer_->GetGallerySeedLog());
    page_job_ = new NetworkJobControl(box, context);
    url_input_ =
        new TextAndPasteCtrl(box, "urls", [this](const std::vector<std::string>& urls) { PendURLs(urls, {}); });
    auto* file_options = new FileImportOptionsButton(
        box, context, importer_->GetFileImportOptions(), true,
        [this](const FileImportOptionsPtr& edited) { importer_->SetFileImportOptions(edited); });
    auto* tag_options = new TagImportOptionsButton(
        box, context, importer_->GetTagImportOptions(), true,
        [this](const TagImportOptionsPtr& edited) { importer_->SetTagImportOptions(edited); }, true);
    box->Add({Row({Grow(file_status), pause_button_}), KeepRoom(file_job_), log_status, KeepRoom(page_job_), url_input_,
              EvenRow({file_options, tag_options})});

    AddToSizer(sizer_, box);
    MakeCurrentSelectionTagsBox();
    UpdateImportStatus();
}

void ManagementPanelImporterURLs::PendURL(const std::string& url, const ServiceKeysToTags& service_keys_to_tags) {
    PendURLs({url}, service_keys_to_tags);
}

void ManagementPanelImporterURLs::PendURLs(const std::vector<std::string>& urls,
                                           const ServiceKeysToTags& service_keys_to_tags) {
    importer_->PendURLs(KeepWebURLs(urls), service_keys_to_tags);
    UpdateImportStatus();
}

void ManagementPanelImporterURLs::UpdateImportStatus() {
    ShowPaused(pause_button_, importer_->IsPaused());
    const auto [file_job, page_job] = importer_->GetNetworkJobs();
    file_job_->SetNetworkJob(file_job);
    page_job_->SetNetworkJob(page_job);
}

}  // namespace tarvel::client
