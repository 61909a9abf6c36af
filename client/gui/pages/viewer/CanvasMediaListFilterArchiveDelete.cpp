#include "client/gui/pages/viewer/CanvasMediaListFilterArchiveDelete.h"

#include <unordered_set>

#include <fmt/format.h>

#include "client/core/options/LegacyOptions.h"
#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/pages/viewer/FullscreenHoverFrameTop.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/CanvasTopics.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

constexpr size_t DELETE_CHUNK_SIZE = 64;

}  // namespace

DeleteJobs MakeArchiveDeleteJobs(const Hashes& kept, const Hashes& deleted) {
    DeleteJobs result;
    result.commit_at_once = true;
    for (auto next = deleted.begin(); next != deleted.end();) {
        Hashes chunk;
        while (next != deleted.end() && chunk.size() < DELETE_CHUNK_SIZE) chunk.insert(*next++);
        const ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, chunk,
                                   "Deleted in Archive/Delete filter.");
        result.jobs.push_back({{LOCAL_FILE_SERVICE_KEY, {update}}});
    }
    if (!kept.empty()) {
        const ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, kept);
        result.jobs.push_back({{COMBINED_LOCAL_FILE_SERVICE_KEY, {update}}});
    }
    return result;
}

CanvasMediaListFilterArchiveDelete::CanvasMediaListFilterArchiveDelete(wxWindow* parent, GUIContext& context,
                                                                       Bytes page_key, const MediaList& files)
    : CanvasMediaList(parent, context, std::move(page_key), files) {
    AddReservedShortcuts("archive_delete_filter");
    new FullscreenHoverFrameTopArchiveDeleteFilter(*this);
    for (const char* name : {"archive_delete_filter_keep", "archive_file"}) SetCommand(name, [this] { Decide(kept_); });
    for (const char* name : {"archive_delete_filter_delete", "delete_file"}) {
        SetCommand(name, [this] { Decide(deleted_); });
    }
    SetCommand("archive_delete_filter_skip", [this] { Skip(); });
    SetCommand("archive_delete_filter_back", [this] { Back(); });
    SetCommand("launch_the_archive_delete_filter", [this] { CloseViewer(); });

    OnCanvasTopic(topic::canvas_delete, [this] { Decide(deleted_); });
    OnCanvasTopic(topic::canvas_undelete, [this] { Undelete(); });
    tasks_.Subscribe(topic::content_updates_gui,
                     [this](const ContentUpdatesPtr& updates) { LeaveOutTrashed(*updates); });
    if (MainWindow* main_window = context.main_window()) {
        main_window->AddExitObjection(this, [this] { return GetExitObjection(); });
    }
}

void CanvasMediaListFilterArchiveDelete::ProcessButtonOrWheel(wxMouseEvent& event) {
    if (event.ShiftDown() && event.LeftDown()) return BeginDrag(event.GetPosition());
    ProcessMouseShortcut(event);
}

void CanvasMediaListFilterArchiveDelete::Decide(Hashes& decided) {
    ForgetCurrentDecision();
    if (current_media_) decided.insert(current_media_->GetHash());
    decided_last_ = entry_ == list_.GetLast();
    Skip();
}

void CanvasMediaListFilterArchiveDelete::Skip() {
    entry_ == list_.GetLast() ? CloseViewer() : ShowNext();
}

void CanvasMediaListFilterArchiveDelete::Back() {
    if (!HasKeyboardFocus() || entry_ == list_.GetFirst()) return;
    ShowPrevious();
    ForgetCurrentDecision();
}

void CanvasMediaListFilterArchiveDelete::ForgetCurrentDecision() {
    if (!entry_) return;
    kept_.erase(entry_->GetHash());
    deleted_.erase(entry_->GetHash());
}

// A file that was sent to the trash elsewhere would stay there in spite of "keep".
void CanvasMediaListFilterArchiveDelete::LeaveOutTrashed(const ServiceKeysToContentUpdates& updates) {
    const auto of_my_files = updates.find(LOCAL_FILE_SERVICE_KEY);
    if (of_my_files == updates.end()) return;
    std::unordered_set<Hash> trashed;
    for (const ContentUpdate& update : of_my_files->second) {
        if (update.GetDataType() != CONTENT_TYPE_FILES || update.GetAction() != CONTENT_UPDATE_DELETE) continue;
        for (const Hash& hash : update.GetHashes()) {
            trashed.insert(hash);
            kept_.erase(hash);
            deleted_.erase(hash);
        }
    }
    ChangeList([&] { list_.RemoveMediaByHashes(trashed); });
}

bool CanvasMediaListFilterArchiveDelete::ReadyToClose() {
    const bool decided_last = std::exchange(decided_last_, false);
    if (kept_.empty() && deleted_.empty()) return true;
    // While the window manager handles a key that closes the window, nothing has the focus.
    TakeFocusForUser();
    const auto token = tasks_.token();
    std::vector<MediaResultPtr> deleted_files = list_.GenerateMediaResults();
    std::erase_if(deleted_files, [this](const MediaResultPtr& file) { return !deleted_.contains(file->GetHash()); });
    const int answer = GetFinishFilteringAnswer(
        this, fmt::format("keep {} and delete {}?{}", ToHumanInt(std::ssize(kept_)),
                          ToHumanCount(std::ssize(deleted_), "file"),
                          GetTrashWarning(deleted_files, context_.legacy_options().Load()->trash_max_size)));
    if (token.expired()) return false;
    if (answer == wxID_CANCEL) {
        if (decided_last) ForgetCurrentDecision();
        SetFocus();
        return false;
    }
    if (answer == wxID_YES) Commit();
    kept_.clear();
    deleted_.clear();
    return true;
}

void CanvasMediaListFilterArchiveDelete::Commit() {
    WriteDeleteJobs(context_, MakeArchiveDeleteJobs(kept_, deleted_));
    entry_ = list_.GetFirst();  // for the page's grid to focus
    if (!context_.legacy_options().Load()->remove_filtered_files) return;
    std::vector<Hash> hashes(kept_.begin(), kept_.end());
    hashes.insert(hashes.end(), deleted_.begin(), deleted_.end());
    context_.publisher().pub(topic::remove_media, page_key_, std::move(hashes));
}

std::string CanvasMediaListFilterArchiveDelete::GetExitObjection() const {
    const auto count = std::ssize(kept_) + std::ssize(deleted_);
    if (count == 0) return {};
    return fmt::format("An archive/delete filter has {}, which will be lost.",
                       ToHumanCount(count, "uncommitted decision"));
}

}  // namespace tarvel::client
