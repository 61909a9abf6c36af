#include <fstream>
#include <sys/mount.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/controller/Boot.h"
#include "client/controller/Controller.h"
#include "client/controller/TrashDaemon.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/core/services/ServiceRemote.h"
#include "client/core/stored/Secrets.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/downloader/importers/URLsImport.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/downloader/services/Downloader.h"
#include "client/http/api/APIPermissionsRequest.h"
#include "client/media/UndoManager.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/ImportedFile.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/runtime/database/Sqlite.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/system/RunningMarker.h"
#include "tests/support/FreePort.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/WaitFor.h"
#include "tests/support/controller/ClientProgram.h"
#include "tests/support/controller/HeadlessGUI.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
namespace {

struct User {
    std::function<bool(const ClientGUI::Question&)> answer = [](const auto&) { return false; };
    std::function<std::optional<std::string>()> give_password = [] { return std::nullopt; };
    std::function<std::filesystem::path()> choose_folder;
    std::function<bool()> close = [] { return true; };
    std::function<void(const std::string&)> read = [](const auto&) {};
};

// Windows with a user who does as told.
class ScriptedGUI : public HeadlessGUI {
public:
    explicit ScriptedGUI(const User& user) : user_(user) {}
    bool AskYesNo(const Question& question) override { return user_.answer(question); }
    std::optional<std::string> AskPassword() override { return user_.give_password(); }
    std::optional<std::filesystem::path> AskFolder(const std::string&, const std::filesystem::path&) override {
        return user_.choose_folder();
    }
    void ShowMessage(const std::string&, const std::string& text) override { user_.read(text); }
    bool CloseMainWindow() override { return user_.close(); }

private:
    const User& user_;
};

class ClientController : public testing::Test {
protected:
    ClientController() {
        TG::db_synchronous_override = 0;  // nobody pulls the plug here
        RegisterClientObjects();
    }

    // A whole life of a client. Calls the code on another thread once it runs, and then closes it. Returns whether all
    // went well.
    bool Run(const std::function<void(Controller&)>& code = [](Controller&) {}) {
        ScriptedGUI gui(user_);
        Controller controller(folder_.path(), gui);
        std::atomic<bool> ended = false;
        std::thread other([&] {
            while (!controller.IsBooted() && !ended) Sleep(0.001);
            if (ended) return;
            code(controller);
            controller.gui_thread().Post([&] { controller.Close(); });
        });
        bool succeeded = controller.Run();
        controller.JoinThreads();
        ended = true;
        other.join();
        before_restore_();
        succeeded &= controller.DoWorkAfterShutdown(threads_have_ended_);
        restored_ = TG::restart.exchange(false);
        return succeeded;
    }

    test::TemporaryFolder folder_;
    User user_;
    std::function<void()> before_restore_ = [] {};
    bool threads_have_ended_ = true;
    bool restored_ = false;
};

TEST_F(ClientController, KeepsWhatItWasTold) {
    ServiceKey service_key("my service");
    EXPECT_TRUE(Run([&](Controller& controller) {
        auto services = controller.services_manager().GetServices();
        services.push_back(GenerateService(service_key, LOCAL_TAG, "new tags"));
        controller.SetServices(services);
        EXPECT_EQ(controller.services_manager().GetName(service_key), "new tags");

        ContentUpdate update(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"blue", {GetSHA256(Bytes("file"))}});
        controller.WriteContentUpdates({{service_key, {update}}});
        EXPECT_TRUE(controller.undo_manager().GetUndoRedoStrings().first);
    }));
    EXPECT_TRUE(Run([&](Controller& controller) {
        EXPECT_EQ(controller.services_manager().GetName(service_key), "new tags");
        EXPECT_EQ(controller.Read(action::service_info, service_key)[SERVICE_INFO_NUM_MAPPINGS], 1);

        TagImportOptions options;
        options.services = {{service_key, {}}, {ServiceKey("gone"), {}}};
        EXPECT_THAT(CreateFromString<TagImportOptions>(options.DumpToString())->services,
                    testing::ElementsAre(testing::Key(service_key)));
    }));
}

TEST_F(ClientController, KeepsCookiesAndEndsADownloadWhenItCloses) {
    test::WebServer server;
    server.Serve("/", {.body = "never ends", .headers = {{"Set-Cookie", "id=7; Max-Age=9999"}}, .stall_after = 1});
    for (int life = 0; life < 2; ++life) {
        auto job = std::make_shared<NetworkJob>("GET", server.GetURL("/"));
        EXPECT_TRUE(Run([&](Controller& controller) {
            controller.network_engine().AddJob(job);
            EXPECT_TRUE(test::WaitFor([&] { return job->GetStatus().bytes_read > 0; }));
        }));
        EXPECT_THROW(job->WaitUntilDone(), ShutdownException);
    }
    EXPECT_EQ(server.GetRequests().at(1).GetCookie("id"), "7");
    EXPECT_EQ(server.GetRequests().at(1).GetHeader("User-Agent"), "Mozilla/5.0 (compatible; Tarvel Client)");
}

TEST_F(ClientController, RunsImportersAndInterruptsThemWhenItCloses) {
    test::ShownErrors shown;
    test::TemporaryFolder source;
    WriteFile(source / "a.png", Bytes(test::MakeTestPicture(1)), OnDisk::LATER);
    test::WebServer server;
    server.Serve("/b.png", {.body = "never ends", .stall_after = 1});
    std::shared_ptr<URLsImport> import;
    EXPECT_TRUE(Run([&](Controller& controller) {
        controller.WriteSynchronous(action::write_serialisable, StoredObject::From(ImportFolder("f", source.path())));
        controller.pub(topic::notify_new_import_folders);
        import = std::make_shared<URLsImport>();
        import->PendURLs({server.GetURL("/b.png")});
        import->Start(controller.page_keys().AcquirePageKey());
        EXPECT_TRUE(test::WaitFor([&] { return server.CountRequests("/b.png") > 0; }));

        const Hash hash = GetSHA256(Bytes(test::MakeTestPicture(1)));
        EXPECT_TRUE(test::WaitFor([&] { return !controller.Read(action::in_inbox, {hash}).empty(); }));
    }));
    EXPECT_TRUE(import->CurrentlyWorking());
    EXPECT_THAT(shown.Get(), testing::ElementsAre(testing::StartsWith("Hi, this looks like the first time")));
}

TEST_F(ClientController, FillsInAnOlderLibraryQuietlyButReportsALostManager) {
    std::vector<std::string> messages;
    user_.read = [&](const std::string& text) { messages.push_back(text); };
    auto expect_defaults = [](Controller& controller) {
        EXPECT_FALSE(controller.downloader().bandwidth_manager().GetRules(GLOBAL_NETWORK_CONTEXT)->GetRules().empty());
        EXPECT_TRUE(controller.downloader().domain_manager().HasCustomHeaders(GLOBAL_NETWORK_CONTEXT));
        for (int type : {SERIALISABLE_TYPE_SHORTCUT_SET, SERIALISABLE_TYPE_PARSE_ROOT_FILE_LOOKUP}) {
            EXPECT_FALSE(controller.Read(action::serialisable_names, type).empty());
        }
    };
    auto damage = [&](const char* sql) { Sqlite(folder_ / "client.db").Execute(sql); };
    EXPECT_TRUE(Run(expect_defaults));

    damage("DELETE FROM json_dumps WHERE dump_type IN (45, 46, 48, 53);");
    damage("DELETE FROM json_dumps_named;");
    EXPECT_TRUE(Run(expect_defaults));
    EXPECT_THAT(messages, testing::IsEmpty());

    damage("UPDATE json_dumps SET dump = CAST('[\"my downloaders\"]' AS BLOB) WHERE dump_type = 53;");
    EXPECT_TRUE(Run(expect_defaults));
    EXPECT_THAT(messages, testing::ElementsAre(testing::HasSubstr("Your domain manager was missing on boot!")));
    EXPECT_EQ(std::ranges::count_if(
                  std::filesystem::directory_iterator(folder_.path()),
                  [](auto& file) { return file.path().string().find("dump_type 53") != std::string::npos; }),
              1);
}

TEST_F(ClientController, StartsWithoutTheObjectsWhoseEndsWereNotRescued) {
    EXPECT_TRUE(Run([](Controller& controller) {
        for (const char* name : {"lost", "kept"}) {
            controller.WriteSynchronous(action::write_serialisable, StoredObject::From(ImportFolder(name, "/nowhere")));
        }
    }));
    for (const char* sql :
         {"UPDATE json_dumps SET dump = NULL WHERE dump_type = 53;", "UPDATE options SET options = NULL;",
          "UPDATE json_dumps_named SET dump = NULL WHERE dump_name = 'lost';", "PRAGMA user_version = 0;"}) {
        Sqlite(folder_ / "client.db").Execute(sql);
    }
    EXPECT_TRUE(Run([](Controller& controller) {
        const auto folders =
            controller.Read(action::serialisable_named, SERIALISABLE_TYPE_IMPORT_FOLDER, std::nullopt, std::nullopt);
        EXPECT_EQ(folders.size(), 1u);
    }));
}

TEST_F(ClientController, KeepsWhatItCouldNotReadForAMoment) {
    const auto execute = [&](const std::string& sql) { Sqlite(folder_ / "client.db").Execute(sql); };
    const auto get_dump = [&](int type) {
        return Sqlite(folder_ / "client.db")
            .QueryOne<std::string>("SELECT CAST(dump AS TEXT) FROM json_dumps WHERE dump_type = ?;", type);
    };
    EXPECT_TRUE(Run());
    for (const int type : {SERIALISABLE_TYPE_NETWORK_DOMAIN_MANAGER, SERIALISABLE_TYPE_CLIENT_OPTIONS}) {
        execute(fmt::format("UPDATE json_dumps SET dump = CAST(dump || ' ' AS BLOB) WHERE dump_type = {};", type));
        const auto dump = get_dump(type);
        // As of a drive that fails: nothing of that type can be read.
        execute("ALTER TABLE json_dumps RENAME TO all_dumps;");
        execute(
            fmt::format("CREATE VIEW json_dumps AS SELECT dump_type, version, iif(dump_type = {}, "
                        "abs(-9223372036854775807 - 1), dump) AS dump FROM all_dumps;",
                        type));
        execute(
            "CREATE TRIGGER store INSTEAD OF INSERT ON json_dumps BEGIN REPLACE INTO all_dumps (dump_type, "
            "version, dump) VALUES (new.dump_type, new.version, new.dump); END;");
        EXPECT_FALSE(Run([](Controller& controller) {  // as the window does
            controller.WriteSynchronous(action::write_serialisable, StoredObject::From(controller.new_options()));
        }));
        execute("DROP VIEW json_dumps;");
        execute("ALTER TABLE all_dumps RENAME TO json_dumps;");
        EXPECT_TRUE(get_dump(type) == dump);
        EXPECT_TRUE(Run());
    }
}

TEST_F(ClientController, SaysWhyItCannotStart) {
    std::ofstream(folder_ / "file") << "text";
    auto get_message = [&](std::vector<std::string> arguments) {
        std::vector<char*> argv;
        for (std::string& argument : arguments) argv.push_back(argument.data());
        std::string message;
        user_.read = [&](const std::string& text) { message = text; };
        EXPECT_EQ(
            RunClient(static_cast<int>(argv.size()), argv.data(), [&] { return std::make_unique<ScriptedGUI>(user_); }),
            1);
        return message;
    };
    EXPECT_THAT(get_message({"client", "-d", folder_ / "file"}),
                testing::AllOf(testing::HasSubstr("is not a directory!"), testing::Not(testing::HasSubstr("log"))));
    EXPECT_THAT(get_message({"client", "-d", folder_.path(), "--db_synchronous_override", "4"}),
                testing::AllOf(testing::HasSubstr("range 0-3"), testing::HasSubstr("crash.log")));
}

TEST_F(ClientController, SaysOnceThatSavedPasswordsHaveLostTheirKey) {
    const std::filesystem::path key = folder_ / SECRETS_KEY_FILENAME;
    auto count_warnings = [&] {
        test::ShownErrors shown;
        EXPECT_TRUE(Run());
        return std::ranges::count_if(shown.Get(), [&](const auto& text) { return text.find(key) != text.npos; });
    };
    EXPECT_TRUE(Run([](Controller& controller) {
        controller.new_options().SetNoneableString("http_proxy", "http://me:secret@proxy:1");
        controller.WriteSynchronous(action::write_serialisable, StoredObject::From(controller.new_options()));
    }));
    EXPECT_EQ(count_warnings(), 0);

    // A key that its drive does not give just now is not replaced.
    std::filesystem::rename(key, folder_ / "kept");
    std::filesystem::create_directory(key);
    EXPECT_FALSE(Run());
    EXPECT_TRUE(std::filesystem::remove(key));
    std::filesystem::rename(folder_ / "kept", key);
    EXPECT_TRUE(Run([](Controller& controller) {
        EXPECT_EQ(controller.new_options().GetNoneableString("http_proxy"), "http://me:secret@proxy:1");
    }));

    std::filesystem::remove(key);
    EXPECT_EQ(count_warnings(), 1);
    EXPECT_EQ(count_warnings(), 0);
}

TEST_F(ClientController, SavesLaterWhatAFullDiskDidNotTake) {
    const char* disk = folder_.path().c_str();
    if (mount("tmpfs", disk, "tmpfs", 0, "size=1g") != 0) GTEST_SKIP() << "may not mount a small disk";
    const ServiceKey service_key("daemon");
    auto get = [&](Controller& controller) {
        return std::dynamic_pointer_cast<ServiceRemote>(controller.services_manager().GetService(service_key));
    };
    const repository::Credentials credentials(std::string(4 << 20, 'a'), 1);
    Run([&](Controller& controller) {
        auto services = controller.services_manager().GetServices();
        services.push_back(GenerateService(service_key, IPFS, "daemon"));
        controller.SetServices(services);

        auto space = std::filesystem::space(folder_.path());
        std::string size = "size=" + std::to_string(space.capacity - space.free + (1 << 20));
        EXPECT_EQ(mount("tmpfs", disk, "tmpfs", MS_REMOUNT, size.c_str()), 0);
        get(controller)->SetCredentials(credentials);
        EXPECT_THROW(controller.SaveDirtyObjects(), DBException);
        Lock lock(TG::dirty_object_lock);                 // the client tries by itself, too
        controller.services_manager().RefreshServices();  // as the news of the new service does, which may come late
        EXPECT_TRUE(get(controller)->IsDirty());
        EXPECT_EQ(mount("tmpfs", disk, "tmpfs", MS_REMOUNT, "size=1g"), 0);
    });
    Run([&](Controller& controller) {
        EXPECT_EQ(get(controller)->GetCredentials().GetHost().size(), credentials.GetHost().size());
    });
    umount(disk);
}

TEST_F(ClientController, WaitsForAnotherOneToEnd) {
    auto other = std::make_unique<test::ClientProgram>(folder_.path());
    ASSERT_TRUE(other->AwaitOutput("client is running"));
    int questions = 0;
    user_.answer = [&](const auto& question) {
        if (question.title != "The client is already running.") return false;
        ++questions;
        other->Signal(SIGTERM);
        EXPECT_EQ(other->AwaitEnd(), 0);
        return true;
    };
    EXPECT_TRUE(Run());
    EXPECT_EQ(questions, 1);
}

TEST_F(ClientController, AsksWhetherAnotherMachineHasClosedTheLibrary) {
    bool is_closed = false;
    std::vector<std::string> questions;
    user_.answer = [&](const auto& question) {
        questions.push_back(question.text);
        return is_closed;
    };
    const auto marker = folder_ / "client_running";
    std::ofstream(marker) << "1\n1\nlaptop";
    EXPECT_FALSE(Run());
    EXPECT_TRUE(std::filesystem::exists(marker));
    is_closed = true;
    EXPECT_TRUE(Run());
    EXPECT_THAT(questions, testing::ElementsAre(testing::HasSubstr("\"laptop\""), testing::HasSubstr("\"laptop\"")));
    EXPECT_FALSE(std::filesystem::exists(marker));
}

TEST_F(ClientController, LeavesALibraryThatAnotherMachineHasOpened) {
    test::TemporaryFolder backup_folder;
    const auto marker = folder_ / "client_running";
    std::vector<std::string> messages;
    user_.read = [&](const std::string& text) { messages.push_back(text); };
    user_.choose_folder = [&] { return backup_folder.path(); };
    user_.answer = [](const auto& question) { return question.title == "Are you sure?"; };
    EXPECT_FALSE(Run([&](Controller& controller) {
        controller.WriteSynchronous(action::backup, DrivePlace(backup_folder.path()));
        std::ofstream(folder_ / "client.owner") << "laptop\n1";
        std::ofstream(marker) << "1\n1\nlaptop";
        controller.gui_thread().Post([&] { controller.RestoreDatabase(); });  // the client may end before or meanwhile
    }));
    EXPECT_THAT(messages, testing::ElementsAre(testing::HasSubstr("\"laptop\"")));
    EXPECT_FALSE(restored_);
    EXPECT_TRUE(std::filesystem::exists(marker));

    std::filesystem::remove(marker);
    EXPECT_FALSE(Run([&](Controller& controller) {
        std::ofstream(folder_ / "client.owner") << "laptop\n2";
        EXPECT_THROW(controller.db().CommitChanges(), ShutdownException);
        EXPECT_TRUE(test::WaitFor([&] { return !controller.IsBooted(); }));  // it closes by itself
    }));
    EXPECT_EQ(messages.size(), 2);
}

TEST_F(ClientController, AsksOnlyBeforeLongMaintenance) {
    std::vector<std::string> questions;
    user_.answer = [&](const auto& question) {
        questions.push_back(question.title);
        return false;
    };
    EXPECT_TRUE(Run());
    EXPECT_THAT(questions, testing::IsEmpty());
    {
        Sqlite db((folder_ / "client.db").string());
        EXPECT_GT(db.QueryOne<int64_t>("SELECT count(*) FROM analyze_timestamps;"), 0);
        // The last maintenance was done while the clock was ahead.
        db.Execute("UPDATE last_shutdown_work_time SET last_shutdown_work_time = last_shutdown_work_time + 100000000;");
        db.Execute("CREATE TABLE large AS SELECT zeroblob(100000000);");
    }
    EXPECT_TRUE(Run());
    EXPECT_THAT(questions, testing::ElementsAre("Maintenance is due"));
}

TEST_F(ClientController, DoesNotMaintainADatabaseThatABackupReplaces) {
    test::TemporaryFolder backup_folder;
    user_.choose_folder = [&] { return backup_folder.path(); };
    user_.answer = [](const auto& question) { return question.title == "Are you sure?"; };
    before_restore_ = [] { EXPECT_FALSE(TG::do_idle_shutdown_work); };
    EXPECT_TRUE(Run([&](Controller& controller) {
        controller.WriteSynchronous(action::backup, DrivePlace(backup_folder.path()));
        controller.gui_thread().CallBlocking([&] { controller.RestoreDatabase(); });
    }));
    EXPECT_TRUE(restored_);
}

TEST_F(ClientController, AsksForThePassword) {
    EXPECT_TRUE(Run([](Controller& controller) { controller.WriteSynchronous(action::set_password, "sésame"); }));
    EXPECT_FALSE(Run());  // nobody knows it
    std::vector<std::string> attempts{"sésame", "Sésame", ""};
    user_.give_password = [&] {
        std::string attempt = attempts.back();
        attempts.pop_back();
        return attempt;
    };
    EXPECT_TRUE(Run());
    EXPECT_TRUE(attempts.empty());
}

TEST_F(ClientController, StaysWhenTheUserWantsToStay) {
    int refusals = 0;
    user_.close = [&] { return ++refusals > 1; };
    EXPECT_TRUE(Run([&](Controller& controller) {
        EXPECT_FALSE(controller.gui_thread().CallBlocking([&] { return controller.Close(); }));
        EXPECT_FALSE(TG::program_is_shutting_down);
        EXPECT_TRUE(controller.Read(action::services, {}).size() > 0);
    }));
}

TEST_F(ClientController, RestoresABackupOnlyIfItMayClose) {
    test::TemporaryFolder backup_folder;
    auto set = [](Controller& controller, const char* value) {
        controller.WriteSynchronous(action::write_serialisable_simple, "my value", value);
    };
    auto get = [](Controller& controller) { return controller.Read(action::serialisable_simple, "my value"); };
    auto restore = [](Controller& controller) {
        controller.gui_thread().CallBlocking([&] { controller.RestoreDatabase(); });
    };
    user_.answer = [](const auto& question) { return question.title == "Are you sure?"; };

    user_.choose_folder = [&] { return folder_.path(); };  // no backup
    EXPECT_TRUE(Run([&](Controller& controller) {
        set(controller, "old");
        controller.WriteSynchronous(action::backup, DrivePlace(backup_folder.path()));
        set(controller, "new");
        restore(controller);
        EXPECT_FALSE(TG::program_is_shutting_down);
    }));

    user_.choose_folder = [&] { return backup_folder.path(); };
    int refusals = 0;
    user_.close = [&] { return ++refusals > 1; };
    EXPECT_TRUE(Run(restore));
    EXPECT_FALSE(restored_);
    EXPECT_TRUE(Run([&](Controller& controller) {
        EXPECT_EQ(get(controller), "new");
        restore(controller);
    }));
    EXPECT_TRUE(restored_);
    EXPECT_TRUE(Run([&](Controller& controller) { EXPECT_EQ(get(controller), "old"); }));
}

class ClientRestore : public ClientController {
protected:
    ClientRestore() {
        Run([&](Controller& controller) {
            controller.WriteSynchronous(action::write_serialisable_simple, "my value", "old");
            controller.WriteSynchronous(action::backup, DrivePlace(backup_folder_.path()));
            controller.WriteSynchronous(action::write_serialisable_simple, "my value", "new");
        });
        user_.choose_folder = [&] { return backup_folder_.path(); };
        user_.answer = [](const auto& question) { return question.title == "Are you sure?"; };
    }

    static void Restore(Controller& controller) {
        controller.gui_thread().CallBlocking([&] { controller.RestoreDatabase(); });
    }

    // After a run that left the folder free.
    void ExpectValue(const char* value) {
        before_restore_ = [] {};
        EXPECT_TRUE(Run([&](Controller& controller) {
            EXPECT_FALSE(controller.LastShutdownWasBad());
            EXPECT_EQ(controller.Read(action::serialisable_simple, "my value"), value);
        }));
    }

    test::TemporaryFolder backup_folder_;
};

TEST_F(ClientRestore, NoOtherClientStartsMeanwhile) {
    before_restore_ = [&] {
        test::ClientProgram other(folder_.path());
        EXPECT_TRUE(other.AwaitOutput("another instance of this client is already running"));
        EXPECT_EQ(other.AwaitEnd(), 1);
    };
    EXPECT_TRUE(Run(Restore));
    ExpectValue("old");
}

TEST_F(ClientRestore, ABackupThatIsGoneChangesNothing) {
    before_restore_ = [&] { std::filesystem::remove(backup_folder_ / "client.db"); };
    std::string message;
    user_.read = [&](const std::string& text) { message = text; };
    EXPECT_FALSE(Run(Restore));
    EXPECT_THAT(message, testing::StartsWith("error!"));
    ExpectValue("new");
}

TEST_F(ClientRestore, TellsOfMissingFilesAndStartsTheClient) {
    Sqlite(backup_folder_ / "client.master.db").Execute("INSERT INTO hashes VALUES (1, zeroblob(32));");
    Sqlite(backup_folder_ / "client.db")
        .Execute("INSERT INTO current_files SELECT service_id, 1, 0 FROM services WHERE service_key = ?;",
                 LOCAL_FILE_SERVICE_KEY);
    std::string message;
    user_.read = [&](const std::string& text) { message = text; };
    EXPECT_TRUE(Run(Restore));
    EXPECT_THAT(message, testing::HasSubstr("files missing: 1 of 1"));
    EXPECT_TRUE(restored_);
}

TEST_F(ClientRestore, ChangesNothingWhileAThreadMayUseTheFiles) {
    threads_have_ended_ = false;
    EXPECT_FALSE(Run(Restore));
    threads_have_ended_ = true;
    ExpectValue("new");
}

TEST_F(ClientRestore, DoesNotComeBackAfterAWindowFailedToClose) {
    int attempts = 0;
    user_.close = [&] {
        if (++attempts == 1) throw TarvelException("The pages could not be saved.");
        return true;
    };
    EXPECT_TRUE(Run([](Controller& controller) { EXPECT_THROW(Restore(controller), TarvelException); }));
    ExpectValue("new");
}

// Questions keep the main loop going, so an interrupt may be served during one.
TEST_F(ClientRestore, GivesWayToAnInterrupt) {
    EXPECT_TRUE(Run([&](Controller& controller) {
        user_.answer = [&](const auto& question) { return question.title == "Are you sure?" && controller.Close(); };
        Restore(controller);
    }));
    user_ = {};
    ExpectValue("new");
}

TEST_F(ClientController, IdleWorkStopsWhenItCloses) {
    TG::force_idle_mode = true;
    Run([](Controller& controller) {
        EXPECT_FALSE(controller.ShouldStopThisWork(MAINTENANCE_IDLE));
        controller.gui_thread().CallBlocking([&] { controller.Close(); });
        EXPECT_TRUE(controller.ShouldStopThisWork(MAINTENANCE_IDLE));
    });
    TG::force_idle_mode = false;
}

TEST_F(ClientController, ServesAsItsServicesSay) {
    test::ShownErrors shown;
    Run([&](Controller& controller) {
        int port = test::FindFreePort();
        auto set_port = [&](const ServiceKey& service_key, ServiceType type, std::optional<int> new_port) {
            auto settings = GenerateDefaultServiceDictionary(type);
            settings.Set("port", new_port);
            auto services = controller.services_manager().GetServices();
            for (auto& service : services) {
                if (service->GetServiceKey() == service_key)
                    service = GenerateService(service_key, type, "mine", settings);
            }
            controller.SetServices(services);
        };
        set_port(CLIENT_API_SERVICE_KEY, CLIENT_API_SERVICE, port);
        ASSERT_TRUE(test::WaitFor([&] { return LocalPortInUse(port); }));

        // A program may ask for a key while the user has the window for it open.
        auto ask = [&](const std::string& permissions) {
            return RunProcess({"curl", "-s",
                               "http://127.0.0.1:" + std::to_string(port) +
                                   "/request_new_permissions?name=my%20script&basic_permissions=" + permissions})
                .output;
        };
        auto& request = controller.api_permissions_request();
        EXPECT_THAT(ask("%5B1%5D"), testing::HasSubstr("is not open"));
        request.SetWindowOpen(true);
        EXPECT_EQ(ask("%5B1,6%5D"), "There is no basic permission 6!");
        EXPECT_EQ(request.Take(), nullptr);
        std::string answer = ask("%5B1,%223%22%5D");
        auto permissions = request.Take();
        ASSERT_TRUE(permissions);
        EXPECT_EQ(answer, "{\"access_key\": \"" + permissions->GetAccessKey().ToHex() + "\"}");
        EXPECT_EQ(permissions->ToHumanString(),
                  "API Permissions (my script): import files, search for files: Can search: all tags");

        // One that cannot listen does not keep the other from it.
        test::TakenPort taken;
        set_port(LOCAL_BOORU_SERVICE_KEY, LOCAL_BOORU, taken.Get());
        const std::string complaint =
            "Tried to bind port " + std::to_string(taken.Get()) + " for \"mine\" but it failed.";
        EXPECT_TRUE(test::WaitFor([&] { return Contains(shown.Get(), complaint); }));
        EXPECT_TRUE(test::WaitFor([&] { return LocalPortInUse(port); }));
        set_port(CLIENT_API_SERVICE_KEY, CLIENT_API_SERVICE, std::nullopt);
        EXPECT_TRUE(test::WaitFor([&] { return !LocalPortInUse(port); }));
    });
}

TEST_F(ClientController, LeavesTheTrashAloneWhenItsLimitsAreLost) {
    EXPECT_TRUE(Run([](Controller& controller) { EXPECT_EQ(controller.legacy_options().Load()->trash_max_age, 72); }));
    Sqlite(folder_ / "client.db").Execute("UPDATE options SET options = 'x: [';");
    EXPECT_TRUE(Run([](Controller& controller) {
        auto options = controller.legacy_options().Load();
        EXPECT_FALSE(options->trash_max_age || options->trash_max_size);
    }));
}

TEST_F(ClientController, EmptiesTheTrashFromItsOldestFiles) {
    Run([&](Controller& controller) {
        Hashes hashes;
        for (int i = 0; i < 12; ++i) {
            ImportedFile file;
            file.hashes.sha256 = GetSHA256(Bytes(std::to_string(i)));
            file.info = {.size = 1 << 20, .mime = IMAGE_PNG, .width = 1, .height = 1};
            controller.WriteSynchronous(action::import_file, std::make_shared<const ImportedFile>(file));
            hashes.insert(file.hashes.sha256);
        }
        ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, hashes);
        ServiceKeysToContentUpdates updates{{LOCAL_FILE_SERVICE_KEY, {update}}};
        controller.WriteSynchronous(action::content_updates,
                                    std::make_shared<const ServiceKeysToContentUpdates>(updates), true);

        auto make_limits = [](std::optional<int64_t> max_size, std::optional<int64_t> max_age) {
            auto options = std::make_shared<LegacyOptions>();
            options->trash_max_size = max_size;
            options->trash_max_age = max_age;
            return options;
        };
        auto maintain = [&](std::optional<int64_t> max_size, std::optional<int64_t> max_age, bool is_widened = false) {
            LegacyOptionsSnapshot limits(make_limits(max_size, max_age));
            MaintainTrash(controller.db(), limits, [&] {
                if (is_widened) limits.Store(make_limits({}, {}));  // by the user, who sees files go
                controller.WaitUntilModelFree();
            });
            return controller.Read(action::trash_hashes, {}, {}).size();
        };
        EXPECT_EQ(maintain(1, {}, true), 12);
        EXPECT_EQ(maintain({}, -1, true), 12);
        EXPECT_EQ(maintain({}, {}), 12);
        EXPECT_EQ(maintain(12, 1), 12);
        EXPECT_EQ(maintain(11, {}), 2);  // ten at a time
        EXPECT_EQ(maintain({}, -1), 0);
    });
}

}  // namespace
}  // namespace tarvel::client
