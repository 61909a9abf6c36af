#include "client/controller/Controller.h"

#include <fmt/format.h>

#include "client/controller/ClientGUI.h"
#include "client/controller/DatabaseMove.h"
#include "client/controller/Interrupts.h"
#include "client/controller/LibraryDefaults.h"
#include "client/controller/TrashDaemon.h"
#include "client/core/Topics.h"
#include "client/core/commands/ShortcutsManager.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/jobs/PopupReporter.h"
#include "client/core/options/ApplyOptions.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/core/services/ServiceRestricted.h"
#include "client/core/stored/Secrets.h"
#include "client/core/tag_rules/ManagedTagRules.h"
#include "client/db/DB.h"
#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/importers/ImportDaemons.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/downloader/network/DefaultScripts.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/downloader/parsing/ParsingCache.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/downloader/seeds/ImportsAhead.h"
#include "client/downloader/services/Downloader.h"
#include "client/downloader/services/QuickDownloadManager.h"
#include "client/downloader/services/RepositorySync.h"
#include "client/http/LocalServices.h"
#include "client/http/api/APIManager.h"
#include "client/http/api/APIPermissionsRequest.h"
#include "client/media/LocalBooruCache.h"
#include "client/media/UndoManager.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "client/media/db_actions/UndoActions.h"
#include "client/media/export/ExportFolder.h"
#include "client/media/maintenance/FilesMaintenanceManager.h"
#include "client/media/rendering/RenderedImageCache.h"
#include "client/media/rendering/ThumbnailCache.h"
#include "client/media/results/FileViewingStatsManager.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/files/video/FFMPEGProgram.h"
#include "foundation/network/upnp/ServicesUPnPManager.h"
#include "foundation/runtime/RuntimeTopics.h"
#include "foundation/runtime/system/RunningMarker.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

std::vector<UPnPService> GetUPnPServices(const std::vector<ServicePtr>& services) {
    std::vector<UPnPService> result;
    for (const auto& service : services) {
        if (auto* local = dynamic_cast<const ServiceLocalServerService*>(service.get())) {
            result.push_back({local->GetServiceType(), local->GetPort(), local->GetUPnPPort()});
        }
    }
    return result;
}

}  // namespace

Controller::Controller(std::filesystem::path db_dir, ClientGUI& gui)
    : TarvelController(std::move(db_dir), "client"),
      gui_(gui),
      gui_thread_(gui),
      services_manager_(std::make_shared<ServicesManager>(publisher())),
      tag_siblings_manager_(std::make_shared<TagSiblingsManager>(publisher(), schedulers(), *services_manager_)),
      tag_parents_manager_(std::make_shared<TagParentsManager>(publisher(), schedulers(), *tag_siblings_manager_)),
      tag_censorship_manager_(std::make_shared<TagCensorshipManager>(publisher(), *tag_siblings_manager_)),
      database_host_(
          {*this, gui_, gui_thread_, new_options_, legacy_options_, *tag_siblings_manager_, *tag_censorship_manager_}),
      idle_(publisher(), legacy_options_, [this] { return GetLastUserAction(); }),
      api_permissions_request_(std::make_unique<APIPermissionsRequest>()) {
    TG::client_controller = this;
    schedulers().slots().SetMaximum("watcher_files", 15);
    schedulers().slots().SetMaximum("watcher_check", 5);
    schedulers().slots().SetMaximum("gallery_files", 15);
    schedulers().slots().SetMaximum("gallery_search", 5);
    schedulers().slots().SetMaximum(ImportsAhead::SLOT_TYPE, ImportsAhead::NUM_SLOTS);
}

Controller::~Controller() {
    gui_thread_.Close();
    JoinThreads();
    TG::client_controller = nullptr;
    // No thread is left to see them; a test may make the next one.
    TG::emergency_exit = TG::do_idle_shutdown_work = TG::shutting_down_due_to_already_running = false;
}

// ---- its life

bool Controller::Run() {
    {
        Interrupts interrupts([this](bool session_ends) {
            gui_thread_.Post([this, session_ends] { session_ends ? CloseAtOnce() : static_cast<void>(Close()); });
        });
        BeginRun();
        gui_.RunMainLoop();
    }
    return FinishRun();
}

void Controller::BeginRun() {
    Print("booting controller…");
    gui_.CreateSplash(*this);
    Start();
    CallToThreadLongRunning("THREADBootEverything", [this] { THREADBootEverything(); });
}

bool Controller::FinishRun() {
    gui_thread_.Close();
    Print("shutting down controller…");
    return !failed_;
}

void Controller::THREADBootEverything() {
    try {
        BecomeTheOnlyInstance();
        CheckForDatabaseMove();
        InitModel();
        InitView();
        gui_thread_.CallBlocking([this] { phase_ = Phase::RUNNING; });
        Print("client is running");
        gui_thread_.Post([this] { gui_.DestroySplash(); });
        return;
    } catch (const ShutdownException& e) {
        Print(e.what());
    } catch (const InsufficientCredentialsException& e) {
        Print(e.what());
    } catch (...) {
        std::string text =
            "A serious error occurred while trying to start the program. The error will be shown next in a window. "
            "More information may have been written to client.log.";
        std::string trace = DescribeError().trace;
        DebugPrint(fmt::format("If the db crashed, another error may be written just above ^.\n{}\n{}", text, trace));
        failed_ = true;
        try {
            gui_thread_.CallBlocking([&gui = gui_, text, trace] {
                gui.ShowMessage("boot error", text);
                gui.ShowMessage("boot error", trace);
            });
        } catch (const ShutdownException&) {
        }
    }
    if (phase_ != Phase::CLOSING) failed_ = true;
    TG::emergency_exit = true;
    Exit();
}

void Controller::BecomeTheOnlyInstance() {
    const auto ask = [this](const ClientGUI::Question& question) {
        if (gui_thread_.CallBlocking([&] { return gui_.AskYesNo(question); })) return;
        TG::shutting_down_due_to_already_running = true;
        throw ShutdownException("This client did not start, since another one is there.");
    };
    if (const auto machine = FindOtherMachine(GetDBDir(), GetName())) {
        ask({.title = "The client may be running elsewhere.",
             .text = fmt::format("This database is open on the computer \"{}\", or was not closed properly there.\n\n"
                                 "Two clients at once would damage it. Please close the other one first.",
                                 *machine),
             .yes = "it is closed, start",
             .no = "forget it",
             .focus_no = true});
    }
    while (true) {
        last_shutdown_was_bad_ = tarvel::LastShutdownWasBad(GetDBDir(), GetName());
        if (RecordRunningStart(GetDBDir(), GetName())) return;

        pub(topic::splash_set_status_text, "client already running");
        ask({.title = "The client is already running.",
             .text = "It looks like another instance of this client is already running, so this instance cannot "
                     "start.\n\nIf the old instance is closing and does not quit for a _very_ long time, it is usually "
                     "safe to force-close it from task manager.",
             .yes = "wait a bit, then try again",
             .no = "forget it"});
        for (int i = 10; i > 0 && IsAlreadyRunning(GetDBDir(), GetName()); --i) {
            pub(topic::splash_set_status_text, fmt::format("waiting {} seconds", i));
            gui_thread_.SleepUnlessClosed(1);
        }
    }
}

void Controller::CheckForDatabaseMove() {
    const auto notice = FindDatabaseMoveNotice(GetDBDir());
    if (!notice) return;
    ShowMessageAndWait("migrating database", notice->text);
    if (!notice->may_start) throw ShutdownException("This client did not start, since its database is elsewhere.");
}

void Controller::CloseAtOnce() {
    TG::do_idle_shutdown_work = false;
    TG::restart = false;  // a restart that is under way would outlive the session
    if (phase_ == Phase::RUNNING) TG::emergency_exit = true;
    Close();
}

bool Controller::Close(std::optional<WorkAfterShutdown> work) {
    if (phase_ == Phase::BOOTING) {
        // The thread that boots notices at its next step, and ends what it has begun.
        phase_ = Phase::CLOSING;
        TG::program_is_shutting_down = true;
        gui_thread_.Close();
    } else if (phase_ == Phase::RUNNING) {
        if (!gui_.CloseMainWindow()) return false;
        if (phase_ == Phase::CLOSING) return true;  // by an interrupt, while the window asked a question
        phase_ = Phase::CLOSING;
        work_after_shutdown_ = std::move(work);
        Exit();
    }
    return true;
}

void Controller::Exit() {
    TG::program_is_shutting_down = true;
    if (TG::emergency_exit) return ExitAtOnce();
    try {
        CallToThreadLongRunning("THREADExitEverything", [this] { THREADExitEverything(); });
    } catch (...) {
        ReportShutdownError();
        gui_.DestroySplash();
        TG::emergency_exit = true;
        ExitAtOnce();
    }
}

void Controller::RunBeforeShutdown(std::string name, std::function<void()> work) {
    before_shutdown_.emplace_back(std::move(name), std::move(work));
}

void Controller::DoWorkBeforeShutdown() {
    for (const auto& [name, work] : std::exchange(before_shutdown_, {})) {
        pub(topic::splash_set_status_text, name);
        try {
            work();
        } catch (const ShutdownException&) {
        } catch (...) {
            ReportShutdownError();  // such as a session that could not be saved
        }
    }
}

void Controller::ExitAtOnce() {
    Print("doing fast shutdown…");
    DoWorkBeforeShutdown();
    ShutdownEverything();
    gui_.EndMainLoop();
}

void Controller::THREADExitEverything() {
    DoWorkBeforeShutdown();
    DecideOnShutdownWork();
    ShutdownEverything();
    // Only now: until the user has read them, everything else must be safe.
    gui_thread_.Post([this] {
        for (const auto& [title, text] : shutdown_errors_) gui_.ShowMessage(title, text);
        gui_.DestroySplash();
        gui_.EndMainLoop();
    });
}

// A fault in one part must not keep the other from being saved.
void Controller::ShutdownEverything() {
    auto shut_down = [this](const char* title, const auto& part) {
        pub(topic::splash_set_title_text, title);
        try {
            part();
        } catch (const ShutdownException&) {
        } catch (const InsufficientCredentialsException&) {
        } catch (...) {
            ReportShutdownError();
        }
    };
    shut_down("shutting down gui…", [this] { ShutdownView(); });
    shut_down("shutting down db…", [this] { ShutdownModel(); });
    if (client_db_ && client_db_->WasTakenOver()) work_after_shutdown_.reset();
    if (client_db_ && !client_db_->GetLastWords().empty())
        shutdown_errors_.emplace_back(CATASTROPHE_TITLE, client_db_->GetLastWords());
    pub(topic::splash_set_title_text, "cleaning up…");
    // The folder stays taken until a backup is in its place, or the database has moved.
    if (!work_after_shutdown_) CleanRunningFile(GetDBDir(), GetName());
}

void Controller::DecideOnShutdownWork() {
    if (work_after_shutdown_ && work_after_shutdown_->replaces_database) return;
    auto ask = [this](const std::string& question) {
        return gui_thread_.CallBlocking([&gui = gui_, question] {
            return gui.AskYesNo({.title = "Maintenance is due", .text = question, .seconds_until_no = 15});
        });
    };
    try {
        // The user may have asked for it already.
        if (!TG::do_idle_shutdown_work) TG::do_idle_shutdown_work = maintenance_->DecideOnShutdownWork(ask);
        if (TG::do_idle_shutdown_work) gui_thread_.Post([this] { gui_.OfferToStopShutdownWork(); });
    } catch (...) {
        PrintException();  // it can wait for another time
    }
}

void Controller::ReportShutdownError() {
    failed_ = true;
    if (!shutdown_errors_.empty()) return ReportShutdownException();  // to the log, as most have the same cause
    ReportShutdownException(
        [this](const std::string& title, const std::string& text) { shutdown_errors_.emplace_back(title, text); });
}

void Controller::RestoreDatabase() {
    auto restore =
        WorkAfterShutdown::AskForRestore(gui_, *client_db_, new_options_.GetNoneableString("backup_path").value_or(""));
    if (restore && Close(std::move(restore)) && !work_after_shutdown_)
        Print("The client was closing already, so the backup is not restored.");
}

bool Controller::DoWorkAfterShutdown(bool threads_have_ended) {
    return !work_after_shutdown_ || work_after_shutdown_->Finish(gui_, GetDBDir(), threads_have_ended);
}

// ---- the model

std::unique_ptr<TarvelDB> Controller::InitDB() {
    SetSecretsKeyPath(GetDBDir() / SECRETS_KEY_FILENAME);
    auto db = std::make_unique<DB>(publisher(), workers(), GetDBDir(), &database_host_);
    client_db_ = db.get();
    return db;
}

void Controller::InitModel() {
    pub(topic::splash_set_title_text, "booting db…");
    TarvelController::InitModel();

    pub(topic::splash_set_status_text, "initialising managers");
    pub(topic::splash_set_status_subtext, "services");
    services_manager_->Refresh(db(), &subscriber_queue_);
    SetServicesOfStoredObjects(services_manager_);

    pub(topic::splash_set_status_subtext, "options");
    LoadOptions();
    FillInDefaultObjects(db(), new_options_);

    pub(topic::splash_set_status_subtext, "client files");
    OpenFileStore();

    pub(topic::splash_set_status_subtext, "network");
    client_api_manager_ = LoadManager<APIManager>("client api manager", "empty one");
    client_api_manager_->Start(publisher());
    StartDownloader();
    if (ReplaceMissingSecretsKey()) {
        ShowText(fmt::format(
            "The passwords that you had saved for sites and proxies cannot be read, because their key is missing or "
            "damaged: the file {}. If you have a copy of it, as in a backup, close the client and put it there; then "
            "only a proxy's password has to be entered again. Otherwise enter all of them again, under "
            "network->downloaders->manage logins and in the options' page \"connection\".",
            (GetDBDir() / SECRETS_KEY_FILENAME).string()));
    }
    shortcuts_manager_ = std::make_shared<ShortcutsManager>(db(), publisher(), workers(), *services_manager_);
    shortcuts_manager_->Start();
    local_booru_manager_ = std::make_shared<LocalBooruCache>(publisher(), db(), *services_manager_);
    local_booru_manager_->Start(&subscriber_queue_);
    file_viewing_stats_manager_ = std::make_unique<FileViewingStatsManager>(publisher(), db(), new_options_);

    pub(topic::splash_set_status_subtext, "tag censorship");
    tag_censorship_manager_->Refresh(db(), &subscriber_queue_);
    pub(topic::splash_set_status_subtext, "tag siblings");
    tag_siblings_manager_->Refresh(db());
    pub(topic::splash_set_status_subtext, "tag parents");  // they follow the siblings
    tag_parents_manager_->Refresh(db());
    undo_manager_ = std::make_shared<UndoManager>(publisher(), db(), *services_manager_);
    undo_manager_->Start(&subscriber_queue_);

    pub(topic::splash_set_status_subtext, "image caches");
    image_cache_ =
        std::make_shared<RenderedImageCache>(workers(), *client_files_manager_, new_options_, *legacy_options_.Load());
    publisher().sub(topic::memory_maintenance_pulse, std::weak_ptr(image_cache_), &RenderedImageCache::MaintainCache);
    thumbnail_cache_ = std::make_shared<ThumbnailCache>(publisher(), new_options_, legacy_options_,
                                                        *client_files_manager_, *files_maintenance_manager_);
    thumbnail_cache_->Start(workers());

    services_upnp_manager_ = std::make_unique<ServicesUPnPManager>(GetUPnPServices(services_manager_->GetServices()));

    tag_rules_ = std::make_unique<ManagedTagRules>(db(), *tag_siblings_manager_, *tag_parents_manager_,
                                                   *tag_censorship_manager_);
    PrepareImporters();
    auto should_stop = [this](auto mode, auto stop_time) { return ShouldStopThisWork(mode, stop_time); };
    repository_sync_.reset(
        new RepositorySync(GetImportContext(), {.should_stop = should_stop,
                                                .is_idle = [this] { return CurrentlyIdle(); },
                                                .is_very_idle = [this] { return CurrentlyVeryIdle(); }}));
    maintenance_.reset(new Maintenance(
        {db(), publisher(), *services_manager_, new_options_, legacy_options_, *repository_sync_, should_stop}));
    FileImportTools import = GetImportContext().GetFileImportTools();
    local_services_.reset(new LocalServices(
        workers(),
        {db(), *services_manager_, *tag_rules_, import, *local_booru_manager_, *client_api_manager_,
         *api_permissions_request_, downloader_->domain_manager(), downloader_->session_manager(), gui_.GetPages()}));
}

void Controller::PrepareImporters() {
    import_context_ = std::make_unique<ScopedImportContext>(
        ImportContext{db(), *client_files_manager_, new_options_, legacy_options_, *services_manager_, *tag_rules_,
                      publisher(), schedulers(), network_engine(), static_cast<ImporterHost&>(*this)});
    quick_download_manager_ = std::make_shared<QuickDownloadManager>(
        QuickDownloadManager::Client{GetImportContext().GetFileImportTools(), *services_manager_, publisher(),
                                     schedulers(), [this] { WaitUntilModelFree(); }});
    quick_download_manager_->Start(workers());
}

namespace {

// Returns whether it was loaded. A damaged object must not keep the client from starting. But one that a drive does not
// give just now would be lost, as defaults would be stored in its place.
template <class Load>
bool LoadUnlessDamaged(const std::string& what, const Load& load) {
    try {
        return load();
    } catch (const ShutdownException&) {
        throw;
    } catch (const std::exception& error) {
        PrintException();
        if (!WasCausedBy<SqliteException>(error)) return false;
        throw DBException(fmt::format(
            "Your {} could not be read, so the client has not started, and nothing was changed. Please start it again. "
            "If that does not help, check its drive, and read '{}'.\n\n{}",
            what, (GetInstallation().help_dir / "database recovery.txt").string(), error.what()));
    }
}

}  // namespace

template <class Load>
void Controller::LoadOrKeepDefaults(const std::string& what, const std::string& outcome, const Load& load) {
    if (LoadUnlessDamaged(what, load)) return;
    std::string text = fmt::format(
        "Your {} were missing or damaged on boot! {} Please check that your hard drive and client are ok and report "
        "the details if there is a mystery.",
        what, outcome);
    ShowMessageAndWait("Problem loading object", text);
}

// Makes a new one in the place of one that is missing or damaged.
template <class Manager>
std::shared_ptr<Manager> Controller::LoadManager(const std::string& what, const std::string& replacement,
                                                 void (*set_defaults)(Manager&)) {
    std::shared_ptr<Manager> manager;
    const bool loaded = LoadUnlessDamaged(what, [&] {
        if (auto stored = Read(action::serialisable, Manager::SERIALISABLE_TYPE))
            manager = ExpectSerialisable<Manager>(stored);
        return manager != nullptr;
    });
    if (!loaded) {
        manager = std::make_shared<Manager>();
        if (set_defaults) set_defaults(*manager);
        manager->SetDirty();
        ShowMessageAndWait("Problem loading object",
                           fmt::format("Your {} was missing on boot! I have recreated a new {}. Please check that your "
                                       "hard drive and client are ok and report the details if there is a mystery.",
                                       what, replacement));
    }
    Lock lock(TG::dirty_object_lock);
    stored_managers_.push_back(manager);
    return manager;
}

void Controller::StartDownloader() {
    Downloader::Managers managers{
        LoadManager("bandwidth manager", "empty one with default rules", SetDefaultBandwidthManagerRules),
        LoadManager<NetworkSessionManager>("session manager", "empty one"),
        LoadManager("domain manager", "empty one", SetDefaultDomainManagerData),
        LoadManager("login manager", "empty one", SetDefaultLoginManagerScripts)};
    NetworkEngine::Client client{publisher(), workers(), new_options_, *services_manager_,
                                 [this] { return JustWokeFromSleep(); }};
    downloader_ = std::make_unique<Downloader>(std::move(client), managers);
    downloader_->Start();
    database_host_.SetDomains(downloader_->domain_manager());
}

NetworkEngine& Controller::network_engine() {
    return downloader_->network_engine();
}

void Controller::LoadOptions() {
    // The user may have had wider limits than the default ones, or none, and what leaves the trash is gone.
    auto legacy = std::make_shared<LegacyOptions>();
    legacy->trash_max_age = legacy->trash_max_size = std::nullopt;
    LoadOrKeepDefaults(
        "older options",
        "The default ones are in force now, but the trash is not emptied until you set its limits again.", [&] {
            *legacy = LegacyOptions::FromYaml(Read(action::options));
            return true;
        });
    legacy_options_.Store(std::move(legacy));
    LoadOrKeepDefaults("options", "The default ones are in force now.", [this] {
        auto stored = Read(action::serialisable, SERIALISABLE_TYPE_CLIENT_OPTIONS);
        if (!stored) return false;
        auto [type, name, version, info] = StoredObject::From(*stored);
        new_options_.InitialiseFromSerialisableInfo(version, info);
        return true;
    });
    if (new_options_.GetBoolean("use_system_ffmpeg")) UseSystemFFMPEG();

    auto apply = [this] {
        ApplyOptions(new_options_, *tag_siblings_manager_, *tag_parents_manager_);
        services_manager_->GetSurroundings().pause_repo_sync = legacy_options_.Load()->pause_repo_sync;
    };
    apply();
    publisher().sub(topic::notify_new_options, std::weak_ptr(services_manager_), apply);
}

void Controller::OpenFileStore() {
    while (true) {
        auto files = std::make_shared<ClientFilesManager>(db(), publisher(), workers(), new_options_, legacy_options_,
                                                          static_cast<FileStoreHost&>(*this));
        files->Initialise();
        auto missing = files->GetMissing();
        if (missing.empty()) {
            client_files_manager_ = files;
            break;
        }
        bool repaired = gui_thread_.CallBlocking([this, missing] { return gui_.RepairFileSystem(*this, missing); });
        if (!repaired) throw ShutdownException("File system failed, user chose to quit.");
    }
    database_host_.SetFiles(*client_files_manager_);
    files_maintenance_manager_ =
        std::make_shared<FilesMaintenanceManager>(db(), publisher(), workers(), new_options_, *client_files_manager_,
                                                  static_cast<FileStoreHost&>(*this), GetDBDir());
}

void Controller::ShowMessageAndWait(const std::string& title, const std::string& text) {
    DebugPrint(text);
    gui_thread_.CallBlocking([&gui = gui_, title, text] { gui.ShowMessage(title, text); });
}

void Controller::ShutdownModel() {
    std::exception_ptr error;
    auto save = [&error](const auto& part) {
        try {
            part();
        } catch (...) {
            error = std::current_exception();  // the other part may be luckier
        }
    };
    if (file_viewing_stats_manager_) save([this] { file_viewing_stats_manager_->Flush(); });
    if (client_db_) save([this] { SaveDirtyObjects(); });
    TarvelController::ShutdownModel();
    if (client_db_ && client_db_->HasLostChanges()) failed_ = true;  // the user is told
    if (error) std::rethrow_exception(error);
}

void Controller::SaveDirtyObjects() {
    Lock lock(TG::dirty_object_lock);
    std::exception_ptr error;
    auto save = [&](const auto& write) {
        try {
            write();
        } catch (...) {
            error = std::current_exception();  // the others may be luckier
        }
    };
    auto dirty = services_manager_->GetServices();
    std::erase_if(dirty, [](const auto& service) { return !service->IsDirty(); });
    if (!dirty.empty()) {
        save([&] {
            try {
                WriteSynchronous(action::dirty_services, dirty);
            } catch (...) {
                for (const auto& service : dirty) service->SetDirty();  // also when only the commit failed
                throw;
            }
        });
    }
    for (const auto& manager : stored_managers_) {
        save([&] {
            auto changes = manager->TakeChanges();
            if (!changes) return;
            try {
                WriteSynchronous(action::write_serialisable, std::move(*changes));
            } catch (...) {
                manager->SetDirty();
                throw;
            }
        });
    }
    if (error) std::rethrow_exception(error);
}

void Controller::SynchroniseAccounts() {
    for (const ServicePtr& service :
         services_manager_->GetServices({RESTRICTED_SERVICES.begin(), RESTRICTED_SERVICES.end()})) {
        CheckIfThreadShuttingDown();
        std::static_pointer_cast<ServiceRestricted>(service)->SyncAccount();
    }
}

// ---- the view

void Controller::ProcessPubSub() {
    gui_thread_.CallBlocking([this] { publisher().Process(); });
}

void Controller::CheckPassword() {
    auto digest = legacy_options_.Load()->password;
    if (!digest) return;
    pub(topic::splash_set_status_text, "waiting for password");
    while (true) {
        const auto password = gui_thread_.CallBlocking([&gui = gui_] { return gui.AskPassword(); });
        if (!password) throw InsufficientCredentialsException("Bad password check");
        // The line break at the end of a pasted password was once stored with it.
        for (const char* ending : {"", "\n"}) {
            if (GetSHA256(Bytes(*password + ending)) == *digest) return;
        }
        pub(topic::splash_set_status_subtext, "that was not the password");
    }
}

void Controller::InitView() {
    CheckPassword();
    pub(topic::splash_set_title_text, "booting gui…");
    gui_thread_.CallBlocking([this] {
        gui_.CreateMainWindow(*this);
        ResetIdleTimer();
    });
    TarvelController::InitView();
    RestartClientServerServices();

    if (!TG::no_daemons) StartDaemons();
    files_maintenance_manager_->Start();

    auto save = StartDaemonJob(0, 30, "save_dirty_objects", [this] { SaveDirtyObjects(); });
    save->WakeOnPubSub(publisher(), topic::important_dirt_to_clean);
    auto synchronise = StartDaemonJob(5, 3600, "synchronise_accounts", [this] { SynchroniseAccounts(); });
    synchronise->ShouldDelayOnWakeup(true);
    synchronise->WakeOnPubSub(publisher(), topic::notify_unknown_accounts);
    auto import_folders = StartDaemonJob(5, 180, "import_folders", DAEMONCheckImportFolders);
    import_folders->ShouldDelayOnWakeup(true);
    import_folders->WakeOnPubSub(publisher(), topic::notify_restart_import_folders_daemon);
    import_folders->WakeOnPubSub(publisher(), topic::notify_new_import_folders);
    auto export_folders = StartDaemonJob(5, 180, "export_folders", [this] {
        DAEMONCheckExportFolders({db(), *client_files_manager_, new_options_, legacy_options_});
    });
    export_folders->ShouldDelayOnWakeup(true);
    export_folders->WakeOnPubSub(publisher(), topic::notify_restart_export_folders_daemon);
    export_folders->WakeOnPubSub(publisher(), topic::notify_new_export_folders);
    StartDaemonJob(5, 60, "flush_viewing_stats", [this] { file_viewing_stats_manager_->Flush(); });
    AddDaemonJob("check_mouse_idle", CallRepeatingWXSafe(services_manager_, 10, 10, "check_mouse_idle", [this] {
                     if (auto position = gui_.GetMousePosition()) idle_.CheckMouseIdle(*position);
                 }));

    ShowFirstMessages();
}

void Controller::StartDaemons() {
    const auto may_start = [this] { return GoodTimeToStartForegroundWork(); };
    auto subscriptions = StartDaemon("SynchroniseSubscriptions", DAEMONSynchroniseSubscriptions,
                                     {.period = 14400, .initial_wait = 60, .pre_call_wait = 3, .may_start = may_start});
    subscriptions->WakeOnPubSub(publisher(), topic::notify_restart_subs_sync_daemon);
    subscriptions->WakeOnPubSub(publisher(), topic::notify_new_subscriptions);
    auto repositories = StartDaemon("SynchroniseRepositories", [this] { repository_sync_->SynchroniseRepositories(); },
                                    {.period = 14400, .initial_wait = 3, .pre_call_wait = 1, .may_start = may_start});
    repositories->WakeOnPubSub(publisher(), topic::notify_restart_repo_sync_daemon);
    repositories->WakeOnPubSub(publisher(), topic::notify_new_permissions);
    repositories->WakeOnPubSub(publisher(), topic::wake_idle_workers);
    StartDaemon("MaintainTrash", [this] { MaintainTrash(db(), legacy_options_, [this] { WaitUntilModelFree(); }); },
                {.period = 3600, .initial_wait = 120, .may_start = may_start});
}

void Controller::ShowFirstMessages() {
    if (IsFirstStart()) {
        ShowText(
            "Hi, this looks like the first time you have started the tarvel client.\n\nDon't forget to check out the "
            "help if you haven't already--it has an extensive 'getting started' section.\n\nTo dismiss popup messages "
            "like this, right-click them.");
    }
    if (db().IsDBUpdated()) {
        ShowText(fmt::format("The client has updated to version {}!", SOFTWARE_VERSION));
    }
    for (const std::string& message : client_db_->GetInitialMessages()) ShowText(message);
}

// ---- changes

std::weak_ptr<const ServiceKeysToContentUpdates> Controller::WriteContentUpdates(
    const ServiceKeysToContentUpdates& updates) {
    const auto written = std::make_shared<const ServiceKeysToContentUpdates>(updates);
    db().Write(action::undoable_content_updates, written, undo_manager_->AddCommand(updates));
    return written;
}

void Controller::SetServices(const std::vector<ServicePtr>& services) {
    CallToThread("services_upnp", [this, services] { services_upnp_manager_->SetServices(GetUPnPServices(services)); });
    {
        Lock lock(TG::dirty_object_lock);
        WriteSynchronous(action::update_services, services);
        services_manager_->RefreshServices();
    }
    RestartClientServerServices();
}

void Controller::RestartClientServerServices() {
    CallToThread("local_services", [this] { local_services_->RestartClientServerServices(); });
}

void Controller::RefreshUPnP() {
    services_upnp_manager_->RefreshUPnP();
}

// ---- jobs

std::shared_ptr<WXAwareJob> Controller::CallLaterWXSafe(WindowToken window, double initial_delay, std::string name,
                                                        std::function<void()> call) {
    auto scheduler = schedulers().GetAppropriateJobScheduler(initial_delay);
    auto job = std::make_shared<WXAwareJob>(gui_thread_, std::move(window), scheduler, initial_delay, std::move(name),
                                            std::move(call));
    scheduler->AddJob(job);
    return job;
}

std::shared_ptr<WXAwareRepeatingJob> Controller::CallRepeatingWXSafe(WindowToken window, double initial_delay,
                                                                     double period, std::string name,
                                                                     std::function<void()> call) {
    auto scheduler = schedulers().GetAppropriateJobScheduler(period);
    auto job = std::make_shared<WXAwareRepeatingJob>(gui_thread_, std::move(window), scheduler, initial_delay, period,
                                                     std::move(name), std::move(call));
    scheduler->AddJob(job);
    return job;
}

void Controller::MaintainDB(MaintenanceMode mode, std::optional<int64_t> stop_time) {
    if (mode == MAINTENANCE_IDLE && !GoodTimeToStartBackgroundWork()) return;
    maintenance_->MaintainDB(mode, stop_time);
}

void Controller::MaintainMemoryFast() {
    TarvelController::MaintainMemoryFast();
    ParsingCache::Shared().CleanCache();
}

void Controller::MaintainMemorySlow() {
    TarvelController::MaintainMemorySlow();
    if (GetUptime() > last_page_change_ + 1800) {
        pub(topic::delete_old_closed_pages);
        ResetPageChangeTimer();
    }
    auto megabytes = new_options_.GetNoneableInteger("disk_cache_maintenance_mb");
    if (megabytes && !TG::view_shutdown && GetUptime() > last_disk_cache_population_ + 3600) {
        Read(action::load_into_disk_cache, GetNow() + 2, *megabytes << 20, false);
        last_disk_cache_population_ = GetUptime();
    }
}

void Controller::ClearCaches() {
    image_cache_->Clear();
    thumbnail_cache_->Clear();
}

void Controller::WaitUntilViewFree() {
    WaitUntilModelFree();
    thumbnail_cache_->WaitUntilFree();
    if (TG::view_shutdown) throw ShutdownException("Application shutting down!");
}

void Controller::ResetPageChangeTimer() {
    last_page_change_ = GetUptime();
}

// ---- the end

void Controller::ShutdownView() {
    if (thumbnail_cache_) thumbnail_cache_->Shutdown();
    if (TG::emergency_exit) {
        // The GUI thread may be the one that waits for the daemons here, so they must not wait for it.
        gui_thread_.Close();
    } else {
        pub(topic::splash_set_status_text, "waiting for daemons to exit");
        ShutdownDaemons();
        if (TG::do_idle_shutdown_work) {
            try {
                maintenance_->DoIdleShutdownWork();
            } catch (...) {
                ReportShutdownError();
            }
        }
        files_maintenance_manager_->Shutdown();
    }
    if (local_services_) local_services_->Close();
    if (quick_download_manager_) quick_download_manager_->Shutdown();
    if (downloader_) downloader_->Shutdown();
    TarvelController::ShutdownView();
}

bool Controller::MayHoldUpThreads() {
    return client_files_manager_ && !client_files_manager_->AllDrivesAnswer();
}

void Controller::ReportShutdownDaemonsStatus(const std::vector<std::string>& names) {
    std::set<std::string> sorted(names.begin(), names.end());
    std::string text;
    for (const auto& name : sorted) text += (text.empty() ? "" : ", ") + name;
    pub(topic::splash_set_status_subtext, text);
}

}  // namespace tarvel::client
