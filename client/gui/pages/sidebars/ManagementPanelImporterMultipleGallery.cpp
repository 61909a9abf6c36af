#include "client/gui/pages/sidebars/ManagementPanelImporterMultipleGallery.h"

#include "client/controller/sessions/ManagementController.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/editors/importing/GUGKeyAndNameSelector.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/editors/importing/SeedCells.h"
#include "client/gui/pages/sidebars/GalleryImportPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/TextAndPasteCtrl.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr char IMPORTER_NAME[] = "multiple_gallery_import";
constexpr int QUERY_COLUMN = 0;

}  // namespace

ManagementPanelImporterMultipleGallery::ManagementPanelImporterMultipleGallery(
    wxWindow* parent, PageHost& page, GUIContext& context, std::shared_ptr<ManagementController> management_controller)
    : ManagementPanelImporterMultiple(parent, page, context, std::move(management_controller), IMPORTER_NAME,
                                      {.box_title = "gallery downloader",
                                       .one = "query",
                                       .many = "queries",
                                       .in_menu = "importers",
                                       .owners = "downloaders"}),
      importer_(management_controller_->GetVariable<MultipleGalleryImport>(IMPORTER_NAME)) {
    MakeList(list_layout::gallery_importers, QUERY_COLUMN);
    AddPauseFilesButton();
    list_panel_->AddButton("pause/play search", OnSelected<GalleryImport>(&GalleryImport::PausePlayGallery),
                           Enabled::ON_SELECTION);
    AddRetryAndRemoveButtons();
    list_panel_->AddButton("set options to queries", [this] { SetOptionsToSelected(); }, Enabled::ON_SELECTION);

    query_input_ = new TextAndPasteCtrl(box_, "searches", [this](const auto& queries) { PendQueries(queries); });
    query_input_->SetExample(importer_->GetInitialSearchText());
    box_->Add(Row({Grow(query_input_), MakeCogButton()}));
    AddPageDefaults();

    review_panel_ = new GalleryImportPanel(review_place_, context, page_key_, "highlighted query");
    FinishLayout(review_panel_, importer_->GetHighlightedGalleryImport());
}

wxWindow* ManagementPanelImporterMultipleGallery::MakeCogButton() {
    using Settings = MultipleGalleryImport::QueueStartSettings;
    auto setting = [this](bool Settings::* field) {
        return CheckboxManagerCalls(
            [importer = importer_, field] {
                Settings settings = importer->GetQueueStartSettings();
                settings.*field = !(settings.*field);
                importer->SetQueueStartSettings(settings);
            },
            [importer = importer_, field] { return importer->GetQueueStartSettings().*field; });
    };
    return new MenuBitmapButton(
        box_, GlobalBMPs::cog,
        {MenuItem::Check("start new importers' files paused", "Start any new importers in a file import-paused state.",
                         setting(&Settings::start_file_queues_paused)),
         MenuItem::Check("start new importers' search paused",
                         "Start any new importers in a gallery search-paused state.",
                         setting(&Settings::start_gallery_queues_paused)),
         MenuItem::Separator(),
         MenuItem::Check("bundle multiple pasted queries into one importer (advanced)",
                         "If you are pasting many small queries at once (such as md5 lookups), check this to smooth "
                         "out the workflow.",
                         setting(&Settings::merge_simultaneous_pends_to_one_importer))},
        "how new queries start");
}

void ManagementPanelImporterMultipleGallery::AddPageDefaults() {
    box_->Add(new GUGKeyAndNameSelector(box_, context_, importer_->GetGUGKeyAndName(),
                                        [this](const GUGKeyAndName& chosen) { SetGUGKeyAndName(chosen); }));
    auto* file_limit =
        AddFileLimitRow(box_, "per query, stop searching the gallery once this many files has been reached");
    file_limit->SetValue(importer_->GetFileLimit());
    file_limit->OnChange([this, file_limit] { importer_->SetFileLimit(file_limit->GetValue()); });
    auto* file_options =
        new FileImportOptionsButton(box_, context_, importer_->GetFileImportOptions(), true,
                                    [this](const auto& options) { importer_->SetFileImportOptions(options); });
    auto* tag_options = new TagImportOptionsButton(
        box_, context_, importer_->GetTagImportOptions(), true,
        [this](const auto& options) { importer_->SetTagImportOptions(options); }, true);
    box_->Add(EvenRow({file_options, tag_options}));
}

wxWindow* ManagementPanelImporterMultipleGallery::GetSearchInput() const {
    return query_input_;
}

ManagementPanelImporterMultiple::Importers ManagementPanelImporterMultipleGallery::GetImporters() const {
    const std::vector<GalleryImportPtr> imports = importer_->GetGalleryImports();
    return {imports.begin(), imports.end()};
}

ListRow ManagementPanelImporterMultipleGallery::GetRow(const NetworkImporter& importer) const {
    const auto& query = static_cast<const GalleryImport&>(importer);
    std::string status = query.GetCurrentAction();
    if (status.empty()) status = query.GetGalleryStatus();
    return {GetNameCell(query, query.GetQueryText()),
            query.GetSourceName(),
            GetPauseCell(query.FilesPaused()),
            GetPauseCell(query.GalleryPaused(), query.GalleryFinished()),
            std::move(status),
            GetItemsCell(query.GetFileSeedCache()->GetStatus()),
            GetAddedCell(query.GetCreationTime())};
}

void ManagementPanelImporterMultipleGallery::FillMenu(wxMenu* menu) {
    AppendMenuItem(menu, "copy queries", "Copy all the selected downloaders' queries to clipboard.",
                   [this] { CopySelectedQueries(); });
    AppendShowFilesAndRetryItems(menu);
    AppendPauseFilesItem(menu);
    AppendMenuItem(menu, "pause/play search", "Pause/play all the selected downloaders' gallery searches.",
                   OnSelected<GalleryImport>(&GalleryImport::PausePlayGallery));
}

void ManagementPanelImporterMultipleGallery::StoreHighlight(const ImporterPtr& importer) {
    importer_->SetHighlightedGalleryImport(std::static_pointer_cast<GalleryImport>(importer));
}

void ManagementPanelImporterMultipleGallery::ReviewImporter(const ImporterPtr& importer) {
    review_panel_->SetGalleryImport(std::static_pointer_cast<GalleryImport>(importer));
}

void ManagementPanelImporterMultipleGallery::RemoveImporter(const NetworkImporter& importer) {
    importer_->RemoveGalleryImport(importer.GetKey());
}

void ManagementPanelImporterMultipleGallery::PendQueries(const std::vector<std::string>& queries) {
    const std::vector<GalleryImportPtr> added = importer_->PendQueries(queries);
    ShowNewImporters({added.begin(), added.end()}, context_.options().GetBoolean("highlight_new_query"));
}

void ManagementPanelImporterMultipleGallery::SetGUGKeyAndName(const GUGKeyAndName& key_and_name) {
    const std::string text = query_input_->GetValue();
    const bool is_untouched = text.empty() || text == importer_->GetInitialSearchText();
    importer_->SetGUGKeyAndName(key_and_name);
    if (is_untouched) query_input_->SetExample(importer_->GetInitialSearchText());
    SetSearchFocus();  // to type the query next; the button would open the list of sites again
}

void ManagementPanelImporterMultipleGallery::CopySelectedQueries() {
    std::vector<std::string> texts;
    for (const GalleryImportPtr& query : GetSelected<GalleryImport>()) texts.push_back(query->GetQueryText());
    ToClipboard(JoinTexts(texts, "\n"));
}

void ManagementPanelImporterMultipleGallery::SetOptionsToSelected() {
    if (!Confirm(this,
                 "Set the current file limit, file import, and tag import options to all the selected queries? (by "
                 "default, these options are only applied to new queries)")) {
        return;
    }
    for (const GalleryImportPtr& query : GetSelected<GalleryImport>()) {
        query->SetFileLimit(importer_->GetFileLimit());
        query->SetFileImportOptions(importer_->GetFileImportOptions());
        query->SetTagImportOptions(importer_->GetTagImportOptions());
    }
    ReviewImporter(GetHighlighted());
}

}  // namespace tarvel::client
