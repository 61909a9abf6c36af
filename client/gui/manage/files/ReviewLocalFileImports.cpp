#include "client/gui/manage/files/ReviewLocalFileImports.h"

#include <unordered_set>

#include <fmt/format.h>

#include "client/controller/sessions/CreateManagementController.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/manage/files/EditLocalImportFilenameTaggingPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/FileDropTarget.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

ReviewLocalFileImports::ReviewLocalFileImports(wxWindow* parent, GUIContext& context, const Paths& paths)
    : ReviewPanel(parent),
      context_(context),
      scanner_(std::make_shared<LocalFileScanner>(context.workers(), context.options())) {
    SetSizer(Column({Grow(MakeListPanel()), MakeProgressRow(), MakeDeleteRow(), MakeImportRow()}));
    SetDropTarget(new FileDropTarget(this, {.filenames = [this](const Paths& dropped) { AddPathsToList(dropped); }}));
    AddPathsToList(paths);
    if (MainWindow* main_window = context.main_window()) {
        main_window->RegisterUIUpdateWindow(this, [this] { TIMERUIUpdate(); });
        main_window->AddExitObjection(this, [this] { return GetExitObjection(); });
    }
}

ReviewLocalFileImports::~ReviewLocalFileImports() {
    scanner_->Cancel();
}

int64_t ReviewLocalFileImports::GetNumWaiting() const {
    return IsThisEnabled() ? static_cast<int64_t>(list_->GetCount()) : 0;
}

std::string ReviewLocalFileImports::GetExitObjection() const {
    const int64_t count = GetNumWaiting();
    if (count == 0) return {};
    return count == 1 ? "The import window has a file that has not been imported."
                      : fmt::format("The import window has {} files that have not been imported.", ToHumanInt(count));
}

void ReviewLocalFileImports::TryToClose() {
    const int64_t count = GetNumWaiting();
    if (count == 0) return;
    const std::string these = count == 1 ? "this file" : fmt::format("these {} files", ToHumanInt(count));
    if (!Confirm(this, fmt::format("Close without importing {}?", these), {.focus_no = true})) throw VetoException();
}

void ReviewLocalFileImports::CleanBeforeDestroy() {
    scanner_->Cancel();
}

wxWindow* ReviewLocalFileImports::MakeListPanel() {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<NumberedFile, &NumberedFile::path>(
        list_layout::input_local_files, [](const NumberedFile& file) {
            return ListRow{{ToHumanInt(file.number), file.number},
                           file.path,
                           mime_string_lookup[file.mime],
                           {ToHumanBytes(file.size), file.size}};
        });
    list_->OnDelete([this] { RemovePaths(); });
    SetFocusLater(panel->AddButton("add files", [this] { AddPaths(); }));
    panel->AddButton("add folder", [this] { AddFolder(); });
    panel->AddButton("remove files", [this] { RemovePaths(); }, Enabled::ON_SELECTION);
    return panel;
}

wxSizer* ReviewLocalFileImports::MakeProgressRow() {
    progress_ = new TextAndGauge(this);
    pause_button_ =
        new BetterBitmapButton(this, GlobalBMPs::pause, [this] { PauseProgress(); }, "pause/resume parsing");
    stop_button_ = new BetterBitmapButton(this, GlobalBMPs::stop, [this] { StopProgress(); }, "stop parsing");
    return Row({{progress_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, pause_button_, stop_button_});
}

wxSizer* ReviewLocalFileImports::MakeDeleteRow() {
    left_out_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    auto* warning = WithColour(new BetterStaticText(this), COLOUR_RED);
    delete_after_success_ = new CheckBox(this, "delete original files after successful import");
    delete_after_success_->OnChange([this, warning] {
        warning->SetText(delete_after_success_->GetValue() ? "YOUR ORIGINAL FILES WILL BE DELETED" : "");
        Layout();
    });
    return Row({Grow(left_out_), Gap(), warning, Gap(), delete_after_success_});
}

wxSizer* ReviewLocalFileImports::MakeImportRow() {
    file_import_options_ =
        new FileImportOptionsButton(this, context_, context_.options().GetDefaultFileImportOptions("loud"), false);
    auto* cog = new MenuBitmapButton(
        this, GlobalBMPs::cog,
        {MenuItem::Check("sort paths as they are added",
                         "If checked, paths will be sorted in a numerically human-friendly way (e.g. \"page 9.jpg\" "
                         "comes before \"page 10.jpg\").",
                         CheckboxManagerOptions("do_human_sort_on_hdd_file_import_paths"))},
        "options");
    import_button_ = WithColour(new BetterButton(this, "import now", [this] { Import(); }), COLOUR_GREEN);
    tag_button_ =
        WithColour(new BetterButton(this, "add tags based on filename", [this] { AddTagsAndImport(); }), COLOUR_GREEN);
    return Row({file_import_options_, cog, Stretch(), import_button_, tag_button_});
}

void ReviewLocalFileImports::AddPathsToList(const Paths& paths) {
    if (!scanner_->AddPaths(paths)) return ShowMessageBox(this, "Please wait for the cancel to clear.");
    TIMERUIUpdate();
}

void ReviewLocalFileImports::AddPaths() {
    if (Paths paths = ChooseFiles(this, "Select the files to add."); !paths.empty()) AddPathsToList(paths);
}

void ReviewLocalFileImports::AddFolder() {
    if (auto folder = ChooseExistingFolder(this, "Select a folder to add.")) AddPathsToList({*folder});
}

void ReviewLocalFileImports::RemovePaths() {
    if (!list_->HasSelected() || !ConfirmRemoval(this, list_->GetSelected().size())) return;
    list_->DeleteSelected();

    std::vector<NumberedFile> files = list_->GetData();
    std::ranges::sort(files, {}, &NumberedFile::number);
    int64_t number = 0;
    for (NumberedFile& file : files) file.number = ++number;
    list_->UpdateDatas(files);
    TIMERUIUpdate();
}

void ReviewLocalFileImports::PauseProgress() {
    scanner_->PausePlay();
    TIMERUIUpdate();
}

void ReviewLocalFileImports::StopProgress() {
    scanner_->Cancel();
    TIMERUIUpdate();
}

void ReviewLocalFileImports::TIMERUIUpdate() {
    const LocalFileScanner::Update update = scanner_->TakeUpdate();

    std::vector<NumberedFile> new_rows;
    std::unordered_set<std::string_view> new_paths;
    for (const ScannedFile& scanned : update.new_files) {
        NumberedFile file{scanned, static_cast<int64_t>(list_->GetCount() + new_rows.size()) + 1};
        if (!list_->HasData(file) && new_paths.insert(scanned.path).second) new_rows.push_back(std::move(file));
    }
    if (!new_rows.empty()) list_->AddDatas(new_rows);

    progress_->SetValue(update.counts.GetText(), update.counts.done, std::max<int64_t>(update.counts.GetTotal(), 1));
    if (!update.left_out.empty()) {
        left_out_->SetText(fmt::format("left out, for example: {}", JoinTexts(update.left_out, ", ")));
    }
    pause_button_->Enable(update.work_to_do);
    stop_button_->Enable(update.work_to_do);
    SetBitmapButtonBitmap(pause_button_, update.paused ? GlobalBMPs::play : GlobalBMPs::pause);

    const bool can_import = list_->GetCount() > 0 && !update.working;
    import_button_->Enable(can_import);
    tag_button_->Enable(can_import);
}

ReviewLocalFileImports::Paths ReviewLocalFileImports::GetListedPaths() const {
    Paths paths;
    for (NumberedFile& file : list_->GetData()) paths.emplace_back(std::move(file.path));
    return paths;
}

void ReviewLocalFileImports::AddTagsAndImport() {
    const Paths paths = GetListedPaths();
    if (paths.empty()) return;
    auto tags = EditInDialog<EditLocalImportFilenameTaggingPanel>(
        this, {"filename tagging", "local_import_filename_tagging"}, context_, paths);
    if (tags) Import(std::move(*tags));
}

void ReviewLocalFileImports::Import(std::map<std::filesystem::path, ServiceKeysToTags> tags) {
    HDDImportRequest request{.paths = {},
                             .file_import_options = file_import_options_->GetValue(),
                             .paths_to_service_keys_to_tags = std::move(tags),
                             .delete_after_success = delete_after_success_->GetValue()};
    for (NumberedFile& file : list_->GetData()) {
        request.paths.emplace_back(std::move(file.path));
        request.modified_times.push_back(file.modified);
    }
    if (!request.paths.empty()) {
        context_.publisher().pub(topic::new_hdd_import, std::make_shared<const HDDImportRequest>(std::move(request)));
    }
    Disable();  // a second click must not open a second page
    OKParent();
}

}  // namespace tarvel::client
