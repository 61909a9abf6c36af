#include "client/gui/editors/importing/EditFileImportOptions.h"

#include "client/core/import_options/FileImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/BytesControls.h"
#include "client/gui/widgets/inputs/HelpRow.h"

namespace tarvel::client {

namespace {

constexpr char HELP[] =
    "-exclude previously deleted files-\n\n"
    "An import is abandoned when this client has deleted the file before. Files in the trash count as deleted.\n\n"
    "-allow decompression bombs-\n\n"
    "Some images need a huge amount of memory and time to render. They are refused unless you allow them here.\n\n"
    "-maximum gif filesize-\n\n"
    "Some sites offer videos re-encoded as huge gifs. This limit keeps them out without affecting other files.\n\n"
    "-archive all imports-\n\n"
    "Every successful import is archived, including files that were already in the database.\n\n"
    "-presentation options-\n\n"
    "These decide whether an import page shows a file's thumbnail, or whether a quiet queue (such as a subscription "
    "or an import folder) lists the file in its popup button. Hiding thumbnails helps very large import pages.";

constexpr char SKIP_TOOLTIP[] =
    "The client normally skips downloading a file when it recognises its url or hash as already in the database or "
    "previously deleted.\n\nForce the download only when you believe that those records are wrong.";

constexpr char SOURCE_URL_TOOLTIP[] =
    "A parser may find a source url for the file on another site. Associating it with the file means trusting it for "
    "later 'already in db' and 'previously deleted' decisions.\n\nTurn this off for sites that give bad source urls.";

// The proposal is what the control offers once "no limit" is unticked.
NoneableBytesControl* MakeSizeLimit(wxWindow* parent, int64_t proposal, std::optional<int64_t> value) {
    auto* control = new NoneableBytesControl(parent, proposal);
    control->SetValue(value);
    return control;
}

NoneableSpinCtrl* MakeResolutionLimit(wxWindow* parent, int64_t proposal,
                                      std::optional<FileImportOptions::Resolution> value) {
    auto* control = new NoneableSpinCtrl(parent, {.num_dimensions = 2});
    control->SetPair(std::pair(proposal, proposal));
    control->SetPair(value);
    return control;
}

// Returns null for a hidden control, which leaves its row out of the grid.
wxWindow* ShownIf(bool show, wxWindow* control) {
    control->Show(show);
    return show ? control : nullptr;
}

}  // namespace

EditFileImportOptions::EditFileImportOptions(wxWindow* parent, GUIContext& context, const FileImportOptions& options,
                                             bool show_downloader_options)
    : EditPanel(parent) {
    const bool show_advanced = show_downloader_options && context.options().GetBoolean("advanced_mode");
    SetSizer(Column({HelpRow(this, HELP), MakePreImportBox(options, show_advanced),
                     MakePostImportBox(options, show_advanced), MakePresentationBox(options)}));
}

wxWindow* EditFileImportOptions::MakePreImportBox(const FileImportOptions& options, bool show_advanced) {
    auto* box = new StaticBox(this, "pre-import checks");
    exclude_deleted_ = new CheckBox(box, options.exclude_deleted);
    do_not_check_known_urls_ =
        WithToolTip(new CheckBox(box, options.do_not_check_known_urls_before_importing), SKIP_TOOLTIP);
    do_not_check_hashes_ = WithToolTip(new CheckBox(box, options.do_not_check_hashes_before_importing), SKIP_TOOLTIP);
    allow_decompression_bombs_ = new CheckBox(box, options.allow_decompression_bombs);
    min_size_ = MakeSizeLimit(box, 5 << 10, options.min_size);
    max_size_ = MakeSizeLimit(box, 100 << 20, options.max_size);
    max_gif_size_ = MakeSizeLimit(box, 32 << 20, options.max_gif_size);
    min_resolution_ = MakeResolutionLimit(box, 50, options.min_resolution);
    max_resolution_ = MakeResolutionLimit(box, 8192, options.max_resolution);
    for (NoneableBytesControl* size : {min_size_, max_size_, max_gif_size_}) size->AlignTo(max_resolution_);
    box->Add(WrapInGrid(
        box, {
                 {"exclude previously deleted files: ", exclude_deleted_},
                 {"do not skip downloading because of known urls: ", ShownIf(show_advanced, do_not_check_known_urls_)},
                 {"do not skip downloading because of hashes: ", ShownIf(show_advanced, do_not_check_hashes_)},
                 {"allow decompression bombs: ", allow_decompression_bombs_},
                 {"minimum filesize: ", min_size_},
                 {"maximum filesize: ", max_size_},
                 {"maximum gif filesize: ", max_gif_size_},
                 {"minimum resolution: ", min_resolution_},
                 {"maximum resolution: ", max_resolution_},
             }));
    return box;
}

wxWindow* EditFileImportOptions::MakePostImportBox(const FileImportOptions& options, bool show_advanced) {
    auto* box = new StaticBox(this, "post-import actions");
    automatic_archive_ = new CheckBox(box, options.automatic_archive);
    associate_source_urls_ = WithToolTip(new CheckBox(box, options.associate_source_urls), SOURCE_URL_TOOLTIP);
    box->Add(WrapInGrid(
        box, {{"archive all imports: ", automatic_archive_},
              {"associate (and trust) additional source urls: ", ShownIf(show_advanced, associate_source_urls_)}}));
    return box;
}

wxWindow* EditFileImportOptions::MakePresentationBox(const FileImportOptions& options) {
    auto* box = new StaticBox(this, "presentation options");
    present_new_ = new CheckBox(box, options.presentation.new_files);
    present_inbox_ = new CheckBox(box, options.presentation.inbox);
    present_archive_ = new CheckBox(box, options.presentation.archive);
    box->Add(WrapInGrid(box, {{"present new files", present_new_},
                              {"present 'already in db' files in inbox", present_inbox_},
                              {"present 'already in db' files in archive", present_archive_}}));
    return box;
}

FileImportOptionsPtr EditFileImportOptions::GetValue() {
    auto options = std::make_shared<FileImportOptions>();
    options->exclude_deleted = exclude_deleted_->GetValue();
    options->do_not_check_known_urls_before_importing = do_not_check_known_urls_->GetValue();
    options->do_not_check_hashes_before_importing = do_not_check_hashes_->GetValue();
    options->allow_decompression_bombs = allow_decompression_bombs_->GetValue();
    options->min_size = min_size_->GetValue();
    options->max_size = max_size_->GetValue();
    options->max_gif_size = max_gif_size_->GetValue();
    options->min_resolution = min_resolution_->GetPair();
    options->max_resolution = max_resolution_->GetPair();
    options->automatic_archive = automatic_archive_->GetValue();
    options->associate_source_urls = associate_source_urls_->GetValue();
    options->presentation = {present_new_->GetValue(), present_inbox_->GetValue(), present_archive_->GetValue()};
    return options;
}

}  // namespace tarvel::client
