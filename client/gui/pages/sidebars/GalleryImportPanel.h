#pragma once

#include "client/gui/pages/sidebars/ImporterReviewPanel.h"

namespace tarvel::client {

class GalleryImport;
class NoneableSpinCtrl;
class TextCtrl;

// Shows one query of a gallery page: its file queue, its search, and its options.
class GalleryImportPanel final : public ImporterReviewPanel {
public:
    GalleryImportPanel(wxWindow* parent, GUIContext& context, Bytes page_key, std::string_view title = "gallery query");

    void SetGalleryImport(std::shared_ptr<GalleryImport> gallery_import);  // may be null
    void PauseGallery();

private:
    wxWindow* MakeGalleryBox();
    void ShowStatus() override;

    std::shared_ptr<GalleryImport> gallery_import_;
    TextCtrl* query_;
    BetterStaticText* gallery_status_;
    wxBitmapButton* pause_gallery_;
    NoneableSpinCtrl* file_limit_;
};

// Adds the row "stop after this many files" to a box of a sidebar.
NoneableSpinCtrl* AddFileLimitRow(StaticBox* box, std::string_view tooltip);

}  // namespace tarvel::client
