// The real server and two real clients. A process holds one client at a time, so they take turns.

#include <csignal>
#include <list>
#include <netinet/in.h>
#include <poll.h>
#include <random>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/controller/Controller.h"
#include "client/core/db_actions/TagActions.h"
#include "client/core/services/ServiceRepository.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/Downloader.h"
#include "client/downloader/services/PendingUploads.h"
#include "client/downloader/services/Petitions.h"
#include "client/downloader/services/QuickDownloadManager.h"
#include "client/downloader/services/RepositorySync.h"
#include "client/downloader/services/ServerAdministration.h"
#include "client/downloader/services/ServerProbes.h"
#include "client/downloader/services/UpdateFiles.h"
#include "client/media/UndoManager.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/Clock.h"
#include "foundation/base/model/Keys.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/runtime/database/Sqlite.h"
#include "foundation/runtime/system/FileCopies.h"
#include "tests/support/Dice.h"
#include "tests/support/FreePort.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/WaitFor.h"
#include "tests/support/controller/HeadlessClient.h"
#include "tests/support/server/TestServer.h"

namespace tarvel::client {
namespace {

using repository::Credentials;

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ShiftedClock : public Clock {
public:
    double Now() const override { return Clock::Now() + offset; }
    std::atomic<double> offset{0};
};

// Passes connections on to another port, and breaks one each time that so many bytes were sent to there.
class BreakingLine {
public:
    BreakingLine(int target_port, int64_t bytes_between_breaks)
        : target_port_(target_port), bytes_between_breaks_(bytes_between_breaks) {}

    int GetPort() const { return port_; }
    int CountBreaks() const { return num_breaks_; }

private:
    struct Connection {
        FileDescriptor client, server;
    };

    static sockaddr_in GetAddress(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }

    FileDescriptor Listen() const {
        FileDescriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        const sockaddr_in address = GetAddress(port_);
        EXPECT_EQ(bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
        EXPECT_EQ(listen(listener.get(), 10), 0);
        return listener;
    }

    void Accept() {
        Connection connection{FileDescriptor(accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC)),
                              FileDescriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))};
        const sockaddr_in address = GetAddress(target_port_);
        if (connect(connection.server.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0) {
            connections_.push_back(std::move(connection));
        }
    }

    // Returns false at the end of the connection.
    bool PassOn(const FileDescriptor& from, const FileDescriptor& to, bool to_server) {
        pollfd ready{from.get(), POLLIN, 0};
        if (poll(&ready, 1, 0) <= 0) return true;
        char buffer[4096];
        const ssize_t size = recv(from.get(), buffer, sizeof(buffer), 0);
        if (size <= 0) return false;
        if (to_server && (num_bytes_ += size) > bytes_between_breaks_) {
            num_bytes_ = 0;
            ++num_breaks_;
            return false;
        }
        return to.WriteAll({buffer, static_cast<size_t>(size)});
    }

    void Run(const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            std::vector<pollfd> all = {{listener_.get(), POLLIN, 0}};
            for (const auto& [client, server] : connections_) {
                all.push_back({client.get(), POLLIN, 0});
                all.push_back({server.get(), POLLIN, 0});
            }
            poll(all.data(), all.size(), 50);
            std::erase_if(connections_, [this](const Connection& connection) {
                return !PassOn(connection.client, connection.server, true) ||
                       !PassOn(connection.server, connection.client, false);
            });
            if (all.front().revents != 0) Accept();
        }
    }

    const int target_port_;
    const int64_t bytes_between_breaks_;
    const int port_ = test::FindFreePort();
    const FileDescriptor listener_ = Listen();
    std::list<Connection> connections_;
    int64_t num_bytes_ = 0;
    std::atomic<int> num_breaks_{0};
    std::jthread thread_{[this](const std::stop_token& stop) { Run(stop); }};
};

// A server with a tag and a file repository, which Alice administrates.
class RepositoryLife : public testing::Test {
protected:
    RepositoryLife() {
        server_.Start();
        scoped_clock_.emplace(clock_);
        As(alice_, [&] {
            const Credentials address("127.0.0.1", server_.GetAdminPort());
            TestAddress(client(), SERVER_ADMIN, address);
            AddService(ADMIN, SERVER_ADMIN, address.GetPort(), ParseRegistrationKey("open").value());
            ServerAdministration admin(client(), ADMIN);
            const auto former = admin.GetServices();
            auto services = former;
            services.push_back(server::ServerService::GenerateService(TAGS, TAG_REPOSITORY, "tags", tag_port_));
            services.push_back(server::ServerService::GenerateService(FILES, FILE_REPOSITORY, "files", file_port_));
            admin.SetServices(former, services);
            ASSERT_TRUE(test::WaitFor([&] { return LocalPortInUse(tag_port_) && LocalPortInUse(file_port_); }));
            for (const ServiceKey& key : {TAGS, FILES}) Repository(key).SyncAccount(true);
            tag_registration_ = MakeRegistrationKey(TAGS, {{CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_CREATE},
                                                           {CONTENT_TYPE_TAG_SIBLINGS, PERMISSION_ACTION_CREATE},
                                                           {CONTENT_TYPE_TAG_PARENTS, PERMISSION_ACTION_CREATE}});
            file_registration_ = MakeRegistrationKey(FILES, {});
        });
    }

    // Runs the code in this user's client. Whatever the client shows meanwhile must be taken with TakeShown.
    void As(const test::TemporaryFolder& user, const std::function<void()>& code) {
        test::RunHeadlessClient(user.path(), [&](Controller& controller) {
            controller_ = &controller;
            sync().SetRest(0);
            shown_.emplace();
            code();
            EXPECT_THAT(TakeShown(), IsEmpty());
            shown_.reset();
        });
    }
    // The same in a process of its own, which is killed so many seconds after the code has begun.
    void AsKilled(const test::TemporaryFolder& user, double seconds, const std::function<void()>& code) {
        auto live = [&]() noexcept {
            As(user, [&] {
                std::jthread killer([seconds] {
                    std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
                    kill(getpid(), SIGKILL);
                });
                code();
            });
        };
        const pid_t process = fork();
        if (process == 0) live();
        int status = 0;
        waitpid(process, &status, 0);
        EXPECT_EQ(WTERMSIG(status), SIGKILL);
    }

    std::vector<std::string> TakeShown() {
        auto texts = shown_->Get();
        shown_.emplace();
        return texts;
    }

    const ImportContext& client() { return GetImportContext(); }
    RepositorySync& sync() { return controller_->repository_sync(); }
    ServiceRepository& Repository(const ServiceKey& key) {
        kept_.push_back(controller_->services_manager().GetService(key));
        return dynamic_cast<ServiceRepository&>(*kept_.back());
    }

    void AddService(const ServiceKey& key, ServiceType type, int port, const Bytes& registration_key) {
        auto credentials = std::make_shared<Credentials>("127.0.0.1", port);
        credentials->SetAccessKey(FetchAccessKey(client(), *credentials, registration_key));
        EXPECT_TRUE(VerifyAccessKey(client(), type, *credentials));
        SerialisableDictionary settings;
        settings.Set("credentials", credentials);
        auto services = controller_->services_manager().GetServices();
        services.push_back(GenerateService(key, type, service_string_lookup[type], settings));
        controller_->SetServices(services);
        controller_->WaitUntilModelFree();
        dynamic_cast<ServiceRestricted&>(*controller_->services_manager().GetService(key)).SyncAccount(true);
    }

    Bytes MakeRegistrationKey(const ServiceKey& key, const repository::AccountType::Permissions& permissions,
                              std::shared_ptr<BandwidthRules> rules = std::make_shared<BandwidthRules>()) {
        ServerAdministration admin(client(), key);
        const auto former = admin.GetAccountTypes();
        auto types = former;
        types.push_back(
            repository::AccountType::GenerateNewAccountTypeFromParameters("user", permissions, std::move(rules)));
        admin.SetAccountTypes(former, types, {});
        return admin.GetRegistrationKeys(1, types.back()->GetAccountTypeKey(), std::nullopt).at(0);
    }

    // For all accounts that were made with such keys.
    void ChangePermissions(const ServiceKey& key, const repository::AccountType::Permissions& permissions) {
        const ServerAdministration admin(client(), key);
        const auto former = admin.GetAccountTypes();
        auto types = former;
        for (auto& type : types) {
            if (type->GetTitle() != "user") continue;
            type = repository::AccountType::GenerateAccountTypeFromParameters(
                type->GetAccountTypeKey(), "user", permissions, std::make_shared<BandwidthRules>());
        }
        admin.SetAccountTypes(former, types, {});
    }

    void Write(const ServiceKey& key, std::vector<ContentUpdate> updates) {
        WriteContentUpdatesSynchronous(client().db, {{key, std::move(updates)}});
    }
    void PendTag(const std::string& tag, const Hash& hash) {
        Write(TAGS, {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_PEND, MappingRow{tag, {hash}}}});
    }
    void Commit(const ServiceKey& key) {
        CheckCanUploadPending(client(), sync(), key);
        THREADUploadPending(client(), key);
        EXPECT_EQ(CountPending(key), 0);
    }
    int64_t CountPending(const ServiceKey& key) {
        int64_t total = 0;
        const auto nums_pending = client().db.Read(action::nums_pending);
        for (const auto& [info, count] : nums_pending.at(key)) total += count;
        return total;
    }

    // Lets the server close its period, and waits until it has published the updates. No client runs meanwhile: it
    // would take the jump of its clock for a sleep of the computer, and wait for the network to come back.
    void LetPeriodPass() {
        const double seconds = UPDATE_DURATION + repository::Metadata::CLIENT_DELAY + 10;
        server_.AdvanceClock(seconds);
        clock_.offset += seconds;
        auto is_published = [this](const ServiceKey& key) {
            try {
                Repository(key).SyncAccount(true);  // also ends the delay after "server was busy"
                SerialisableDictionary arguments;
                arguments.Set("since", 0);
                const ServiceAnswer answer = Repository(key).Request(GET, "metadata", arguments);
                return !answer.GetArguments().Get<repository::Metadata>("metadata_slice")->UpdateDue();
            } catch (const NetworkException&) {
                return false;
            }
        };
        As(alice_, [&] { ASSERT_TRUE(test::WaitFor([&] { return is_published(TAGS) && is_published(FILES); })); });
    }
    void Synchronise(const ServiceKey& key) {
        sync().SyncRemote(key);
        // While a server does work of its own, it refuses everybody.
        EXPECT_TRUE(test::WaitFor([&] {
            if (!Repository(key).GetStatusString().starts_with("server was busy")) return true;
            Repository(key).SyncAccount(true);  // also ends the delay
            sync().SyncRemote(key);
            return false;
        }));
        sync().SyncProcessUpdates(key, MAINTENANCE_FORCED);
    }
    RepositoryProgress GetProgress(const ServiceKey& key) { return client().db.Read(action::repository_progress, key); }

    std::shared_ptr<MediaResult> GetMedia(const Hash& hash) {
        return client().db.Read(action::media_results, {hash}, false).at(0);
    }
    // A cached record follows the database a moment later.
    bool HasTags(const Hash& hash, const std::set<std::string>& tags) {
        return test::WaitFor([&] {
            const auto manager = GetMedia(hash)->GetTagsManager();
            const auto& current = manager->GetCurrent(TAGS);
            return std::set<std::string>(current.begin(), current.end()) == tags;
        });
    }

    static inline const ServiceKey ADMIN = GenerateKey(), TAGS = GenerateKey(), FILES = GenerateKey();

    test::TemporaryFolder server_folder_, alice_, bob_;
    test::TestServer server_{server_folder_.path()};
    const int tag_port_ = test::FindFreePort();
    const int file_port_ = test::FindFreePort();
    ShiftedClock clock_;
    std::optional<ScopedClock> scoped_clock_;
    Bytes tag_registration_, file_registration_;  // for a user who may add tags and pairs, and see files
    Controller* controller_ = nullptr;
    std::optional<test::ShownErrors> shown_;
    std::vector<ServicePtr> kept_;
};

TEST_F(RepositoryLife, TwoClientsShareTagsAndFilesAndAgree) {
    Hash hash, deleted;
    As(alice_, [&] {
        EXPECT_THROW(VerifyAccessKey(client(), TAG_REPOSITORY, Repository(FILES).GetCredentials()),
                     WrongServiceTypeException);

        hash = test::ImportTestPicture(1);
        PendTag("sky", hash);
        PendTag("wrong", hash);
        Write(TAGS, {{CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, TagPairRow{"heaven", "sky"}, "the same"}});
        deleted = test::ImportTestPicture(2);
        Write(FILES, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_PEND, Hashes{hash, deleted}}});
        Commit(TAGS);
        Commit(FILES);
        EXPECT_TRUE(HasTags(hash, {"sky", "wrong"}));
    });
    LetPeriodPass();
    As(alice_, [&] {
        Synchronise(FILES);
        Write(FILES, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_PETITION, Hashes{deleted}, "by mistake"}});
        Commit(FILES);
    });
    As(bob_, [&] {
        AddService(TAGS, TAG_REPOSITORY, tag_port_, ParseRegistrationKey("r" + tag_registration_.ToHex()).value());
        AddService(FILES, FILE_REPOSITORY, file_port_, file_registration_);
        Synchronise(TAGS);
        EXPECT_TRUE(HasTags(hash, {"sky", "wrong"}));
        EXPECT_TRUE(
            test::WaitFor([&] { return controller_->tag_siblings_manager().CollapseTag(TAGS, "heaven") == "sky"; }));

        Synchronise(FILES);
        EXPECT_TRUE(client().files.LocklessHasThumbnail(hash));
        EXPECT_FALSE(client().files.LocklessHasThumbnail(deleted));
        EXPECT_TRUE(Repository(FILES).IsFunctional());
        controller_->quick_download_manager().DownloadFiles({hash});
        EXPECT_TRUE(test::WaitFor([&] { return GetMedia(hash)->GetLocationsManager()->IsLocal(); }));

        Write(TAGS, {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_PETITION, MappingRow{"wrong", {hash}}, "it is wrong"}});
        Commit(TAGS);
    });
    As(alice_, [&] {
        const auto type = GetBestPetitionType(FetchPetitionCounts(Repository(TAGS)), std::nullopt);
        ASSERT_EQ(type, PetitionType(CONTENT_TYPE_MAPPINGS, CONTENT_STATUS_PETITIONED));
        const PetitionPtr petition = FetchPetition(Repository(TAGS), *type);
        EXPECT_EQ(petition->GetReason(), "it is wrong");
        EXPECT_THAT(
            ServerAdministration(client(), TAGS).GetAccountInfoText(petition->GetPetitionerAccount()->GetAccountKey()),
            HasSubstr("num_"));
        ProcessPetition(client(), Repository(TAGS), *petition, petition->GetContents(), {});
        EXPECT_FALSE(GetBestPetitionType(FetchPetitionCounts(Repository(TAGS)), type));
    });
    LetPeriodPass();
    As(alice_, [&] {
        Synchronise(TAGS);  // the first update adds the tag again, and the second must delete it
        EXPECT_TRUE(HasTags(hash, {"sky"}));
    });
    As(bob_, [&] {
        // The daemon only downloads while the user is active; the work before the exit processes.
        sync().SynchroniseRepositories();
        EXPECT_EQ(GetProgress(TAGS), (RepositoryProgress{3, 2, 3}));
        TG::do_idle_shutdown_work = true;
    });
    As(bob_, [&] {
        EXPECT_TRUE(HasTags(hash, {"sky"}));
        EXPECT_EQ(GetProgress(TAGS), (RepositoryProgress{3, 3, 3}));

        sync().Reset(TAGS);
        EXPECT_TRUE(HasTags(hash, {}));
        Repository(TAGS).SyncAccount(true);
        Synchronise(TAGS);
        EXPECT_TRUE(HasTags(hash, {"sky"}));
    });
}

TEST_F(RepositoryLife, AnAdministratorFollowsTheServerToAnotherPort) {
    As(alice_, [&] {
        const ServerAdministration admin(client(), ADMIN);
        const auto former = admin.GetServices(), services = admin.GetServices();
        const int port = test::FindFreePort();
        (*std::ranges::find(services, SERVER_ADMIN, &server::ServerService::GetServiceType))->SetPort(port);
        admin.SetServices(former, services);
        EXPECT_TRUE(test::WaitFor([&] {
            try {
                return ServerAdministration(client(), ADMIN).GetServices().size() == services.size();
            } catch (const NetworkException&) {
                return false;  // the server does not listen there yet
            }
        }));
    });
}

TEST_F(RepositoryLife, AnAdministratorKeepsTheAddressesThatLeadToTheRepositories) {
    As(alice_, [&] {
        const int forwarded_port = test::FindFreePort(), new_port = test::FindFreePort();
        Repository(TAGS).SetCredentials(Credentials("localhost", tag_port_));
        Repository(FILES).SetCredentials(Credentials("localhost", forwarded_port));
        const ServerAdministration admin(client(), ADMIN);
        const auto former = admin.GetServices(), services = admin.GetServices();
        (*std::ranges::find(services, TAGS, &server::ServerService::GetServiceKey))->SetPort(new_port);
        admin.SetServices(former, services);
        EXPECT_EQ(Repository(TAGS).GetBaseURL(), fmt::format("https://localhost:{}/", new_port));
        EXPECT_EQ(Repository(FILES).GetBaseURL(), fmt::format("https://localhost:{}/", forwarded_port));
    });
}

TEST_F(RepositoryLife, AnAdministratorDeletesNoRepositoryThatAnotherHasJustAdded) {
    As(alice_, [&] {
        const ServerAdministration admin(client(), ADMIN);
        const auto former = admin.GetServices();
        auto services = admin.GetServices();
        const ServiceKey key = GenerateKey();
        const int port = test::FindFreePort();
        auto settings = server::ServerService::GenerateDefaultServiceDictionary(TAG_REPOSITORY);
        settings->Set("upnp_port", std::optional(port + 1));
        services.push_back(server::ServerService::GenerateService(key, TAG_REPOSITORY, "new", port, settings));
        admin.SetServices(former, services);
        EXPECT_EQ(Repository(key).GetCredentials().GetPort(), port) << "this client doesn't come through the router";
        EXPECT_THROW(admin.SetServices(former, former), VetoException);
        EXPECT_EQ(admin.GetServices().size(), services.size());
        admin.SetServices(admin.GetServices(), former);
        EXPECT_EQ(admin.GetServices().size(), former.size());
    });
}

TEST_F(RepositoryLife, AnAdministratorKeepsTheAccountTypesThatAnotherHasJustChanged) {
    As(alice_, [&] {
        const ServerAdministration admin(client(), TAGS);
        const auto former = admin.GetAccountTypes();
        ChangePermissions(TAGS, {});
        EXPECT_THROW(admin.SetAccountTypes(former, former, {}), VetoException);
        const auto changed = admin.GetAccountTypes();
        MakeRegistrationKey(TAGS, {});
        EXPECT_THROW(admin.SetAccountTypes(changed, changed, {}), VetoException);

        // The line broke before the first answer came.
        const auto types = admin.GetAccountTypes();
        EXPECT_EQ(types.size(), changed.size() + 1);
        admin.SetAccountTypes(changed, types, {});
    });
}

TEST_F(RepositoryLife, AnAdministratorGetsANewRepositoryAlthoughTheFirstAnswerWasLost) {
    As(alice_, [&] {
        const ServerAdministration admin(client(), ADMIN);
        const auto former = admin.GetServices();
        auto services = former;
        const ServiceKey key = GenerateKey();
        const int port = test::FindFreePort();
        services.push_back(server::ServerService::GenerateService(key, TAG_REPOSITORY, "new", port));
        SerialisableDictionary arguments;
        arguments.Set("services", services);
        dynamic_cast<ServiceRestricted&>(*controller_->services_manager().GetService(ADMIN))
            .Request(POST, "services", arguments);

        admin.SetServices(former, services);
        ASSERT_TRUE(test::WaitFor([&] { return LocalPortInUse(port); }));
        Repository(key).SyncAccount(true);
        EXPECT_TRUE(Repository(key).HasPermission(CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_OVERRULE));

        admin.SetServices(services, services);
        Repository(key).SyncAccount(true);
        EXPECT_TRUE(Repository(key).HasPermission(CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_OVERRULE));
    });
}

TEST_F(RepositoryLife, ADamagedUpdatePausesAndAnExportMendsIt) {
    As(alice_, [&] {
        const Hash hash = GenerateKey();
        PendTag("sky", hash);
        Commit(TAGS);
    });
    LetPeriodPass();
    As(alice_, [&] {
        sync().SyncRemote(TAGS);
        EXPECT_TRUE(sync().CanDoIdleShutdownWork(TAGS));

        test::TemporaryFolder exported;
        const std::set<Hash> hashes = Repository(TAGS).GetMetadata()->GetUpdateHashes();
        ExportUpdateFiles(client(), "tags", hashes, exported.path());
        const std::filesystem::path path = client().files.GetFilePath(*hashes.begin());
        WriteFile(path, Bytes("damaged"));
        sync().SyncProcessUpdates(TAGS, MAINTENANCE_FORCED);
        EXPECT_THAT(TakeShown(), ElementsAre(HasSubstr("Failed to process"), HasSubstr("an update file was invalid")));
        EXPECT_TRUE(Repository(TAGS).IsPaused());

        std::filesystem::remove(path);
        WriteFile(exported.path() / "other", Bytes("no update"));
        ImportUpdateFiles(client(), {exported.path() / "other", exported.path() / hashes.begin()->ToHex()});
        Repository(TAGS).PausePlay();
        sync().SyncProcessUpdates(TAGS, MAINTENANCE_FORCED);
        EXPECT_EQ(GetProgress(TAGS), (RepositoryProgress{2, 2, 2}));
        EXPECT_FALSE(sync().CanDoIdleShutdownWork(TAGS));
    });
}

TEST_F(RepositoryLife, AnUpdateThatIsNotWhatItsNameSaysIsNotStored) {
    As(alice_, [&] {
        PendTag("sky", GenerateKey());
        Commit(TAGS);
    });
    LetPeriodPass();
    As(alice_, [&] {
        std::map<std::filesystem::path, Bytes> originals;
        for (const auto& entry :
             std::filesystem::recursive_directory_iterator(server_folder_.path() / "server_files")) {
            if (entry.is_regular_file()) originals[entry.path()] = ReadFileBytes(entry.path());
        }
        for (const auto& [path, bytes] : originals) WriteFile(path, Bytes(bytes.str().substr(0, 10)));
        Synchronise(TAGS);
        EXPECT_EQ(GetProgress(TAGS), (RepositoryProgress{0, 0, 2}));
        EXPECT_THAT(Repository(TAGS).GetStatusString(), HasSubstr("had an unusual update response"));
        EXPECT_TRUE(sync().IsMostlyCaughtUp(TAGS));
    });
    clock_.offset += 15 * 86400;
    As(alice_, [&] { EXPECT_FALSE(sync().IsMostlyCaughtUp(TAGS)); });
}

TEST_F(RepositoryLife, AnUpdateThatTheServerHasLostShowsInTheStatusOnly) {
    As(alice_, [&] {
        const auto promised = std::make_shared<repository::Metadata>();
        promised->AppendUpdate({GenerateKey()}, GetNow() - 100, GetNow(), GetNow() + 100'000);
        client().db.WriteSynchronous(action::associate_repository_update_hashes, TAGS, promised);
        sync().SyncRemote(TAGS);
        EXPECT_THAT(Repository(TAGS).GetStatusString(), HasSubstr("got an unexpected 404"));
    });
}

TEST_F(RepositoryLife, ADiskThatWasFullForAMomentCostsNoUpdate) {
    const Hash hash = GenerateKey();
    As(alice_, [&] {
        PendTag("sky", hash);
        Commit(TAGS);
    });
    LetPeriodPass();
    // SQLite undoes the whole transaction when the disk is full.
    const auto synchronise_while_full = [&](const std::string& first_table_without_room) {
        const auto change_database = [&](const std::string& sql) { Sqlite(alice_ / "client.db").Execute(sql); };
        change_database(
            fmt::format("CREATE TRIGGER full BEFORE INSERT ON {} BEGIN SELECT RAISE(ROLLBACK, 'database or "
                        "disk is full'); END;",
                        first_table_without_room));
        try {
            As(alice_, [&] {
                Synchronise(TAGS);
                EXPECT_THAT(TakeShown(), testing::Contains(HasSubstr("database or disk is full")));
            });
        } catch (const std::runtime_error& e) {
            // On a slow machine, something else was written just before, and is lost, too.
            EXPECT_THAT(e.what(), HasSubstr("did not start or end"));
        }
        change_database("DROP TRIGGER full;");
        clock_.offset += 301;
    };
    const int service_id =
        *Sqlite(alice_ / "client.db").QueryOne<int>("SELECT service_id FROM services WHERE service_key = ?;", TAGS);
    synchronise_while_full(fmt::format("repository_updates_{}", service_id));
    synchronise_while_full("files_info");
    As(alice_, [&] {
        Synchronise(TAGS);
        EXPECT_EQ(GetProgress(TAGS), (RepositoryProgress{2, 2, 2}));
    });
}

TEST_F(RepositoryLife, AnUploadSurvivesALostServerAndAChangedCertificate) {
    const Hash hash = GenerateKey();
    server_.Stop();
    As(alice_, [&] {
        PendTag("sky", hash);
        for (const bool stops_request_only : {false, true}) {
            const auto token = std::make_shared<int>();
            client().publisher.sub(topic::message, std::weak_ptr<const void>(token), [=](const JobKeyPtr& popup) {
                std::shared_ptr<NetworkJob> job;
                EXPECT_TRUE(test::WaitFor([&] {
                    job = popup->GetIfHasVariable(popup_network_job).value_or(nullptr);
                    return job && job->CurrentlyWaitingOnConnectionError();
                }));
                stops_request_only ? job->Cancel() : popup->Cancel();
            });
            THREADUploadPending(client(), TAGS);
            EXPECT_TRUE(Repository(TAGS).IsFunctional());
        }

        EXPECT_THROW(Repository(TAGS).SyncAccount(true), NetworkException);
        EXPECT_THROW(CheckCanUploadPending(client(), sync(), TAGS), NetworkException);
    });
    for (const char* name : {"server.crt", "server.key"}) std::filesystem::remove(server_folder_.path() / name);
    server_.Start({tag_port_});
    As(alice_, [&] {
        EXPECT_THROW(Repository(TAGS).SyncAccount(true), NetworkException);
        EXPECT_THAT(Repository(TAGS).GetStatusString(), HasSubstr("different certificate"));
        EXPECT_THROW(THREADUploadPending(client(), TAGS), NetworkException);
        EXPECT_EQ(CountPending(TAGS), 1);
        TakeShown();

        controller_->downloader().session_manager().ClearPinnedCertificate(TAGS);
        Repository(TAGS).SyncAccount(true);
        Commit(TAGS);
        EXPECT_TRUE(HasTags(hash, {"sky"}));

        PendTag("sea", hash);
        Repository(TAGS).DelayFutureRequests("an error");
        controller_->downloader().session_manager().ClearSession(NetworkContext(NETWORK_CONTEXT_TARVEL, TAGS));
        EXPECT_THROW(THREADUploadPending(client(), TAGS), CancelledException) << "the client cannot log in";
    });
}

TEST_F(RepositoryLife, TagsArriveOverALineThatKeepsBreaking) {
    std::vector<Hash> hashes(1000);
    for (Hash& hash : hashes) hash = GenerateKey();
    BreakingLine line(tag_port_, 13'000);  // about 200 tags
    As(bob_, [&] {
        AddService(TAGS, TAG_REPOSITORY, line.GetPort(), tag_registration_);
        Write(TAGS, {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_PEND, MappingRow{"sky", {hashes.begin(), hashes.end()}}}});

        const auto token = std::make_shared<int>();
        std::jthread impatient_user;
        client().publisher.sub(topic::message, std::weak_ptr<const void>(token), [&](const JobKeyPtr& popup) {
            impatient_user = std::jthread([popup](const std::stop_token& stop) {
                while (!stop.stop_requested() && !popup->WaitUntilDone(0.01)) {
                    const auto job = popup->GetIfHasVariable(popup_network_job).value_or(nullptr);
                    if (job && job->CurrentlyWaitingOnConnectionError()) job->OverrideConnectionErrorWait();
                }
            });
        });
        Commit(TAGS);
        EXPECT_GE(line.CountBreaks(), 3);
        EXPECT_EQ(Repository(TAGS).GetStatusString(), "service is functional");
    });
    LetPeriodPass();
    As(alice_, [&] {
        Synchronise(TAGS);
        for (const Hash& hash : hashes) EXPECT_TRUE(HasTags(hash, {"sky"}));
    });
}

TEST_F(RepositoryLife, WhoMayNotAddTagsIsToldAndKeepsThem) {
    Bytes registration;
    As(alice_, [&] {
        registration = MakeRegistrationKey(TAGS, {{CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_PETITION},
                                                  {CONTENT_TYPE_TAG_SIBLINGS, PERMISSION_ACTION_PETITION}});
    });
    As(bob_, [&] {
        AddService(TAGS, TAG_REPOSITORY, tag_port_, registration);
        PendTag("sky", GenerateKey());
        try {
            CheckCanUploadPending(client(), sync(), TAGS);
            ADD_FAILURE();
        } catch (const VetoException& error) {
            EXPECT_STREQ(error.what(), "Your account may not add tags to tarvel tag repository. They stay pending.");
        }

        Write(TAGS, {{CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, TagPairRow{"heaven", "sky"}, "the same"}});
        CheckCanUploadPending(client(), sync(), TAGS);
        THREADUploadPending(client(), TAGS);
        EXPECT_EQ(CountPending(TAGS), 1) << "only the sibling went";
    });
    As(alice_, [&] { ChangePermissions(TAGS, {{CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_CREATE}}); });
    As(bob_, [&] { Commit(TAGS); });
}

TEST_F(RepositoryLife, AnUndoThatComesAfterTheUploadSaysSo) {
    As(bob_, [&] {
        AddService(TAGS, TAG_REPOSITORY, tag_port_, tag_registration_);
        const MappingRow typo{"skye", {GenerateKey()}}, tag{"sky", {GenerateKey()}};
        for (const auto& [action, row] :
             {std::pair(CONTENT_UPDATE_PEND, typo), {CONTENT_UPDATE_PEND, tag}, {CONTENT_UPDATE_RESCIND_PEND, typo}})
            controller_->WriteContentUpdates({{TAGS, {{CONTENT_TYPE_MAPPINGS, action, row}}}});
        Commit(TAGS);
        controller_->WaitUntilModelFree();
        for (const bool is_uploaded : {false, true, false}) {
            controller_->undo_manager().Undo();
            EXPECT_EQ(TakeShown().size(), is_uploaded ? 1 : 0);
        }
    });
}

TEST_F(RepositoryLife, AFileThatAModeratorHasDeletedWaitsInsteadOfVanishing) {
    Bytes registration;
    Hash hash;
    As(alice_, [&] {
        registration = MakeRegistrationKey(FILES, {{CONTENT_TYPE_FILES, PERMISSION_ACTION_CREATE}});
        hash = test::ImportTestPicture(1);
        Write(FILES, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_PEND, Hashes{hash}}});
        Commit(FILES);
        Write(FILES, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_PETITION, Hashes{hash}, "admin"}});
        Commit(FILES);
    });
    LetPeriodPass();
    As(bob_, [&] {
        AddService(FILES, FILE_REPOSITORY, file_port_, registration);
        Synchronise(FILES);
        const Hash other = test::ImportTestPicture(2);
        Write(FILES, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_PEND, Hashes{test::ImportTestPicture(1), other}}});
        CheckCanUploadPending(client(), sync(), FILES);
        THREADUploadPending(client(), FILES);
        EXPECT_EQ(CountPending(FILES), 1) << "only the other went";
        EXPECT_FALSE(GetMedia(hash)->GetLocationsManager()->current.contains(FILES));
        EXPECT_THROW(CheckCanUploadPending(client(), sync(), FILES), VetoException);

        // Its upload will never come, so a deletion for good need not wait for it.
        const std::string name = hash.ToHex();
        const auto is_stored = [&] {
            return std::ranges::any_of(std::filesystem::recursive_directory_iterator(bob_.path() / "client_files"),
                                       [&](const auto& entry) { return entry.path().stem() == name; });
        };
        EXPECT_TRUE(is_stored());
        Write(COMBINED_LOCAL_FILE_SERVICE_KEY, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{hash}}});
        EXPECT_TRUE(test::WaitFor([&] { return !is_stored(); }));
    });
    As(alice_, [&] {
        Write(FILES, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_PEND, Hashes{hash}}});
        Commit(FILES);  // a moderator may
    });
}

TEST_F(RepositoryLife, AFullRepositoryStillGivesItsFiles) {
    Bytes registration;
    As(alice_, [&] {
        registration = MakeRegistrationKey(FILES, {{CONTENT_TYPE_FILES, PERMISSION_ACTION_CREATE}});
        const ServerAdministration admin(client(), ADMIN);
        const auto former = admin.GetServices();
        auto services = former;
        auto& files = *std::ranges::find(services, FILES, &server::ServerService::GetServiceKey);
        auto settings = std::get<4>(files->ToTuple());
        settings->Set("max_storage", std::optional<int64_t>(1));
        files = server::ServerService::GenerateService(FILES, FILE_REPOSITORY, "files", file_port_, settings);
        admin.SetServices(former, services);
    });
    As(bob_, [&] {
        AddService(FILES, FILE_REPOSITORY, file_port_, registration);
        Write(FILES, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_PEND, Hashes{test::ImportTestPicture(1)}}});
        EXPECT_THROW(THREADUploadPending(client(), FILES), InsufficientCredentialsException);
        EXPECT_TRUE(Repository(FILES).IsFunctional());
    });
}

TEST_F(RepositoryLife, AFileTakesOneRequestOfWhatItsSenderMaySend) {
    Bytes registration;
    As(alice_, [&] {
        auto rules = std::make_shared<BandwidthRules>();
        rules->AddRule(BANDWIDTH_TYPE_REQUESTS, std::nullopt, 6);
        registration = MakeRegistrationKey(FILES, {{CONTENT_TYPE_FILES, PERMISSION_ACTION_CREATE}}, rules);
    });
    As(bob_, [&] {
        AddService(FILES, FILE_REPOSITORY, file_port_, registration);
        Hashes files;
        for (int i = 0; i < 5; ++i) files.insert(test::ImportTestPicture(i));
        Write(FILES, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_PEND, files}});
        Commit(FILES);
        EXPECT_TRUE(Repository(FILES).IsFunctional());
    });
}

TEST_F(RepositoryLife, PairsThatAModeratorHasDeletedWaitInsteadOfVanishing) {
    const auto pend = [&](const std::string& good_tag) {
        Write(TAGS, {{CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, TagPairRow{"bad", good_tag}, "why"},
                     {CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_PEND, TagPairRow{"child", good_tag}, "why"}});
    };
    As(alice_, [&] {
        pend("good");
        Commit(TAGS);
        for (const ContentType type : {CONTENT_TYPE_TAG_SIBLINGS, CONTENT_TYPE_TAG_PARENTS}) {
            const std::string tag = type == CONTENT_TYPE_TAG_SIBLINGS ? "bad" : "child";
            Write(TAGS, {{type, CONTENT_UPDATE_PETITION, TagPairRow{tag, "good"}, "why"}});
        }
        Commit(TAGS);
    });
    LetPeriodPass();
    As(bob_, [&] {
        AddService(TAGS, TAG_REPOSITORY, tag_port_, tag_registration_);
        Synchronise(TAGS);
        pend("good");
        EXPECT_THROW(CheckCanUploadPending(client(), sync(), TAGS), VetoException);
        PendTag("sky", GenerateKey());
        CheckCanUploadPending(client(), sync(), TAGS);
        THREADUploadPending(client(), TAGS);
        EXPECT_EQ(CountPending(TAGS), 2) << "only the tag went";
    });
    As(alice_, [&] {
        pend("good");
        Commit(TAGS);  // a moderator may
    });
    LetPeriodPass();
    As(bob_, [&] {
        Synchronise(TAGS);
        EXPECT_EQ(CountPending(TAGS), 0);
    });
}

TEST_F(RepositoryLife, WhoseAccountHasExpiredIsToldWhatToDo) {
    Bytes registration;
    As(alice_, [&] {
        const ServerAdministration admin(client(), TAGS);
        registration =
            admin.GetRegistrationKeys(1, admin.GetAccountTypes().back()->GetAccountTypeKey(), GetNow() + 3600).at(0);
    });
    As(bob_, [&] {
        AddService(TAGS, TAG_REPOSITORY, tag_port_, registration);
        PendTag("sky", GenerateKey());
    });
    server_.AdvanceClock(7200);
    clock_.offset += 7200;
    As(bob_, [&] {
        try {
            CheckCanUploadPending(client(), sync(), TAGS);
            ADD_FAILURE();
        } catch (const VetoException& error) {
            EXPECT_THAT(error.what(), HasSubstr("ask the administrator for a new key"));
        }
        Repository(TAGS).SyncAccount();  // as happens each hour
        EXPECT_THAT(TakeShown(), testing::Contains(HasSubstr("ask the administrator for a new key")));
    });
}

TEST_F(RepositoryLife, ClientsThatAreKilledLoseNothing) {
    constexpr int NUM_TAGS = 30, NUM_KILLS = 4;
    std::vector<Hash> hashes(100);
    for (Hash& hash : hashes) hash = GenerateKey();
    std::vector<Hash> pictures;
    std::set<std::string> tags;
    for (int i = 0; i < NUM_TAGS; ++i) tags.insert("tag " + std::to_string(i));
    As(alice_, [&] {
        for (const std::string& tag : tags) {
            Write(TAGS,
                  {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_PEND, MappingRow{tag, {hashes.begin(), hashes.end()}}}});
        }
        for (int i = 0; i < 10; ++i) pictures.push_back(test::ImportTestPicture(i));
        Write(FILES, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_PEND, Hashes(pictures.begin(), pictures.end())}});
    });
    for (int i = 0; i < NUM_KILLS; ++i) {
        AsKilled(alice_, 0.05 + 0.3 * i, [&] {
            THREADUploadPending(client(), i % 2 == 0 ? TAGS : FILES);
            Sleep(100);
        });
    }
    As(alice_, [&] {
        Commit(TAGS);
        Commit(FILES);
    });
    LetPeriodPass();
    As(bob_, [&] {
        AddService(TAGS, TAG_REPOSITORY, tag_port_, tag_registration_);
        AddService(FILES, FILE_REPOSITORY, file_port_, file_registration_);
    });
    for (int i = 0; i < NUM_KILLS; ++i) {
        AsKilled(bob_, 0.02 + 0.1 * i, [&] {
            Synchronise(TAGS);
            Synchronise(FILES);
            Sleep(100);
        });
    }
    for (const auto* user : {&alice_, &bob_}) {
        As(*user, [&] {
            Synchronise(TAGS);
            Synchronise(FILES);
            for (const Hash& hash : hashes) EXPECT_TRUE(HasTags(hash, tags));
            for (const Hash& hash : pictures) {
                EXPECT_TRUE(GetMedia(hash)->GetLocationsManager()->current.contains(FILES));
            }
        });
    }
}

TEST_F(RepositoryLife, ClientsThatChangeTheSameContentAgree) {
    const Hash hash = GenerateKey();
    auto change_all = [&](ContentUpdateAction action, const std::string& good_tag) {
        Write(TAGS, {{CONTENT_TYPE_MAPPINGS, action, MappingRow{"sky", {hash}}, "why"},
                     {CONTENT_TYPE_TAG_SIBLINGS, action, TagPairRow{"bad", good_tag}, "why"},
                     {CONTENT_TYPE_TAG_PARENTS, action, TagPairRow{"child", "parent"}, "why"}});
    };
    auto expect_all = [&](const std::set<std::string>& tags, const StatusesToPairs& siblings,
                          const StatusesToPairs& parents) {
        Synchronise(TAGS);
        EXPECT_TRUE(HasTags(hash, tags));
        EXPECT_EQ(CountPending(TAGS), 0);
        EXPECT_EQ(client().db.Read(action::tag_siblings, TAGS)[TAGS], siblings);
        EXPECT_EQ(client().db.Read(action::tag_parents, TAGS)[TAGS], parents);
    };
    As(alice_, [&] {
        change_all(CONTENT_UPDATE_PEND, "good");
        Commit(TAGS);
    });
    As(bob_, [&] {
        AddService(TAGS, TAG_REPOSITORY, tag_port_, tag_registration_);
        change_all(CONTENT_UPDATE_PEND, "better");  // a tag has one sibling, and the server already knows it
        Commit(TAGS);
    });
    LetPeriodPass();
    for (const auto* user : {&alice_, &bob_}) {
        As(*user, [&] {
            expect_all({"sky"}, {{CONTENT_STATUS_CURRENT, {{"bad", "good"}}}},
                       {{CONTENT_STATUS_CURRENT, {{"child", "parent"}}}});
            change_all(CONTENT_UPDATE_PETITION, "good");
            if (user == &alice_) Commit(TAGS);  // Bob learns of it before he commits his own
        });
    }
    LetPeriodPass();
    for (const auto* user : {&alice_, &bob_}) {
        As(*user, [&] {
            expect_all({}, {{CONTENT_STATUS_DELETED, {{"bad", "good"}}}},
                       {{CONTENT_STATUS_DELETED, {{"child", "parent"}}}});
        });
    }
}

// A moderator and two members, whose proposals wait for the moderator.
class Disagreement : public RepositoryLife {
protected:
    Disagreement() {
        Bytes registrations[2];
        As(alice_, [&] {
            for (Bytes& registration : registrations) {
                registration = MakeRegistrationKey(TAGS, {{CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_CREATE},
                                                          {CONTENT_TYPE_TAG_SIBLINGS, PERMISSION_ACTION_PETITION},
                                                          {CONTENT_TYPE_TAG_PARENTS, PERMISSION_ACTION_PETITION}});
            }
        });
        As(bob_, [&] { AddService(TAGS, TAG_REPOSITORY, tag_port_, registrations[0]); });
        As(carol_, [&] { AddService(TAGS, TAG_REPOSITORY, tag_port_, registrations[1]); });
    }

    void Propose(ContentType type, ContentUpdateAction action, const std::string& first, const std::string& second) {
        Write(TAGS, {{type, action, TagPairRow{first, second}, "why"}});
    }
    void Tag(ContentUpdateAction action, const std::string& tag, const Hash& hash) {
        Write(TAGS, {{CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, {hash}}, "why"}});
    }

    // Decides on all petitions, in the order in which the page offers them.
    void Moderate(const std::function<bool()>& approves = [] { return true; }) {
        while (const auto type = GetBestPetitionType(FetchPetitionCounts(Repository(TAGS)), std::nullopt)) {
            const PetitionPtr petition = FetchPetition(Repository(TAGS), *type);
            PetitionContents approved, denied;
            for (const auto& content : petition->GetContents()) (approves() ? approved : denied).push_back(content);
            ProcessPetition(client(), Repository(TAGS), *petition, approved, denied);
        }
    }

    // What this client shows of the repository.
    std::vector<std::string> Describe(const std::vector<Hash>& hashes) {
        std::vector<std::string> lines;
        for (size_t i = 0; i < hashes.size(); ++i) {
            // A client knows no file that nobody ever tagged.
            for (const auto& media : client().db.Read(action::media_results, {hashes[i]}, false)) {
                for (const TagText& tag : media->GetTagsManager()->GetCurrent(TAGS)) {
                    lines.push_back(fmt::format("file {}: {}", i, tag.str()));
                }
            }
        }
        auto siblings = client().db.Read(action::tag_siblings, TAGS),
             parents = client().db.Read(action::tag_parents, TAGS);
        for (const auto& [bad, good] : siblings[TAGS][CONTENT_STATUS_CURRENT]) {
            lines.push_back(fmt::format("{} = {}", bad, good));
        }
        for (const auto& [child, parent] : parents[TAGS][CONTENT_STATUS_CURRENT]) {
            lines.push_back(fmt::format("{} > {}", child, parent));
        }
        std::ranges::sort(lines);
        return lines;
    }
    void ExpectAll(const std::vector<Hash>& hashes, const std::vector<std::string>& lines) {
        LetPeriodPass();
        for (const auto* user : {&alice_, &bob_, &carol_}) {
            As(*user, [&] {
                Synchronise(TAGS);
                EXPECT_TRUE(test::WaitFor([&] { return Describe(hashes) == lines; }))
                    << testing::PrintToString(Describe(hashes));
            });
        }
    }

    test::TemporaryFolder carol_;
};

TEST_F(Disagreement, WhatWasAgreedIsWhatEverybodyHas) {
    const std::vector<Hash> files = {GenerateKey(), GenerateKey()};
    As(alice_, [&] {
        Tag(CONTENT_UPDATE_PEND, "dog", files[0]);
        Tag(CONTENT_UPDATE_PEND, "hound", files[1]);
        Propose(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, "dog", "animal:dog");
        Propose(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, "hound", "dog");
        Commit(TAGS);
    });
    ExpectAll(files, {"dog = animal:dog", "file 0: dog", "file 1: hound", "hound = dog"});

    // One corrects a sibling, and the other proposes what is denied.
    As(bob_, [&] {
        Propose(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PETITION, "dog", "animal:dog");
        Propose(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, "dog", "pet:dog");
        Propose(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_PEND, "dog", "furry");
        Commit(TAGS);
    });
    As(alice_, [&] { Moderate(); });
    As(carol_, [&] {
        Propose(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, "dog", "wolf");
        Propose(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, "cat", "wolf");
        Tag(CONTENT_UPDATE_PETITION, "hound", files[1]);
        Commit(TAGS);
    });
    As(alice_, [&] { Moderate([] { return false; }); });
    // Only the file that has the child itself gets the parent.
    ExpectAll(files, {"dog = pet:dog", "dog > furry", "file 0: dog", "file 0: furry", "file 1: hound", "hound = dog"});

    As(alice_, [&] {
        Tag(CONTENT_UPDATE_PETITION, "dog", files[0]);
        Commit(TAGS);
    });
    ExpectAll(files, {"dog = pet:dog", "dog > furry", "file 0: furry", "file 1: hound", "hound = dog"});
    As(bob_, [&] {
        Tag(CONTENT_UPDATE_PEND, "dog", files[0]);
        EXPECT_THROW(CheckCanUploadPending(client(), sync(), TAGS), VetoException);
        Tag(CONTENT_UPDATE_PEND, "cat", files[0]);
        CheckCanUploadPending(client(), sync(), TAGS);
        THREADUploadPending(client(), TAGS);
        EXPECT_EQ(CountPending(TAGS), 1) << "a moderator has deleted the other";
    });
    As(alice_, [&] {
        Tag(CONTENT_UPDATE_PEND, "dog", files[0]);
        Commit(TAGS);
    });
    ExpectAll(files, {"dog = pet:dog", "dog > furry", "file 0: cat", "file 0: dog", "file 0: furry", "file 1: hound",
                      "hound = dog"});
}

TEST_F(Disagreement, WhoLosesTheRightToModerateDecidesNothing) {
    const auto let_users = [&](PermissionAction action) {
        As(alice_, [&] { ChangePermissions(TAGS, {{CONTENT_TYPE_TAG_PARENTS, action}}); });
    };
    As(bob_, [&] {
        Propose(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_PEND, "dog", "furry");
        Commit(TAGS);
    });
    let_users(PERMISSION_ACTION_OVERRULE);
    PetitionPtr petition;
    As(carol_, [&] { petition = FetchPetition(Repository(TAGS), {CONTENT_TYPE_TAG_PARENTS, CONTENT_STATUS_PENDING}); });
    let_users(PERMISSION_ACTION_PETITION);
    As(carol_, [&] {
        EXPECT_THROW(ProcessPetition(client(), Repository(TAGS), *petition, petition->GetContents(), {}),
                     VetoException);
        EXPECT_THAT(Describe({}), IsEmpty());
    });
}

TEST_F(Disagreement, WhoLosesARightDuringAnUploadKeepsWhatTheServerDropped) {
    const Hash file = GenerateKey();
    As(alice_, [&] { ChangePermissions(TAGS, {{CONTENT_TYPE_TAG_SIBLINGS, PERMISSION_ACTION_CREATE}}); });
    As(bob_, [&] {
        Tag(CONTENT_UPDATE_PEND, "dog", file);
        Propose(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, "hound", "dog");
        THREADUploadPending(client(), TAGS);  // knows the former rights only
        EXPECT_EQ(CountPending(TAGS), 1);
    });
    ExpectAll({file}, {"hound = dog"});
}

using RandomDisagreement = Disagreement;

TEST_F(RandomDisagreement, AllShowTheSameWhateverTheyDo) {
    constexpr int NUM_UPDATES = 3;
    std::mt19937 random(test::GetRunSeed() + 3);
    const auto roll = [&](int sides) { return std::uniform_int_distribution(0, sides - 1)(random); };
    const auto get_tag = [&] { return std::string(1, static_cast<char>('a' + roll(4))); };
    const std::vector<Hash> files = {GenerateKey(), GenerateKey(), GenerateKey()};
    const auto act = [&] {
        for (int i = 0; i < 8; ++i) {
            const auto action = roll(3) == 0 ? CONTENT_UPDATE_PETITION : CONTENT_UPDATE_PEND;
            const std::string tag = get_tag(), other = get_tag();
            const int kind = roll(4);
            if (kind < 2) {
                Tag(action, tag, files[static_cast<size_t>(roll(3))]);
            } else if (tag != other) {
                Propose(kind == 2 ? CONTENT_TYPE_TAG_SIBLINGS : CONTENT_TYPE_TAG_PARENTS, action, tag, other);
            }
            if (roll(3) == 0) THREADUploadPending(client(), TAGS);
        }
        THREADUploadPending(client(), TAGS);
        client().db.WriteSynchronous(action::delete_pending, TAGS);  // what a moderator has deleted before
    };
    for (int i = 0; i < NUM_UPDATES; ++i) {
        std::vector<const test::TemporaryFolder*> users = {&alice_, &bob_, &carol_};
        std::ranges::shuffle(users, random);
        for (const auto* user : users) As(*user, act);
        std::vector<std::string> lines;
        As(alice_, [&] { Moderate([&] { return roll(2) == 0; }); });
        LetPeriodPass();
        As(alice_, [&] {
            Synchronise(TAGS);
            lines = Describe(files);
        });
        ExpectAll(files, lines);
        if (HasFailure()) return;
    }
}

TEST_F(RepositoryLife, AServerThatWentBackToABackupGivesNobodyWrongTags) {
    const Hash hash = GenerateKey();
    auto commit_tag = [&](const std::string& tag) {
        As(alice_, [&] {
            PendTag(tag, hash);
            Commit(TAGS);
        });
        LetPeriodPass();
    };
    As(bob_, [&] { AddService(TAGS, TAG_REPOSITORY, tag_port_, tag_registration_); });
    server_.Stop();
    test::TemporaryFolder backup;
    std::filesystem::copy(server_folder_.path(), backup.path(), std::filesystem::copy_options::recursive);
    server_.Start({tag_port_, file_port_});
    commit_tag("lost");
    As(bob_, [&] {
        Synchronise(TAGS);
        EXPECT_TRUE(HasTags(hash, {"lost"}));

        // Another order of an update's files means nothing.
        const auto metadata = Repository(TAGS).GetMetadata();
        repository::Metadata reversed;
        for (const auto& [index, begin, end] : metadata->GetUpdateIndicesAndTimes()) {
            auto files = metadata->GetUpdateHashes(index);
            std::ranges::reverse(files);
            reversed.AppendUpdate(files, begin, end, 1);
        }
        metadata->UpdateFromSlice(reversed);
        sync().SyncRemote(TAGS);
        EXPECT_FALSE(Repository(TAGS).IsPaused());

        PendTag("mine", hash);
        Write(TAGS, {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_PETITION, MappingRow{"lost", {hash}}, "it is wrong"},
                     {CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_PEND, TagPairRow{"mine", "ours"}, "it is so"}});
    });

    server_.Stop();
    std::filesystem::remove_all(server_folder_.path());
    std::filesystem::copy(backup.path(), server_folder_.path(), std::filesystem::copy_options::recursive);
    server_.Start({tag_port_, file_port_});
    commit_tag("new");  // the server gives it the id that "lost" had
    As(bob_, [&] {
        Synchronise(TAGS);
        EXPECT_THAT(TakeShown(), ElementsAre(HasSubstr("gone back to an older backup")));
        EXPECT_TRUE(Repository(TAGS).IsPaused());
        EXPECT_TRUE(HasTags(hash, {"lost"}));

        sync().Reset(TAGS);
        Repository(TAGS).SyncAccount();  // as is tried each hour, in vain while it is paused
        Repository(TAGS).PausePlay();
        EXPECT_TRUE(test::WaitFor([&] { return Repository(TAGS).CanSyncDownload(); }));
        Synchronise(TAGS);
        EXPECT_TRUE(HasTags(hash, {"new"}));
        EXPECT_EQ(CountPending(TAGS), 3);
        Commit(TAGS);
    });
}

TEST_F(RepositoryLife, AResetForgetsWhatOnlyThisClientStillHas) {
    const Hash hash = GenerateKey();
    auto commit_tag = [&](const std::string& tag) {
        PendTag(tag, hash);
        Commit(TAGS);
    };
    As(alice_, [&] { commit_tag("old"); });
    LetPeriodPass();
    As(bob_, [&] {
        AddService(TAGS, TAG_REPOSITORY, tag_port_, tag_registration_);
        Synchronise(TAGS);
    });
    server_.Stop();
    test::TemporaryFolder backup;
    std::filesystem::copy(server_folder_.path(), backup.path(), std::filesystem::copy_options::recursive);
    server_.Start({tag_port_, file_port_});
    As(bob_, [&] { commit_tag("lost"); });
    server_.Stop();
    std::filesystem::remove_all(server_folder_.path());
    std::filesystem::copy(backup.path(), server_folder_.path(), std::filesystem::copy_options::recursive);
    server_.Start({tag_port_, file_port_});

    As(alice_, [&] { commit_tag("new"); });
    LetPeriodPass();
    As(bob_, [&] {
        Synchronise(TAGS);
        EXPECT_TRUE(HasTags(hash, {"old", "lost", "new"}));
        sync().Reset(TAGS);
        Repository(TAGS).SyncAccount(true);
        Synchronise(TAGS);
        EXPECT_TRUE(HasTags(hash, {"old", "new"}));
    });
}

TEST(RepositoryRules, PetitionsAreSentInWeightedChunks) {
    using repository::Content;
    auto sizes = [](const PetitionContents& contents) {
        std::vector<size_t> result;
        for (const auto& chunk : ChunkPetitionContents(contents)) result.push_back(chunk.size());
        return result;
    };
    const auto sibling = std::make_shared<Content>(CONTENT_TYPE_TAG_SIBLINGS, Content::TagPair{"a", "b"});
    EXPECT_THAT(sizes(PetitionContents(10, sibling)), ElementsAre(10));
    EXPECT_THAT(sizes(PetitionContents(20, sibling)), ElementsAre(11, 9));
    EXPECT_THAT(sizes({std::make_shared<Content>(CONTENT_TYPE_MAPPINGS,
                                                 Content::Mappings{"a", std::vector<Hash>(250, GenerateKey())})}),
                ElementsAre(1, 1, 1));
}

TEST(RepositoryRules, ReplacementsOfAccountTypesCollapse) {
    const Bytes a("a"), b("b"), c("c");
    EXPECT_EQ(CollapseReplacements({{a, b}, {b, c}}), (std::map<Bytes, Bytes>{{a, c}, {b, c}}));
    EXPECT_THROW(CollapseReplacements({{a, b}, {b, a}}), DataMissing);
}

}  // namespace
}  // namespace tarvel::client
