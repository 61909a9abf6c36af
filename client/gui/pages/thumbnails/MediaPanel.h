#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include <wx/scrolwin.h>

#include "client/gui/pages/thumbnails/ThumbnailList.h"
#include "client/gui/widgets/windows/ShortcutsHandler.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

class MediaPanelActions;

// The right-hand pane of a page. It holds the page's files with the selection and the focus, follows the page's topics
// (PageTopics.h), and publishes the selection, the preview and the status text. A page shows a MediaPanelThumbnails,
// or a MediaPanelLoading while it searches, and replaces its panel for each new result. GUI thread only.
class MediaPanel : public wxScrolledWindow, protected ThumbnailList::Observer {
public:
    ~MediaPanel() override;

    const Bytes& GetPageKey() const { return page_key_; }
    virtual void ClearPageKey();  // retires the panel: it ignores all later topics
    virtual void PageHidden();
    void PageShown();
    bool IsCurrentPage() const;

    const std::vector<MediaPtr>& GetSortedMedia() const { return list_.GetSortedMedia(); }
    std::vector<Hash> GetHashes() const { return list_.GetHashes(); }
    size_t GetNumFiles() const { return list_.GetNumFiles(); }
    JsonValue GetAPIInfoDict(bool simple) const { return list_.GetAPIInfoDict(simple); }
    virtual std::string GetPrettyStatus() const;

    // These ignore the key of another page. std::nullopt keeps the current setting.
    void AddMediaResults(const Bytes& page_key, const std::vector<MediaResultPtr>& media_results);
    void RemoveMedia(const Bytes& page_key, const std::vector<Hash>& hashes);
    void Collect(const Bytes& page_key, const std::optional<MediaCollect>& collect = std::nullopt);
    void Sort(const Bytes& page_key, const std::optional<MediaSort>& sort = std::nullopt);

    bool ProcessApplicationCommand(const ApplicationCommand& command);  // returns whether it was handled
    // Asks, and sets the relationship among all files of the page. Returns whether anything was written.
    bool SetDuplicateStatusForAll(DuplicateType duplicate_type);

    // For the panel's actions and menu, which add and remove nothing through the list but by its Remove.
    ThumbnailList& list() { return list_; }
    MediaPanelActions& actions() { return *actions_; }

protected:
    MediaPanel(wxWindow* parent, GUIContext& context, Bytes page_key, ServiceKey file_service_key,
               const std::vector<MediaResultPtr>& media_results);

    // The topics are published after the current event, so that several changes cost one count of the tags.
    void PublishSelectionChange(bool force_reload = false);

    // ---- what a subclass draws

    virtual void RedrawMedia(const std::vector<size_t>& /*indices*/) {}
    virtual void RedrawAll() {}  // also after entries have moved or gone
    virtual void ShowNewMedia(const std::vector<MediaSingletonPtr>& /*appended*/) {}
    void RedrawEntries(const std::set<MediaPtr>& entries);

    GUIContext& context_;
    ThumbnailList list_;
    WindowTasks tasks_{this};

private:
    void OnSelectionChanged(const std::vector<size_t>& changed_indices) override;
    void OnFocusChanged() override;
    void OnMediaRemoved() override;

    void Subscribe();
    void PublishSelection();
    // At most twice a second, as an import brings many new files: counting tags walks all files of the page, and a
    // changed tab has GTK paint the whole window.
    void PublishIncrement(const std::vector<MediaSingletonPtr>& added);
    void PublishNewMedia();
    void ProcessContentUpdates(const ContentUpdatesPtr& updates);
    void ProcessServiceUpdates(const ServiceUpdatesPtr& updates);
    void NewFileInfo(const std::set<Hash>& hashes);

    Bytes page_key_;
    bool publication_posted_ = false;
    bool due_forced_publication_ = false;
    std::vector<MediaPtr> new_media_;  // not published yet
    bool increment_scheduled_ = false;
    double next_increment_time_ = LONG_AGO;
    const std::unique_ptr<MediaPanelActions> actions_;
    ShortcutsHandler shortcuts_;
};

}  // namespace tarvel::client
