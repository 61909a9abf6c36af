#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "client/controller/DatabaseHost.h"
#include "client/controller/GUIThread.h"
#include "client/controller/IdleState.h"
#include "client/controller/Maintenance.h"
#include "client/controller/WXAwareJob.h"
#include "client/controller/WorkAfterShutdown.h"
#include "client/core/jobs/PageKeys.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/downloader/seeds/ImporterHost.h"
#include "client/media/store/FileStoreHost.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/ContentUpdate.h"
#include "foundation/runtime/TarvelController.h"
#include "foundation/runtime/threads/SerialQueue.h"

namespace tarvel {
class ServicesUPnPManager;
}

namespace tarvel::client {

class ClientGUI;
class ClientFilesManager;
class DB;
class Downloader;
class FilesMaintenanceManager;
class APIManager;
class APIPermissionsRequest;
class FileViewingStatsManager;
class LocalBooruCache;
class LocalServices;
class ManagedTagRules;
class ShortcutsManager;
class NetworkEngine;
class QuickDownloadManager;
class RepositorySync;
class ScopedImportContext;
class StoredManager;
class RenderedImageCache;
class ThumbnailCache;
class UndoManager;

// The client: its database, its managers, and their background jobs. It is constructed and run on the GUI thread. A
// worker boots the database and the managers, and shuts them down, so that the windows stay responsive.
//
// Only the outermost code, such as the main window, takes managers from here. Other classes get what they need through
// their constructors. The managers that read the database exist once the client has booted.
class Controller : public TarvelController, private FileStoreHost, private ImporterHost {
public:
    // The windows must outlive this object.
    Controller(std::filesystem::path db_dir, ClientGUI& gui);
    ~Controller() override;

    // Boots the client, runs the main loop and shuts down. Returns false if boot or shutdown failed.
    bool Run();
    // The steps of Run before and after the main loop, for tests that run the loop themselves.
    void BeginRun();
    bool FinishRun();

    // The user, or the system, wants the client to end: by the window's close button, a menu or an interrupt. False
    // when the user wants to stay after all; then the given work is not done either, now or later. On the GUI thread.
    bool Close(std::optional<WorkAfterShutdown> work = std::nullopt);
    void CloseAtOnce();  // the desktop session ends: all is saved, but without questions and maintenance
    // For the closing main window: the work is the first thing that the thread which ends the client does, so that the
    // windows do not wait for the database. An error is logged.
    void RunBeforeShutdown(std::string name, std::function<void()> work);

    // Lets the user choose a backup, and closes the client to put it in the place of the library. On the GUI thread.
    void RestoreDatabase();
    // Does what the client was closed for, if anything. Call it after JoinThreads, with what that returned. The user is
    // told how it went. Returns false on failure.
    bool DoWorkAfterShutdown(bool threads_have_ended);

    bool IsBooted() const { return phase_ == Phase::RUNNING; }          // and nobody has closed it yet
    bool LastShutdownWasBad() const { return last_shutdown_was_bad_; }  // the last run was killed, or lost power

    // ---- calls on the GUI thread, for a window

    template <class Function>
    auto CallBlockingToWX(WindowToken window, Function function) {
        return gui_thread_.CallBlocking(std::move(window), std::move(function));
    }
    // These schedule a callback on the GUI thread, once or repeatedly. It is cancelled when the window closes.
    std::shared_ptr<WXAwareJob> CallLaterWXSafe(WindowToken window, double initial_delay, std::string name,
                                                std::function<void()> call);
    std::shared_ptr<WXAwareRepeatingJob> CallRepeatingWXSafe(WindowToken window, double initial_delay, double period,
                                                             std::string name, std::function<void()> call);

    // ---- when to work

    bool CurrentlyIdle() override { return idle_.CurrentlyIdle(); }
    bool CurrentlyVeryIdle() { return idle_.CurrentlyVeryIdle(); }
    bool SystemBusy() override { return idle_.SystemBusy(); }
    bool JustWokeFromSleep() override { return TarvelController::JustWokeFromSleep(); }
    std::optional<std::filesystem::path> GetTemporaryFolder() const override {
        return TarvelController::GetTemporaryFolder();
    }
    bool GoodTimeToStartBackgroundWork() override { return TarvelController::GoodTimeToStartBackgroundWork(); }
    void WaitUntilViewFree() override;  // the model is, and no thumbnails are loading

    // ---- changes

    // Queues a change that the user made to tags, files or ratings, and records it for the undo menu. What it returns
    // expires once the change is made and the views know of it.
    std::weak_ptr<const ServiceKeysToContentUpdates> WriteContentUpdates(const ServiceKeysToContentUpdates& updates);

    // Replaces the user's services by this complete list.
    void SetServices(const std::vector<ServicePtr>& services);
    // Lets the local booru and the client API listen as their settings now say. Returns at once.
    void RestartClientServerServices();

    // ---- managers

    ClientGUI& gui() { return gui_; }
    GUIThread& gui_thread() { return gui_thread_; }
    PageKeys& page_keys() { return page_keys_; }
    void ResetPageChangeTimer();
    ClientOptions& new_options() { return new_options_; }
    LegacyOptionsSnapshot& legacy_options() { return legacy_options_; }
    ServicesManager& services_manager() { return *services_manager_; }
    TagCensorshipManager& tag_censorship_manager() { return *tag_censorship_manager_; }
    TagSiblingsManager& tag_siblings_manager() { return *tag_siblings_manager_; }
    TagParentsManager& tag_parents_manager() { return *tag_parents_manager_; }
    ClientFilesManager& client_files_manager() { return *client_files_manager_; }
    FilesMaintenanceManager& files_maintenance_manager() { return *files_maintenance_manager_; }
    Downloader& downloader() { return *downloader_; }
    NetworkEngine& network_engine();
    QuickDownloadManager& quick_download_manager() { return *quick_download_manager_; }
    RepositorySync& repository_sync() { return *repository_sync_; }
    APIManager& client_api_manager() { return *client_api_manager_; }
    APIPermissionsRequest& api_permissions_request() { return *api_permissions_request_; }
    ShortcutsManager& shortcuts_manager() { return *shortcuts_manager_; }
    LocalBooruCache& local_booru_manager() { return *local_booru_manager_; }
    FileViewingStatsManager& file_viewing_stats_manager() { return *file_viewing_stats_manager_; }
    UndoManager& undo_manager() { return *undo_manager_; }
    RenderedImageCache& image_cache() { return *image_cache_; }
    ThumbnailCache& thumbnail_cache() { return *thumbnail_cache_; }

    // ---- jobs

    void SaveDirtyObjects();  // throws when some could not be saved; they stay dirty
    void SynchroniseAccounts();
    void MaintainDB(MaintenanceMode mode, std::optional<int64_t> stop_time = {}) override;
    void MaintainMemoryFast() override;
    void MaintainMemorySlow() override;
    void ClearCaches() override;

    void InitModel() override;
    void InitView() override;
    void ShutdownView() override;
    void ShutdownModel() override;

protected:
    std::unique_ptr<TarvelDB> InitDB() override;
    void ProcessPubSub() override;
    void RefreshUPnP() override;
    bool MayHoldUpThreads() override;
    void ReportShutdownDaemonsStatus(const std::vector<std::string>& names) override;

private:
    void ShowMessageAndWait(const std::string& title, const std::string& text) override;
    bool PageAlive(const Bytes& page_key) override { return page_keys_.PageAlive(page_key); }
    bool PageClosedButNotDestroyed(const Bytes& page_key) override {
        return page_keys_.PageClosedButNotDestroyed(page_key);
    }

    void THREADBootEverything();
    void BecomeTheOnlyInstance();
    void CheckForDatabaseMove();
    template <class Load>
    void LoadOrKeepDefaults(const std::string& what, const std::string& outcome, const Load& load);
    void LoadOptions();
    template <class Manager>
    std::shared_ptr<Manager> LoadManager(const std::string& what, const std::string& replacement,
                                         void (*set_defaults)(Manager&) = nullptr);
    void StartDownloader();
    void PrepareImporters();
    void OpenFileStore();
    void CheckPassword();
    void StartDaemons();
    void ShowFirstMessages();

    void Exit();
    void DoWorkBeforeShutdown();
    void ExitAtOnce();
    void THREADExitEverything();
    void ShutdownEverything();
    void DecideOnShutdownWork();
    void ReportShutdownError();

    ClientGUI& gui_;
    GUIThread gui_thread_;
    SerialQueue subscriber_queue_{workers(), "subscribers"};  // for those that wait for the database

    ClientOptions new_options_;  // those in force, also while they are still the defaults
    LegacyOptionsSnapshot legacy_options_{std::make_shared<LegacyOptions>()};
    const std::shared_ptr<ServicesManager> services_manager_;
    const std::shared_ptr<TagSiblingsManager> tag_siblings_manager_;
    const std::shared_ptr<TagParentsManager> tag_parents_manager_;
    const std::shared_ptr<TagCensorshipManager> tag_censorship_manager_;
    DatabaseHost database_host_;
    IdleState idle_;
    PageKeys page_keys_;
    std::atomic<double> last_page_change_{LONG_AGO};
    double last_disk_cache_population_ = LONG_AGO;

    DB* client_db_ = nullptr;  // the controller's database, with its own type
    std::shared_ptr<ClientFilesManager> client_files_manager_;
    std::shared_ptr<FilesMaintenanceManager> files_maintenance_manager_;
    std::vector<std::shared_ptr<StoredManager>> stored_managers_ GUARDED_BY(TG::dirty_object_lock);
    std::unique_ptr<Downloader> downloader_;
    std::shared_ptr<APIManager> client_api_manager_;
    const std::unique_ptr<APIPermissionsRequest> api_permissions_request_;
    std::shared_ptr<ShortcutsManager> shortcuts_manager_;
    std::shared_ptr<LocalBooruCache> local_booru_manager_;
    std::unique_ptr<FileViewingStatsManager> file_viewing_stats_manager_;
    std::shared_ptr<UndoManager> undo_manager_;
    std::shared_ptr<RenderedImageCache> image_cache_;
    std::shared_ptr<ThumbnailCache> thumbnail_cache_;
    std::unique_ptr<Maintenance> maintenance_;
    std::unique_ptr<ServicesUPnPManager> services_upnp_manager_;
    std::unique_ptr<ManagedTagRules> tag_rules_;
    std::unique_ptr<ScopedImportContext> import_context_;
    std::shared_ptr<QuickDownloadManager> quick_download_manager_;
    std::unique_ptr<RepositorySync> repository_sync_;
    std::unique_ptr<LocalServices> local_services_;

    // CLOSING begins when somebody asks for it, maybe before the client has booted. How far the end has come then, is
    // in TG::program_is_shutting_down, TG::view_shutdown and TG::model_shutdown.
    enum class Phase { BOOTING, RUNNING, CLOSING };
    std::atomic<Phase> phase_{Phase::BOOTING};  // only the GUI thread changes it
    std::atomic<bool> last_shutdown_was_bad_{false};
    std::atomic<bool> failed_{false};                                   // to start, or to end as it should
    std::vector<std::pair<std::string, std::string>> shutdown_errors_;  // titles and texts, for the thread that ends it
    std::vector<std::pair<std::string, std::function<void()>>> before_shutdown_;
    std::optional<WorkAfterShutdown> work_after_shutdown_;
};

}  // namespace tarvel::client
