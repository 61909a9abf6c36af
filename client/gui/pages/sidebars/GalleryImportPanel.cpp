#include "client/gui/pages/sidebars/GalleryImportPanel.h"

#include "client/downloader/importers/GalleryImport.h"
#include "client/gui/editors/importing/GallerySeedLogStatusControl.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"

namespace tarvel::client {

GalleryImportPanel::GalleryImportPanel(wxWindow* parent, GUIContext& context, Bytes page_key, std::string_view title)
    : ImporterReviewPanel(parent, context, std::move(page_key), title) {
    query_ = new TextCtrl(this, "", wxTE_READONLY);
    Add({query_, MakeFilesBox("import queue"), MakeGalleryBox()});
    file_limit_ = AddFileLimitRow(this, "stop searching the gallery once this many files has been reached");
    file_limit_->OnChange([this] {
        if (gallery_import_) gallery_import_->SetFileLimit(file_limit_->GetValue());
    });
    AddOptionsButtons();
    SetGalleryImport(nullptr);
}

wxWindow* GalleryImportPanel::MakeGalleryBox() {
    auto* box = new StaticBox(this, "gallery parser");
    gallery_status_ = new BetterStaticText(box, "", wxST_ELLIPSIZE_END);
    pause_gallery_ =
        new BetterBitmapButton(box, GlobalBMPs::pause, [this] { PauseGallery(); }, "pause or resume the search");
    log_status_ = new GallerySeedLogStatusControl(box, context_, {.can_generate_more_pages = true});
    page_job_ = new NetworkJobControl(box, context_);
    box->Add({Row({{gallery_status_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, pause_gallery_}), log_status_, page_job_});
    return box;
}

void GalleryImportPanel::SetGalleryImport(std::shared_ptr<GalleryImport> gallery_import) {
    gallery_import_ = std::move(gallery_import);
    query_->SetText(gallery_import_ ? gallery_import_->GetQueryText() : "");
    gallery_status_->SetText("");
    ShowPaused(pause_gallery_, false);
    if (gallery_import_) file_limit_->SetValue(gallery_import_->GetFileLimit());
    ShowImporter(gallery_import_);
}

void GalleryImportPanel::PauseGallery() {
    if (gallery_import_) gallery_import_->PausePlayGallery();
    UpdateStatus();
}

void GalleryImportPanel::ShowStatus() {
    const GalleryImport::Status status = gallery_import_->GetStatus();
    ShowFileStatus(GetPausableStatus(status.file_status, status.files_paused, "pausing - "), status.files_paused);
    gallery_status_->SetText(GetPausableStatus(status.gallery_status, status.gallery_paused, "paused - "));
    ShowPaused(pause_gallery_, status.gallery_paused);
}

NoneableSpinCtrl* AddFileLimitRow(StaticBox* box, std::string_view tooltip) {
    // On one line, the label would make the row wider than the sidebar.
    auto* label = WrappedText(box, "stop after this many files:", ConvertTextToPixelWidth(box, 14));
    auto* limit = new NoneableSpinCtrl(box, {.min = 1});
    box->Add(Row({WithToolTip(label, tooltip), Stretch(), WithToolTip(limit, tooltip)}));
    return limit;
}

}  // namespace tarvel::client
