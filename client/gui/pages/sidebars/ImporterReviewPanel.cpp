#include "client/gui/pages/sidebars/ImporterReviewPanel.h"

#include <fmt/format.h>

#include "client/core/import_options/FileImportOptions.h"
#include "client/downloader/importers/NetworkImporter.h"
#include "client/gui/editors/importing/FileSeedCacheStatusControl.h"
#include "client/gui/editors/importing/GallerySeedLogStatusControl.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"
#include "client/gui/widgets/windows/MainWindow.h"

namespace tarvel::client {

ImporterReviewPanel::ImporterReviewPanel(wxWindow* parent, GUIContext& context, Bytes page_key, std::string_view title)
    : StaticBox(parent, title), context_(context), page_key_(std::move(page_key)) {
    if (MainWindow* main_window = context.main_window()) {
        main_window->RegisterUIUpdateWindow(this, [this] { TIMERUIUpdate(); });
    }
}

wxWindow* ImporterReviewPanel::MakeFilesBox(std::string_view title) {
    auto* box = new StaticBox(this, title);
    file_status_ = new BetterStaticText(box, "", wxST_ELLIPSIZE_END);
    pause_files_ =
        new BetterBitmapButton(box, GlobalBMPs::pause, [this] { PauseFiles(); }, "pause or resume the files");
    cache_status_ = new FileSeedCacheStatusControl(box, context_, page_key_);
    file_job_ = new NetworkJobControl(box, context_);
    box->Add({Row({{file_status_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, pause_files_}), cache_status_, file_job_});
    return box;
}

void ImporterReviewPanel::AddOptionsButtons() {
    file_options_ = new FileImportOptionsButton(this, context_, std::make_shared<FileImportOptions>(), true,
                                                [this](const FileImportOptionsPtr& options) {
                                                    if (importer_) importer_->SetFileImportOptions(options);
                                                });
    tag_options_ = new TagImportOptionsButton(
        this, context_, MakeDefaultKindTagImportOptions(), true,
        [this](const TagImportOptionsPtr& options) {
            if (importer_) importer_->SetTagImportOptions(options);
        },
        true);
    Add(EvenRow({file_options_, tag_options_}));
}

void ImporterReviewPanel::ShowImporter(std::shared_ptr<NetworkImporter> importer) {
    importer_ = std::move(importer);  // first, because the buttons write their new values into it
    Enable(importer_ != nullptr);
    if (Show(importer_ != nullptr)) PostSizeChangedEvent(this);
    cache_status_->SetFileSeedCache(importer_ ? importer_->GetFileSeedCache() : nullptr);
    log_status_->SetGallerySeedLog(importer_ ? importer_->GetGallerySeedLog() : nullptr);
    if (importer_) {
        file_options_->SetValue(importer_->GetFileImportOptions());
        tag_options_->SetValue(importer_->GetTagImportOptions());
        UpdateStatus();
    } else {
        ShowFileStatus("", false);
        file_job_->ClearNetworkJob();
        page_job_->ClearNetworkJob();
    }
}

void ImporterReviewPanel::PauseFiles() {
    if (importer_) importer_->PausePlayFiles();
    UpdateStatus();
}

void ImporterReviewPanel::TIMERUIUpdate() {
    MainWindow* main_window = context_.main_window();
    if (importer_ && main_window && main_window->IShouldRegularlyUpdate(this)) UpdateStatus();
}

void ImporterReviewPanel::UpdateStatus() {
    if (!importer_) return;
    ShowStatus();
    const auto [file_job, page_job] = importer_->GetNetworkJobs();
    file_job_->SetNetworkJob(file_job);
    page_job_->SetNetworkJob(page_job);
}

void ImporterReviewPanel::ShowFileStatus(std::string_view text, bool paused) {
    file_status_->SetText(text);
    ShowPaused(pause_files_, paused);
}

void ImporterReviewPanel::ShowPaused(wxBitmapButton* button, bool paused) {
    SetBitmapButtonBitmap(button, paused ? GlobalBMPs::play : GlobalBMPs::pause);
}

std::string GetPausableStatus(const std::string& status, bool paused, std::string_view prefix) {
    if (!paused) return status;
    return status.empty() ? "paused" : fmt::format("{}{}", prefix, status);
}

}  // namespace tarvel::client
