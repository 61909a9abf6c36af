#include "client/gui/pages/sidebars/ManagementPanelImporterMultiple.h"

#include <cmath>
#include <unordered_set>

#include <fmt/format.h>

#include "client/controller/sessions/ManagementController.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/importers/MultipleImporter.h"
#include "client/downloader/importers/NetworkImporter.h"
#include "client/gui/pages/thumbnails/MediaPanelLoading.h"
#include "client/gui/pages/thumbnails/MediaPanelThumbnails.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/toolkit/Scrolling.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

constexpr int MIN_LIST_ROWS = 4;
constexpr int MAX_LIST_ROWS = 24;
constexpr int TAG_ROWS = 8;  // more than in other pages, because this one always scrolls on a low screen

int64_t CountWorking(const ManagementPanelImporterMultiple::Importers& importers) {
    return std::ranges::count_if(importers, [](const auto& importer) { return importer->HasUnpausedFileWork(); });
}

bool HasWorkLeft(const ManagementPanelImporterMultiple::ImporterPtr& importer) {
    return importer->GetFileSeedCache()->WorkToDo() || importer->GetGallerySeedLog()->WorkToDo();
}

}  // namespace

ManagementPanelImporterMultiple::ManagementPanelImporterMultiple(
    wxWindow* parent, PageHost& page, GUIContext& context, std::shared_ptr<ManagementController> management_controller,
    const std::string& importer_name, Words words)
    : ManagementPanelImporter(parent, page, context, std::move(management_controller), importer_name),
      words_(words),
      multiple_importer_(std::dynamic_pointer_cast<MultipleImporter>(
          management_controller_->GetVariable<SerialisableBase>(importer_name))) {
    box_ = new StaticBox(this, words_.box_title);
    top_status_ = new BetterStaticText(box_, "", wxST_ELLIPSIZE_END);
    bottom_status_ = new BetterStaticText(box_, "", wxST_ELLIPSIZE_END);
    list_panel_ = new BetterListCtrlPanel(box_);
    box_->Add({top_status_, bottom_status_, Grow(list_panel_)});
    // The review panel hides itself, and GTK warns each time it scrolls a window that has a hidden child.
    review_place_ = new wxPanel(this);

    tasks_.Subscribe(topic::add_media_results, [this](const Bytes& page_key, const MediaResults& media_results) {
        if (page_key != page_key_ || !arrived_while_loading_) return;
        arrived_while_loading_->insert(arrived_while_loading_->end(), media_results.begin(), media_results.end());
    });
}

// ---- building

void ManagementPanelImporterMultiple::MakeList(const ListLayout& layout, int sort_column) {
    list_ =
        list_panel_->MakeList<ImporterPtr>(layout, [this](const ImporterPtr& importer) { return GetRow(*importer); });
    list_->SetMinSize({1, list_->GetMinHeight()});  // in a narrow sidebar the list scrolls, not the whole panel
    list_->Sort(sort_column);
    list_->OnDelete([this] { RemoveSelected(); });
    list_->OnActivate([this] { HighlightSelected(); });
    list_->AddMenuCallable([this](wxMenu* menu) {
        if (list_->HasSelected()) FillMenu(menu);
    });
    list_panel_->AddButton(
        "clear highlight", [this] { ClearHighlightAndMediaPanel(); }, [this] { return highlighted_ != nullptr; });
    list_panel_->AddButton("highlight", [this] { HighlightSelected(); }, [this] { return CanHighlight(); });
}

void ManagementPanelImporterMultiple::AddPauseFilesButton() {
    list_panel_->NewButtonRow();
    list_panel_->AddButton("pause/play files", OnSelected<NetworkImporter>(&NetworkImporter::PausePlayFiles),
                           Enabled::ON_SELECTION);
}

void ManagementPanelImporterMultiple::AddRetryAndRemoveButtons() {
    list_panel_->NewButtonRow();
    list_panel_->AddButton("retry failed", OnSelected<NetworkImporter>(&NetworkImporter::RetryFailed),
                           [this] { return CanRetryFailed(); });
    list_panel_->AddButton("remove", [this] { RemoveSelected(); }, Enabled::ON_SELECTION);
}

void ManagementPanelImporterMultiple::FinishLayout(wxWindow* review_panel, ImporterPtr stored_highlight) {
    AddToSizer(sizer_, Grow(box_));
    review_place_->SetSizer(Column({review_panel}));
    AddToSizer(sizer_, {review_place_, FLAGS_EXPAND_SIZER_PERPENDICULAR});
    MakeCurrentSelectionTagsBox({}, TAG_ROWS);
    highlighted_ = std::move(stored_highlight);  // the page restores its files itself
    ReviewImporter(highlighted_);
    UpdateImportStatusNow();
}

void ManagementPanelImporterMultiple::AppendShowFilesAndRetryItems(wxMenu* menu) {
    const std::string description =
        fmt::format("Gather the presented files for the selected {} and show them in a new page.", words_.in_menu);
    AppendSeparator(menu);
    for (const auto& [label, files] :
         {std::pair("presented files", Files::PRESENTED), {"new files", Files::NEW}, {"files", Files::ALL}}) {
        AppendMenuItem(menu, fmt::format("show all {}' {}", words_.in_menu, label), description,
                       [this, files] { ShowSelectedFiles(files); });
    }
    AppendSeparator(menu);
    if (CanRetryFailed()) {
        AppendMenuItem(menu, "retry failed", "Retry all the failed downloads.",
                       OnSelected<NetworkImporter>(&NetworkImporter::RetryFailed));
        AppendSeparator(menu);
    }
}

void ManagementPanelImporterMultiple::AppendPauseFilesItem(wxMenu* menu) {
    AppendMenuItem(menu, "pause/play files", fmt::format("Pause/play all the selected {}' file queues.", words_.owners),
                   OnSelected<NetworkImporter>(&NetworkImporter::PausePlayFiles));
}

ListCell ManagementPanelImporterMultiple::GetNameCell(const NetworkImporter& importer, const std::string& name) const {
    return &importer == highlighted_.get() ? ListCell(fmt::format("* {}", name), name) : ListCell(name);
}

ListCell ManagementPanelImporterMultiple::GetPauseCell(bool paused, bool stopped) const {
    if (stopped) return {context_.options().GetString("stop_character"), paused};
    return {paused ? context_.options().GetString("pause_character") : "", paused};
}

ListCell ManagementPanelImporterMultiple::GetAddedCell(int64_t creation_time) {
    return {TimestampToPrettyTimeDelta(creation_time, "now", 3, false), creation_time};
}

// ---- the status

int64_t ManagementPanelImporterMultiple::GetUpdatePeriod(size_t num_rows) {
    return std::max<int64_t>(1, static_cast<int64_t>(std::pow(static_cast<double>(num_rows) / 10, 0.33)));
}

void ManagementPanelImporterMultiple::UpdateImportStatus() {
    if (GetUptime() >= next_update_time_) UpdateImportStatusNow();
}

void ManagementPanelImporterMultiple::UpdateImportStatusNow() {
    RefreshList();
    ShowTotals();
    next_update_time_ = GetUptime() + static_cast<double>(GetUpdatePeriod(list_->GetCount()));
}

void ManagementPanelImporterMultiple::RefreshList() {
    const double time_changed = GetLastTimeChanged();
    if (std::exchange(last_time_changed_, time_changed) == time_changed) {
        if (list_->UpdateDatas()) list_->Sort();
    } else {
        list_->SetData(GetImporters());
        list_->GrowShrinkColumnsHeight(std::clamp(static_cast<int>(list_->GetCount()), MIN_LIST_ROWS, MAX_LIST_ROWS));
        list_->InvalidateBestSize();
        FitInside();
        Layout();
    }
    list_panel_->UpdateButtons();
}

void ManagementPanelImporterMultiple::ShowTotals() {
    const bool has_importers = list_->GetCount() > 0;
    if (!has_importers) {
        bottom_status_->SetText("");
        return top_status_->SetText(fmt::format("waiting for new {}", words_.many));
    }
    const FileSeedCacheStatus total = multiple_importer_->GetTotalStatus();
    const int64_t num_dead = CountDead();
    top_status_->SetText(
        fmt::format("{} - {}{}", GetCountText(static_cast<int64_t>(list_->GetCount())),
                    num_dead > 0 ? fmt::format("{} DEAD - ", ToHumanInt(num_dead)) : "",
                    ConvertValueRangeToPrettyString(total.value_range.first, total.value_range.second)));
    bottom_status_->SetText(total.status.empty() ? "no files yet" : total.status);
}

std::string ManagementPanelImporterMultiple::GetCountText(int64_t count) const {
    return fmt::format("{} {}", ToHumanInt(count), count == 1 ? words_.one : words_.many);
}

void ManagementPanelImporterMultiple::CheckAbleToClose() {
    if (const int64_t num_working = CountWorking(GetImporters())) {
        throw VetoException(
            fmt::format("{} {} still importing.", GetCountText(num_working), num_working == 1 ? "is" : "are"));
    }
}

// ---- the highlight

bool ManagementPanelImporterMultiple::CanHighlight() const {
    return list_->HasOneSelected() && list_->GetFirstSelected() != highlighted_;
}

void ManagementPanelImporterMultiple::HighlightSelected() {
    if (list_->HasOneSelected()) Highlight(*list_->GetFirstSelected());
}

void ManagementPanelImporterMultiple::ShowNewImporters(const Importers& added, bool highlight) {
    if (highlight && !added.empty() && !highlighted_) {
        Highlight(added[0]);
    } else {
        UpdateImportStatusNow();
    }
    // The list has grown above the input, in which the user may go on typing.
    if (wxWindow* focus = FindFocus(); IsWXAncestor(focus, box_)) ScrollIntoView(focus);
}

void ManagementPanelImporterMultiple::Highlight(const ImporterPtr& importer) {
    if (importer == highlighted_) return ClearHighlightAndMediaPanel();
    SetHighlight(importer);
    page_.SwapMediaPanel(
        new MediaPanelLoading(page_.GetMediaPanelParent(), context_, page_key_, LOCAL_FILE_SERVICE_KEY));

    // The importer publishes from now on, and what it publishes during the read may be missing from the result.
    arrived_while_loading_.emplace();
    auto show = [this, request = ++files_request_](MediaResults media_results) {
        if (request != files_request_) return;
        std::unordered_set<Hash> hashes;
        for (const auto& media_result : media_results) hashes.insert(media_result->GetHash());
        for (const auto& media_result : *arrived_while_loading_) {
            if (hashes.insert(media_result->GetHash()).second) media_results.push_back(media_result);
        }
        ShowFiles(media_results);
    };
    tasks_.Run("read an importer's files",
               [&db = context_.db(), importer] { return ReadLocalFiles(db, {importer}, Files::PRESENTED); }, show,
               {.on_error = [show](const std::exception_ptr& error) {
                   ShowException(error);
                   show({});
               }});
}

void ManagementPanelImporterMultiple::SetHighlight(ImporterPtr importer) {
    if (highlighted_) highlighted_->PublishToPage(false);
    highlighted_ = std::move(importer);
    StoreHighlight(highlighted_);
    ReviewImporter(highlighted_);
    UpdateImportStatusNow();
}

void ManagementPanelImporterMultiple::ClearHighlightAndMediaPanel() {
    if (!highlighted_) return;
    SetHighlight(nullptr);
    ShowFiles({});
}

// ---- files

ManagementPanelImporterMultiple::MediaResults ManagementPanelImporterMultiple::ReadLocalFiles(
    TarvelDB& db, const Importers& importers, Files files) {
    std::vector<Hash> hashes;
    std::unordered_set<Hash> seen;
    for (const ImporterPtr& importer : importers) {
        const std::vector<Hash> found = files == Files::PRESENTED ? importer->GetPresentedHashes()
                                        : files == Files::NEW     ? importer->GetNewHashes()
                                                                  : importer->GetHashes();
        std::ranges::copy_if(found, std::back_inserter(hashes),
                             [&](const Hash& hash) { return seen.insert(hash).second; });
    }
    const std::vector<Hash> local_hashes = db.Read(action::filter_hashes, hashes, LOCAL_FILE_SERVICE_KEY);
    const std::unordered_set<Hash> local(local_hashes.begin(), local_hashes.end());
    std::erase_if(hashes, [&](const Hash& hash) { return !local.contains(hash); });
    return db.Read(action::media_results, hashes, true);
}

void ManagementPanelImporterMultiple::ShowSelectedFiles(Files files) {
    tasks_.Run(
        "read importers' files",
        [&db = context_.db(), importers = list_->GetSelected(), files] { return ReadLocalFiles(db, importers, files); },
        [this, highlighted = highlighted_](const MediaResults& media_results) {
            if (highlighted != highlighted_) return;  // the user has moved on
            if (media_results.empty()) return ShowMessageBox(this, "No presented hashes for that selection!");
            SetHighlight(nullptr);
            ShowFiles(media_results);
        });
}

void ManagementPanelImporterMultiple::ShowFiles(const MediaResults& media_results) {
    ++files_request_;
    arrived_while_loading_.reset();
    page_.SwapMediaPanel(new MediaPanelThumbnails(page_.GetMediaPanelParent(), context_, page_key_,
                                                  LOCAL_FILE_SERVICE_KEY, media_results));
}

// ---- other commands

bool ManagementPanelImporterMultiple::CanRetryFailed() const {
    return std::ranges::any_of(list_->GetSelected(), [](const auto& importer) { return importer->CanRetryFailed(); });
}

void ManagementPanelImporterMultiple::RemoveSelected() {
    const Importers selected = list_->GetSelected();
    if (selected.empty()) return;
    auto includes_highlight = [&] { return std::ranges::count(selected, highlighted_) > 0; };

    const auto tell = [](int64_t count, std::string_view what) {
        return fmt::format("{} {} {}.", ToHumanInt(count), count == 1 ? "is" : "are", what);
    };
    std::vector<std::string> question{fmt::format("Remove the {} selected {}?", ToHumanInt(std::ssize(selected)),
                                                  selected.size() == 1 ? words_.one : words_.many)};
    if (const int64_t count = CountWorking(selected)) question.push_back(tell(count, "still working"));
    if (const int64_t count = CountAlive(selected)) question.push_back(tell(count, "not yet DEAD"));
    if (includes_highlight()) {
        question.push_back(
            fmt::format("The currently highlighted {} will be removed, and the media panel cleared.", words_.one));
    }
    const bool loses_work = CountAlive(selected) > 0 || std::ranges::any_of(selected, HasWorkLeft);
    if (!Confirm(this, JoinTexts(question, "\n\n"), {.focus_no = loses_work})) return;

    for (const ImporterPtr& importer : selected) RemoveImporter(*importer);
    if (includes_highlight()) ClearHighlightAndMediaPanel();
    UpdateImportStatusNow();
}

}  // namespace tarvel::client
