#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "client/controller/DatabaseHost.h"
#include "client/controller/GUIThread.h"
#include "client/core/ClientOptions.h"
#include "client/core/LegacyOptions.h"
#include "client/core/ParsingCache.h"
#include "client/core/ServicesManager.h"
#include "client/core/TagCensorshipManager.h"
#include "client/core/TagParentsManager.h"
#include "client/core/TagSiblingsManager.h"
#include "foundation/runtime/TarvelController.h"

namespace tarvel::client {

class ClientGUI;
class DB;
class FileViewingStatsManager;
class LocalBooruCache;
class UndoManager;

// The client: its database, its managers, and the jobs that keep them. Made and run by the main thread, which all
// windows belong to. A worker starts and ends everything else meanwhile, so that the windows never freeze.
//
// The managers are there for whoever makes something of the outermost code; classes get what they need from their
// constructor. Those that read the database exist once the client is booted.
class Controller : public TarvelController {
public:
    // The windows must outlive this object.
    Controller(std::filesystem::path db_dir, ClientGUI& gui);
    ~Controller() override;

    // The whole life of the client. Returns whether it started and ended as it should.
    bool Run();

    // The user, or the system, wants the client to end: by the window's close button, a menu or an interrupt. False
    // when the user wants to stay after all. On the main thread.
    bool Close();

    bool IsBooted() const { return is_booted_; }
    bool LastShutdownWasBad() const { return last_shutdown_was_bad_; }  // the last run was killed, or lost power

    // ---- managers

    ClientGUI& gui() { return gui_; }
    GUIThread& gui_thread() { return gui_thread_; }
    ClientOptions& new_options() { return new_options_; }
    LegacyOptionsSnapshot& legacy_options() { return legacy_options_; }
    ServicesManager& services_manager() { return *services_manager_; }
    TagCensorshipManager& tag_censorship_manager() { return *tag_censorship_manager_; }
    TagSiblingsManager& tag_siblings_manager() { return *tag_siblings_manager_; }
    TagParentsManager& tag_parents_manager() { return *tag_parents_manager_; }
    ParsingCache& parsing_cache() { return parsing_cache_; }
    LocalBooruCache& local_booru_manager() { return *local_booru_manager_; }
    FileViewingStatsManager& file_viewing_stats_manager() { return *file_viewing_stats_manager_; }
    UndoManager& undo_manager() { return *undo_manager_; }

    // ---- jobs

    void SaveDirtyObjects();

    void InitModel() override;
    void InitView() override;
    void ShutdownView() override;
    void ShutdownModel() override;

protected:
    std::unique_ptr<TarvelDB> InitDB() override;
    void ProcessPubSub() override;
    void ReportShutdownDaemonsStatus(const std::vector<std::string>& names) override;

private:
    void THREADBootEverything();
    void BecomeTheOnlyInstance();
    void LoadOptions();
    void ShowFirstMessages();

    void Exit();
    void ExitAtOnce();
    void THREADExitEverything();
    void ReportShutdownError();

    ClientGUI& gui_;
    GUIThread gui_thread_;

    ClientOptions new_options_;  // those in force, also while they are still the defaults
    LegacyOptionsSnapshot legacy_options_{std::make_shared<LegacyOptions>()};
    const std::shared_ptr<ServicesManager> services_manager_;
    const std::shared_ptr<TagCensorshipManager> tag_censorship_manager_;
    const std::shared_ptr<TagSiblingsManager> tag_siblings_manager_;
    const std::shared_ptr<TagParentsManager> tag_parents_manager_;
    ParsingCache parsing_cache_;
    DatabaseHost database_host_;

    DB* client_db_ = nullptr;  // the controller's database, with its own type
    std::shared_ptr<LocalBooruCache> local_booru_manager_;
    std::unique_ptr<FileViewingStatsManager> file_viewing_stats_manager_;
    std::shared_ptr<UndoManager> undo_manager_;

    std::atomic<bool> last_shutdown_was_bad_{false};
    std::atomic<bool> is_booted_{false};
    std::atomic<bool> failed_{false};  // to start, or to end as it should
    Event closing_;                    // somebody asked for it
};

}  // namespace tarvel::client
