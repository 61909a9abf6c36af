#include "client/gui/pages/sidebars/ManagementPanelImporterSimpleDownloader.h"

#include <algorithm>
#include <ranges>

#include <fmt/format.h>
#include <wx/listbox.h>

#include "client/controller/sessions/ManagementController.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/parsing/SimpleDownloaderParsingFormula.h"
#include "client/gui/editors/importing/EditSimpleDownloaderFormulae.h"
#include "client/gui/editors/importing/FileSeedCacheStatusControl.h"
#include "client/gui/editors/importing/GallerySeedLogStatusControl.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"
#include "client/gui/widgets/inputs/TextAndPasteCtrl.h"
#include "foundation/base/serialisation/SerialisableList.h"

namespace tarvel::client {

ManagementPanelImporterSimpleDownloader::ManagementPanelImporterSimpleDownloader(
    wxWindow* parent, PageHost& page, GUIContext& context, std::shared_ptr<ManagementController> management_controller)
    : ManagementPanelImporter(parent, page, context, std::move(management_controller), "simple_downloader_import"),
      importer_(management_controller_->GetVariable<SimpleDownloaderImport>("simple_downloader_import")) {
    auto* box = new StaticBox(this, "simple downloader");
    box->Add({MakeImportsBox(box), MakeParsingBox(box),
              new FileImportOptionsButton(
                  box, context, importer_->GetFileImportOptions(), true,
                  [this](const FileImportOptionsPtr& edited) { importer_->SetFileImportOptions(edited); })});

    AddToSizer(sizer_, box);
    MakeCurrentSelectionTagsBox();
    RefreshFormulae();
    UpdateImportStatus();
}

void ManagementPanelImporterSimpleDownloader::PageShown() {
    ManagementPanelImporter::PageShown();
    RefreshFormulae();  // they may have been edited on another page
}

wxWindow* ManagementPanelImporterSimpleDownloader::MakeImportsBox(wxWindow* parent) {
    auto* box = new StaticBox(parent, "imports");
    current_action_ = new BetterStaticText(box, "", wxST_ELLIPSIZE_END);
    pause_files_button_ = MakePauseButton(box, [this] { importer_->PausePlayFiles(); }, "pause/play files");
    auto* file_status = new FileSeedCacheStatusControl(box, context_, page_key_);
    file_status->SetFileSeedCache(importer_->GetFileSeedCache());
    file_job_ = new NetworkJobControl(box, context_);
    box->Add({Row({{current_action_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, pause_files_button_}), file_status,
              KeepRoom(file_job_)});
    return box;
}

wxWindow* ManagementPanelImporterSimpleDownloader::MakeParsingBox(wxWindow* parent) {
    auto* box = new StaticBox(parent, "simple parsing urls");
    parser_status_ = new BetterStaticText(box, "", wxST_ELLIPSIZE_END);
    pause_queue_button_ = MakePauseButton(box, [this] { importer_->PausePlayQueue(); }, "pause/play queue");
    auto* log_status = new GallerySeedLogStatusControl(box, context_, {.read_only = true});
    log_status->SetGallerySeedLog(importer_->GetGallerySeedLog());
    page_job_ = new NetworkJobControl(box, context_);

    pending_jobs_ = new wxListBox(box, wxID_ANY);
    pending_jobs_->SetMinSize(FromDIP(wxSize(100, 100)));  // not its best size, which follows the longest URL
    wxSizer* job_buttons = Column({MakeJobButton(box, "↑", &SimpleDownloaderImport::AdvanceJob),
                                   MakeJobButton(box, "X", &SimpleDownloaderImport::DeleteJob),
                                   MakeJobButton(box, "↓", &SimpleDownloaderImport::DelayJob)});

    url_input_ = new TextAndPasteCtrl(box, "urls of pages",
                                      [this](const std::vector<std::string>& urls) { PendPageURLs(urls); });
    formulae_ = new BetterChoice<FormulaPtr>(box);
    formulae_->AllowNarrow(20);
    formulae_->OnChange([this] { FormulaChosen(); });
    auto* cog = new MenuBitmapButton(
        box, GlobalBMPs::cog,
        {MenuItem::Normal("edit formulae", "Edit these parsing formulae.", [this] { EditFormulae(); })}, "options");

    box->Add({Row({{parser_status_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, pause_queue_button_}), log_status,
              KeepRoom(page_job_), Row({Grow(pending_jobs_), job_buttons}), url_input_, Row({Grow(formulae_), cog})});
    return box;
}

wxWindow* ManagementPanelImporterSimpleDownloader::MakeJobButton(wxWindow* parent, std::string_view label,
                                                                 JobCommand command) {
    return new BetterButton(parent, label, [this, command] {
        const int selection = pending_jobs_->GetSelection();
        if (selection == wxNOT_FOUND) return;
        std::invoke(command, *importer_, listed_jobs_.at(selection));
        UpdateImportStatus();
    });
}

void ManagementPanelImporterSimpleDownloader::RefreshFormulae() {
    Choices<FormulaPtr> choices;
    for (const auto& formula : context_.options().GetSimpleDownloaderFormulae()->As<SimpleDownloaderParsingFormula>()) {
        choices.emplace_back(formula->GetName(), formula);
    }
    std::ranges::sort(choices);
    formulae_->SetChoices(choices);
    const auto chosen =
        std::ranges::find(choices, importer_->GetFormulaName(), &Choices<FormulaPtr>::value_type::first);
    formulae_->SetSelection(chosen == choices.end() ? wxNOT_FOUND : static_cast<int>(chosen - choices.begin()));
}

void ManagementPanelImporterSimpleDownloader::EditFormulae() {
    const auto token = tasks_.token();
    EditSimpleDownloaderFormulae(this, context_);
    if (!token.expired()) RefreshFormulae();
}

void ManagementPanelImporterSimpleDownloader::FormulaChosen() {
    const std::string name = formulae_->GetValue()->GetName();
    importer_->SetFormulaName(name);
    context_.options().SetString("favourite_simple_downloader_formula", name);
}

void ManagementPanelImporterSimpleDownloader::PendPageURLs(const std::vector<std::string>& urls) {
    if (formulae_->GetSelection() == wxNOT_FOUND) return ShowMessageBox(this, "Please choose a formula first.");
    for (const std::string& url : KeepWebURLs(urls)) importer_->PendJob({url, formulae_->GetValue()});
    UpdateImportStatus();
}

void ManagementPanelImporterSimpleDownloader::UpdateImportStatus() {
    SimpleDownloaderImport::Status status = importer_->GetStatus();
    ShowPendingJobs(std::move(status.pending_jobs));
    parser_status_->SetText(status.queue_paused ? "paused" : status.parser_status);
    current_action_->SetText(status.files_paused && status.current_action.empty() ? "paused" : status.current_action);
    ShowPaused(pause_queue_button_, status.queue_paused);
    ShowPaused(pause_files_button_, status.files_paused);

    const auto [file_job, page_job] = importer_->GetNetworkJobs();
    file_job_->SetNetworkJob(file_job);
    page_job_->SetNetworkJob(page_job);
}

void ManagementPanelImporterSimpleDownloader::ShowPendingJobs(std::vector<SimpleDownloaderJob> jobs) {
    if (jobs == listed_jobs_) return;
    const wxString selected = pending_jobs_->GetStringSelection();

    // Only rows that changed are replaced: a list that is filled anew scrolls away from what its user looks at.
    const auto [old_begin, new_begin] = std::ranges::mismatch(listed_jobs_, jobs);
    const size_t first = new_begin - jobs.begin();
    const auto from_the_end = std::views::drop(first) | std::views::reverse;
    const auto [old_end, new_end] = std::ranges::mismatch(listed_jobs_ | from_the_end, jobs | from_the_end);

    for (auto job = old_begin; job != old_end.base(); ++job) pending_jobs_->Delete(first);
    std::vector<wxString> rows;
    for (auto job = new_begin; job != new_end.base(); ++job) {
        rows.push_back(ToWx(fmt::format("{}: {}", job->formula->GetName(), job->url)));
    }
    if (!rows.empty()) pending_jobs_->Insert(rows, first);
    listed_jobs_ = std::move(jobs);

    const int selection = pending_jobs_->FindString(selected, true);
    if (selection != pending_jobs_->GetSelection()) pending_jobs_->SetSelection(selection);
}

}  // namespace tarvel::client
