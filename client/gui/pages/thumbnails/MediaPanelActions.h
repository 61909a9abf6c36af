#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/media/db_actions/MaintenanceActions.h"
#include "client/media/lists/Media.h"

namespace tarvel::client {

class GUIContext;
class MediaPanel;
class ThumbnailList;
class WindowTasks;

inline MediaFilter OnlyFiles(Discriminant discriminant) {
    MediaFilter filter;
    filter.discriminant = discriminant;
    return filter;
}

// What the shortcuts, keys and menu of a media panel do to its selected files or its focused file. Each action picks
// the files and hands them to a function of pages/commands/; one that needs a focused file does nothing without one.
// The panel owns it, and may be destroyed while an action shows a dialog. GUI thread only.
class MediaPanelActions {
public:
    MediaPanelActions(MediaPanel& panel, GUIContext& context, WindowTasks& tasks);

    // ---- simple commands, by the names that shortcuts store, such as "archive_file"

    bool Run(std::string_view command);  // false for an unknown command

    // ---- the other actions

    void Delete(const std::optional<ServiceKey>& file_service_key = std::nullopt);
    void Undelete();
    void Remove(const MediaFilter& filter);  // from view; collections lose the members that match

    void FullScreen(const MediaPtr& first_media = nullptr);
    void OpenInWebBrowser();
    void OpenInFileBrowser();
    void ShowDuplicatesInNewPage(const Hash& hash, DuplicateType duplicate_type);

    void Download(const std::vector<Hash>& hashes);
    void RegenerateFileData(FileMaintenanceJobType job_type);

    MediaResultPtr GetFocusedFile() const;  // null without a focus
    std::vector<MediaResultPtr> GetSelectedFiles(const MediaFilter& filter = {}) const;
    bool CanArchiveDeleteFilter(const MediaResult& file) const;

private:
    void AddFileCommands();
    void AddDuplicateCommands();
    using FileAction = std::function<void(const MediaResultPtr&)>;
    std::function<void()> OnFocusedFile(FileAction action);

    void ArchiveOrInbox(ContentUpdateAction action);
    void ManageTags();
    void ManageURLs();
    void ArchiveDeleteFilter();
    void ManageRatings();
    void OpenExternally(const MediaResultPtr& file);
    void ExportFiles(bool export_and_close);
    void ShowSelectionInNewPage();
    void GetSimilarTo(int max_hamming);
    void SetCollectionsAsAlternate();
    void SetDuplicatesCustom();
    void SetDuplicatesFocusedBetter();
    void SetDuplicatesFocusedKing();

    MediaPanel& panel_;
    ThumbnailList& list_;
    GUIContext& context_;
    WindowTasks& tasks_;
    std::map<std::string, std::function<void()>, std::less<>> commands_;
};

}  // namespace tarvel::client
