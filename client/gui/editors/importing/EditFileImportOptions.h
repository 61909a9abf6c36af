#pragma once

#include "client/downloader/seeds/ImportContext.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class CheckBox;
class NoneableBytesControl;
class NoneableSpinCtrl;

// Edits which files an importer accepts, what happens to them afterwards, and which of them it shows. Rows that are
// hidden keep their values.
class EditFileImportOptions : public EditPanel<FileImportOptionsPtr> {
public:
    EditFileImportOptions(wxWindow* parent, GUIContext& context, const FileImportOptions& options,
                          bool show_downloader_options);

    FileImportOptionsPtr GetValue() override;

private:
    wxWindow* MakePreImportBox(const FileImportOptions& options, bool show_advanced);
    wxWindow* MakePostImportBox(const FileImportOptions& options, bool show_advanced);
    wxWindow* MakePresentationBox(const FileImportOptions& options);

    CheckBox* exclude_deleted_;
    CheckBox* do_not_check_known_urls_;
    CheckBox* do_not_check_hashes_;
    CheckBox* allow_decompression_bombs_;
    NoneableBytesControl* min_size_;
    NoneableBytesControl* max_size_;
    NoneableBytesControl* max_gif_size_;
    NoneableSpinCtrl* min_resolution_;
    NoneableSpinCtrl* max_resolution_;
    CheckBox* automatic_archive_;
    CheckBox* associate_source_urls_;
    CheckBox* present_new_;
    CheckBox* present_inbox_;
    CheckBox* present_archive_;
};

}  // namespace tarvel::client
