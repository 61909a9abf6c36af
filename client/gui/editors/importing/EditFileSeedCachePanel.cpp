#include "client/gui/editors/importing/EditFileSeedCachePanel.h"

#include "client/core/options/ClientPaths.h"
#include "client/downloader/domains/URLTools.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/FileSeedCache.h"
#include "client/gui/editors/importing/SeedCells.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/Launching.h"

namespace tarvel::client {

namespace {

constexpr size_t MANY_SOURCES = 10;

std::vector<Hash> GetHashes(const FileSeeds& seeds, std::optional<ImportStatus> status = std::nullopt) {
    std::vector<Hash> hashes;
    for (const FileSeedPtr& seed : seeds) {
        if (auto hash = seed->GetHash(); hash && (!status || seed->GetStatus() == *status)) hashes.push_back(*hash);
    }
    return hashes;
}

// The desktop would run whatever else a site names, and on Linux it shows no file's location.
bool CanOpenSource(const FileSeedPtr& seed) {
    if (seed->GetType() == FILE_SEED_TYPE_HDD) return !PLATFORM_LINUX;
    return seed->GetData().starts_with("http");
}

void SetStatusAndNotify(FileSeedCache& cache, const FileSeeds& seeds, ImportStatus status) {
    for (const FileSeedPtr& seed : seeds) seed->SetStatus(status);
    cache.NotifyFileSeedsUpdated(seeds);
}

}  // namespace

EditFileSeedCachePanel::EditFileSeedCachePanel(wxWindow* parent, GUIContext& context, Value cache)
    : EditPanel(parent), context_(context), cache_(std::move(cache)) {
    tasks_.Subscribe(topic::file_seed_cache_file_seeds_updated, [this](const Bytes& key, const FileSeeds& seeds) {
        if (key == cache_->GetFileSeedCacheKey()) UpdateRows(seeds);
    });

    summary_ = new BetterStaticText(this, cache_->GetStatus().status, wxST_ELLIPSIZE_END);
    list_ = new BetterListCtrl<FileSeedPtr>(this, list_layout::file_seed_cache,
                                            [this](const FileSeedPtr& seed) { return GetRow(*seed); });
    list_->OnDelete([this] { DeleteSelected(); });
    list_->AddMenuCallable([this](wxMenu* menu) { FillMenu(menu); });
    list_->SetData(cache_->GetFileSeeds());
    SetSizer(Column({summary_, Grow(WithRoomForURLs(list_))}));
    SetFocusLater(list_);
}

// A duplicate has not been changed yet.
std::string EditFileSeedCachePanel::DescribeValue() {
    return std::to_string(cache_->GetStatusGenerationTime());
}

ListRow EditFileSeedCachePanel::GetRow(const FileSeed& seed) const {
    FileSeed::Summary summary = seed.GetSummary();
    ListCell position("--", std::nullopt);
    try {
        const auto index = static_cast<int64_t>(cache_->GetFileSeedIndex(seed));
        position = {ToHumanInt(index), index};
    } catch (const DataMissing&) {
        // The notice of its removal is on its way.
    }
    return {std::move(position),
            RemoveUserInfo(summary.file_seed_data),
            {std::string(status_string_lookup[summary.status]), summary.status},
            GetTimeCell(summary.created),
            GetTimeCell(summary.modified),
            GetTimeCell(summary.source_time),
            GetNoteCell(summary.note)};
}

void EditFileSeedCachePanel::UpdateRows(const FileSeeds& seeds) {
    summary_->SetText(cache_->GetStatus().status);
    FileSeeds added, changed, removed;
    for (const FileSeedPtr& seed : seeds) {
        const FileSeedPtr queued = cache_->FindEqualFileSeed(*seed);
        if (queued != seed && list_->HasData(seed)) removed.push_back(seed);
        if (queued) (list_->HasData(queued) ? changed : added).push_back(queued);
    }
    if (added.empty() && removed.empty()) {
        list_->UpdateDatas(changed);
    } else {
        list_->SetData(cache_->GetFileSeeds());  // the positions of the other seeds may have changed
    }
}

void EditFileSeedCachePanel::FillMenu(wxMenu* menu) {
    if (!list_->HasSelected()) return;
    if (const std::vector<Hash> hashes = GetHashes(list_->GetSelected()); !hashes.empty()) {
        AppendMenuItem(menu, "open selected import files in a new page",
                       "Show all the known selected files in a new thumbnail page. This is complicated, so cannot "
                       "always be guaranteed, even if the import says 'success'.",
                       [this, hashes] {
                           context_.publisher().pub(topic::new_page_query, PageQuery{LOCAL_FILE_SERVICE_KEY, hashes});
                       });
        AppendSeparator(menu);
    }
    AppendMenuItem(menu, "copy sources", "Copy all the selected sources to clipboard.",
                   [this] { CopySelectedSources(); });
    AppendMenuItem(menu, "copy notes", "Copy all the selected notes to clipboard.", [this] { CopySelectedNotes(); });
    AppendSeparator(menu);
    if (std::ranges::any_of(list_->GetSelected(), CanOpenSource)) {
        AppendMenuItem(menu, "open sources", "Open all the selected sources in your file explorer or web browser.",
                       [this] { OpenSelectedSources(); });
        AppendSeparator(menu);
    }
    AppendMenuItem(menu, "try again", "Reset the progress of all the selected imports.",
                   [this] { TrySelectedAgain(); });
    AppendMenuItem(menu, "skip", "Skip all the selected imports.",
                   [this] { SetStatusAndNotify(*cache_, list_->GetSelected(), STATUS_SKIPPED); });
    AppendMenuItem(menu, "delete from list", "Remove all the selected imports.", [this] { DeleteSelected(); });
}

void EditFileSeedCachePanel::CopySelectedSources() {
    std::vector<std::string> sources;
    for (const FileSeedPtr& seed : list_->GetSelected()) sources.push_back(seed->GetData());
    ToClipboard(JoinTexts(sources, "\n\n"));
}

void EditFileSeedCachePanel::CopySelectedNotes() {
    std::vector<std::string> notes;
    for (const FileSeedPtr& seed : list_->GetSelected()) {
        if (std::string note = seed->GetNote(); !note.empty()) notes.push_back(std::move(note));
    }
    if (!notes.empty()) ToClipboard(JoinTexts(notes, "\n\n"));
}

void EditFileSeedCachePanel::OpenSelectedSources() {
    const FileSeeds seeds = list_->GetSelected();
    if (seeds.empty()) return;
    if (seeds.size() > MANY_SOURCES &&
        !Confirm(this, "You have many objects selected--are you sure you want to open them all?")) {
        return;
    }
    try {
        for (const FileSeedPtr& seed : seeds) {
            if (!CanOpenSource(seed)) continue;
            if (seed->GetType() == FILE_SEED_TYPE_HDD) {
                OpenFileLocation(seed->GetData());
            } else {
                LaunchURLInWebBrowser(seed->GetData(), context_.options());
            }
        }
    } catch (const std::exception& error) {
        ShowMessageBox(this, error.what());
    }
}

void EditFileSeedCachePanel::TrySelectedAgain() {
    const FileSeeds seeds = list_->GetSelected();
    const std::vector<Hash> deleted_in_order = GetHashes(seeds, STATUS_DELETED);
    const Hashes deleted(deleted_in_order.begin(), deleted_in_order.end());
    const auto token = tasks_.token();
    const bool erase_records =
        !deleted.empty() &&
        Confirm(this,
                "One or more of these files did not import due to being previously deleted. They will likely fail "
                "again unless you erase those deletion records. Would you like to do this now?");
    if (token.expired()) return;
    if (!erase_records) return SetStatusAndNotify(*cache_, seeds, STATUS_UNKNOWN);

    // The importer must not see the seeds again before the records are gone.
    tasks_.Run(
        "erase deletion records",
        [&db = context_.db(), cache = cache_, seeds, deleted] {
            WriteContentUpdatesSynchronous(
                db, {{COMBINED_LOCAL_FILE_SERVICE_KEY,
                      {{CONTENT_TYPE_FILES, CONTENT_UPDATE_ADVANCED, AdvancedRow{"delete_deleted", deleted}},
                       {CONTENT_TYPE_FILES, CONTENT_UPDATE_UNDELETE, deleted}}}});
            SetStatusAndNotify(*cache, seeds, STATUS_UNKNOWN);
        },
        [] {});
}

void EditFileSeedCachePanel::DeleteSelected() {
    const FileSeeds seeds = list_->GetSelected();
    if (seeds.empty()) return;
    const bool forgets_files = std::ranges::count(seeds, STATUS_UNKNOWN, &FileSeed::GetStatus) > 0;  // not yet imported
    if (Confirm(this, "Are you sure you want to delete all the selected entries?", {.focus_no = forgets_files}))
        cache_->RemoveFileSeeds(seeds);
}

}  // namespace tarvel::client
