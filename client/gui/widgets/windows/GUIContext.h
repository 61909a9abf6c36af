#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "foundation/base/Snapshot.h"
#include "foundation/base/model/ContentUpdate.h"

namespace tarvel {
class JobSchedulers;
class Publisher;
class TarvelDB;
class Workers;
}  // namespace tarvel

namespace tarvel::client {

class APIManager;
class APIPermissionsRequest;
class BitmapManager;
class ClientFilesManager;
class ClientOptions;
class Controller;
class Downloader;
class DuplicateComparison;
class FilesMaintenanceManager;
class FileViewingStatsManager;
class GUIThread;
class MainWindow;
class MediaOptions;
class MigrationQueue;
class NetworkBandwidthManager;
class NetworkDomainManager;
class NetworkEngine;
class NetworkLoginManager;
class NetworkSessionManager;
class PageKeys;
class QuickDownloadManager;
class RenderedImageCache;
class RepositorySync;
class Service;
class ServicesManager;
class ShortcutsManager;
class TagCensorshipManager;
class TagParentsManager;
class TagSiblingsManager;
class ThumbnailCache;
class UndoManager;
struct LegacyOptions;

// What windows work with, behind forward declarations: a panel includes the headers of only those parts that it uses.
// Panels take it in their constructor. The kit's generic dialogs and controls use Current(), so that asking a question
// stays one line.
//
// There is one from the splash to the end of the program. It outlives all windows and workers, so a worker's function
// may keep a reference. Thread-safe unless noted. The managers exist once the client's model is booted.
class GUIContext {
public:
    explicit GUIContext(Controller& controller);
    ~GUIContext();
    GUIContext(const GUIContext&) = delete;
    GUIContext& operator=(const GUIContext&) = delete;

    static GUIContext& Current();  // throws when there is none
    static bool Exists();

    TarvelDB& db() const;
    Publisher& publisher() const;
    Workers& workers() const;
    JobSchedulers& schedulers() const;
    GUIThread& gui_thread() const;

    ClientOptions& options() const;
    // Load() reads them. After a change, SaveOptions stores them.
    Snapshot<LegacyOptions>& legacy_options() const;
    const MediaOptions& media_options() const { return *media_options_; }

    ServicesManager& services() const;
    TagCensorshipManager& tag_censorship() const;
    TagSiblingsManager& tag_siblings() const;
    TagParentsManager& tag_parents() const;
    ClientFilesManager& files() const;
    FilesMaintenanceManager& files_maintenance() const;
    FileViewingStatsManager& viewing_stats() const;
    UndoManager& undo_manager() const;
    APIManager& api_manager() const;
    APIPermissionsRequest& api_permissions_request() const;
    PageKeys& page_keys() const;
    ShortcutsManager& shortcuts() const;
    DuplicateComparison& duplicate_comparison() const { return *duplicate_comparison_; }
    MigrationQueue& migrations() const { return *migrations_; }

    ThumbnailCache& thumbnail_cache() const;
    RenderedImageCache& image_cache() const;
    BitmapManager& bitmaps() const;  // GUI thread only

    Downloader& downloader() const;
    NetworkEngine& network_engine() const;
    NetworkBandwidthManager& bandwidth_manager() const;
    NetworkSessionManager& session_manager() const;
    NetworkDomainManager& domain_manager() const;
    NetworkLoginManager& login_manager() const;
    QuickDownloadManager& quick_download_manager() const;
    RepositorySync& repository_sync() const;

    // For the main window and its menus, which start, watch and end the client. Other windows need only the rest.
    Controller& controller() const { return controller_; }

    // GUI thread only. Null before the main window opens and after it has closed.
    MainWindow* main_window() const { return main_window_; }
    void SetMainWindow(MainWindow* main_window) { main_window_ = main_window; }

    // GUI thread only. Writes a change that the user made, so that the undo menu can take it back. Returns at once.
    void WriteContentUpdates(const ServiceKeysToContentUpdates& updates) const;
    // GUI thread only. Those that a busy database has yet to make, so that the shared records don't show them. The
    // latest comes last.
    std::vector<std::shared_ptr<const ServiceKeysToContentUpdates>> GetUnwrittenContentUpdates() const;

    // Each queues a write and returns at once. SaveOptions stores the legacy options; the database then publishes
    // notify_new_options and clear_all_thumbnails.
    void SaveOptions() const;
    void SaveClientOptions() const;

    // Replaces the client's services by this complete list. Waits for the database.
    void SetServices(const std::vector<std::shared_ptr<Service>>& services) const;

    void ResetIdleTimer() const;        // the user did something
    void ResetPageChangeTimer() const;  // the user did something to the pages

    std::optional<std::filesystem::path> GetTemporaryFolder() const;  // this run's; deleted at shutdown

private:
    Controller& controller_;
    const std::unique_ptr<MediaOptions> media_options_;
    const std::unique_ptr<DuplicateComparison> duplicate_comparison_;
    const std::unique_ptr<MigrationQueue> migrations_;
    mutable std::shared_ptr<BitmapManager> bitmaps_;  // made when first used
    mutable std::vector<std::weak_ptr<const ServiceKeysToContentUpdates>> unwritten_;
    MainWindow* main_window_ = nullptr;
};

}  // namespace tarvel::client
