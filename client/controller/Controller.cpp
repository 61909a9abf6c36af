#include "client/controller/Controller.h"

#include "client/controller/ClientGUI.h"
#include "client/controller/Interrupts.h"
#include "client/core/ApplyOptions.h"
#include "client/core/PopupReporter.h"
#include "client/core/StoredObjectActions.h"
#include "client/core/Topics.h"
#include "client/db/DB.h"
#include "client/media/FileViewingStatsManager.h"
#include "client/media/LocalBooruCache.h"
#include "client/media/UndoManager.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/HumanTexts.h"
#include "foundation/base/Print.h"
#include "foundation/runtime/RunningMarker.h"

namespace tarvel::client {

Controller::Controller(std::filesystem::path db_dir, ClientGUI& gui)
    : TarvelController(std::move(db_dir), "client"),
      gui_(gui),
      gui_thread_(gui),
      services_manager_(std::make_shared<ServicesManager>(publisher())),
      tag_censorship_manager_(std::make_shared<TagCensorshipManager>(publisher())),
      tag_siblings_manager_(std::make_shared<TagSiblingsManager>(publisher(), schedulers(), *services_manager_)),
      tag_parents_manager_(std::make_shared<TagParentsManager>(publisher(), schedulers(), *tag_siblings_manager_)),
      database_host_(
          {*this, gui_, gui_thread_, new_options_, legacy_options_, *tag_siblings_manager_, *tag_censorship_manager_}) {
    TG::client_controller = this;
}

Controller::~Controller() {
    gui_thread_.Close();
    JoinThreads();
    TG::client_controller = nullptr;
}

// ---- its life

bool Controller::Run() {
    Print("booting controller…");
    gui_.CreateSplash(*this);
    {
        Interrupts interrupts([this] { gui_thread_.Post([this] { Close(); }); });
        Start();
        CallToThreadLongRunning("THREADBootEverything", [this] { THREADBootEverything(); });
        gui_.RunMainLoop();
    }
    gui_thread_.Close();
    Print("shutting down controller…");
    return !failed_;
}

void Controller::THREADBootEverything() {
    try {
        BecomeTheOnlyInstance();
        InitModel();
        InitView();
        gui_thread_.CallBlocking([this] { is_booted_ = true; });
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
        DebugPrint("If the db crashed, another error may be written just above ^.\n" + text + "\n" + trace);
        failed_ = true;
        try {
            gui_thread_.CallBlocking([&gui = gui_, text, trace] {
                gui.ShowMessage("boot error", text);
                gui.ShowMessage("boot error", trace);
            });
        } catch (const ShutdownException&) {
        }
    }
    if (!closing_.IsSet()) failed_ = true;
    TG::emergency_exit = true;
    Exit();
}

void Controller::BecomeTheOnlyInstance() {
    while (true) {
        last_shutdown_was_bad_ = tarvel::LastShutdownWasBad(GetDBDir(), GetName());
        if (RecordRunningStart(GetDBDir(), GetName())) return;

        pub(splash_set_status_text, "client already running");
        bool wait = gui_thread_.CallBlocking([&gui = gui_] {
            return gui.AskYesNo({.title = "The client is already running.",
                                 .text = "It looks like another instance of this client is already running, so this "
                                         "instance cannot start.\n\nIf the old instance is closing and does not quit "
                                         "for a _very_ long time, it is usually safe to force-close it from task "
                                         "manager.",
                                 .yes = "wait a bit, then try again",
                                 .no = "forget it"});
        });
        if (!wait) {
            TG::shutting_down_due_to_already_running = true;
            throw ShutdownException("Another instance of the client is running!");
        }
        for (int i = 10; i > 0 && IsAlreadyRunning(GetDBDir(), GetName()); --i) {
            pub(splash_set_status_text, "waiting " + std::to_string(i) + " seconds");
            if (closing_.Wait(1)) throw ShutdownException("Application shutting down!");
        }
    }
}

bool Controller::Close() {
    if (closing_.IsSet()) return true;
    if (!is_booted_) {
        // The thread that boots notices at its next step, and ends what it has begun.
        TG::program_is_shutting_down = true;
        closing_.Set();
        gui_thread_.Close();
        return true;
    }
    if (!gui_.CloseMainWindow()) return false;
    closing_.Set();
    Exit();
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

void Controller::ExitAtOnce() {
    Print("doing fast shutdown…");
    try {
        ShutdownView();
        ShutdownModel();
    } catch (...) {
        ReportShutdownError();
    }
    CleanRunningFile(GetDBDir(), GetName());
    gui_.EndMainLoop();
}

void Controller::THREADExitEverything() {
    try {
        pub(splash_set_title_text, "shutting down gui…");
        ShutdownView();
        pub(splash_set_title_text, "shutting down db…");
        ShutdownModel();
    } catch (const ShutdownException&) {
    } catch (const InsufficientCredentialsException&) {
    } catch (...) {
        ReportShutdownError();
    }
    CleanRunningFile(GetDBDir(), GetName());
    gui_thread_.Post([this] {
        gui_.DestroySplash();
        gui_.EndMainLoop();
    });
}

void Controller::ReportShutdownError() {
    failed_ = true;
    ReportShutdownException();
}

// ---- the model

std::unique_ptr<TarvelDB> Controller::InitDB() {
    auto db = std::make_unique<DB>(publisher(), workers(), GetDBDir(), &database_host_);
    client_db_ = db.get();
    return db;
}

void Controller::InitModel() {
    pub(splash_set_title_text, "booting db…");
    TarvelController::InitModel();

    pub(splash_set_status_text, "initialising managers");
    pub(splash_set_status_subtext, "services");
    services_manager_->Refresh(db());

    pub(splash_set_status_subtext, "options");
    LoadOptions();

    pub(splash_set_status_subtext, "network");
    local_booru_manager_ = std::make_shared<LocalBooruCache>(publisher(), db(), *services_manager_);
    local_booru_manager_->Start();
    file_viewing_stats_manager_ = std::make_unique<FileViewingStatsManager>(publisher(), db(), new_options_);

    pub(splash_set_status_subtext, "tag censorship");
    tag_censorship_manager_->Refresh(db());
    pub(splash_set_status_subtext, "tag siblings");
    tag_siblings_manager_->Refresh(db());
    pub(splash_set_status_subtext, "tag parents");  // they follow the siblings
    tag_parents_manager_->Refresh(db());
    undo_manager_ = std::make_shared<UndoManager>(publisher(), db(), *services_manager_);
    undo_manager_->Start();
}

void Controller::LoadOptions() {
    legacy_options_.Store(std::make_shared<LegacyOptions>(LegacyOptions::FromYaml(Read(options))));
    if (auto stored = Read(serialisable, SERIALISABLE_TYPE_CLIENT_OPTIONS)) {
        auto [type, name, version, info] = StoredObject::From(*stored);
        new_options_.InitialiseFromSerialisableInfo(version, info);
    }
    auto apply = [this] { ApplyOptions(new_options_, *tag_siblings_manager_, *tag_parents_manager_); };
    apply();
    publisher().sub(notify_new_options, std::weak_ptr(services_manager_), apply);
}

void Controller::ShutdownModel() {
    if (file_viewing_stats_manager_) file_viewing_stats_manager_->Flush();
    if (client_db_) SaveDirtyObjects();
    TarvelController::ShutdownModel();
}

void Controller::SaveDirtyObjects() {
    Lock lock(TG::dirty_object_lock);
    auto dirty = services_manager_->GetServices();
    std::erase_if(dirty, [](const auto& service) { return !service->IsDirty(); });
    if (!dirty.empty()) WriteSynchronous(dirty_services, std::move(dirty));
}

// ---- the view

void Controller::ProcessPubSub() {
    gui_thread_.CallBlocking([this] { publisher().Process(); });
}

void Controller::InitView() {
    pub(splash_set_title_text, "booting gui…");
    gui_thread_.CallBlocking([this] {
        gui_.CreateMainWindow(*this);
        ResetIdleTimer();
    });
    TarvelController::InitView();

    auto save = CallRepeating(0, 30, "save_dirty_objects", [this] { SaveDirtyObjects(); });
    save->WakeOnPubSub(publisher(), important_dirt_to_clean);
    AddDaemonJob("save_dirty_objects", save);

    ShowFirstMessages();
}

void Controller::ShowFirstMessages() {
    if (IsFirstStart()) {
        ShowText(
            "Hi, this looks like the first time you have started the tarvel client.\n\nDon't forget to check out the "
            "help if you haven't already--it has an extensive 'getting started' section.\n\nTo dismiss popup messages "
            "like this, right-click them.");
    }
    if (db().IsDBUpdated()) {
        ShowText("The client has updated to version " + std::to_string(SOFTWARE_VERSION) + "!");
    }
    for (const std::string& message : client_db_->GetInitialMessages()) ShowText(message);
}

void Controller::ShutdownView() {
    if (TG::emergency_exit) {
        // The main thread may be the one that waits for the daemons here, so they must not wait for it.
        gui_thread_.Close();
    } else {
        pub(splash_set_status_text, "waiting for daemons to exit");
        ShutdownDaemons();
    }
    TarvelController::ShutdownView();
}

void Controller::ReportShutdownDaemonsStatus(const std::vector<std::string>& names) {
    std::set<std::string> sorted(names.begin(), names.end());
    std::string text;
    for (const auto& name : sorted) text += (text.empty() ? "" : ", ") + name;
    pub(splash_set_status_subtext, text);
}

}  // namespace tarvel::client
