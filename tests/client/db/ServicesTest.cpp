#include <set>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/services/ServiceRemote.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Keys.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

class Services : public ClientDatabase {
protected:
    std::vector<ServicePtr> Get() { return db_->Read(action::services, {}); }

    std::set<std::string> GetTableNames() {
        std::set<std::string> names;
        Run([&](TestDB& db) {
            for (const char* schema : {"main", "external_caches", "external_mappings", "external_master"}) {
                names.merge(
                    db.db_.QuerySet<std::string>(std::string("SELECT name FROM ") + schema + ".sqlite_master;"));
            }
        });
        return names;
    }
};

TEST_F(Services, ComeAndGoWithAllTheyHave) {
    AddFiles(1, 3);
    std::set<std::string> tables = GetTableNames();
    AddService(TAG_REPOSITORY, "my tags");
    ServiceId tags = Ask<ServiceId>("SELECT service_id FROM services WHERE name GLOB 'my tags[0-9]*';");
    ASSERT_EQ(11, tags);
    // Files that were there before are known to its caches.
    EXPECT_EQ(3, Ask<int>("SELECT count(*) FROM specific_files_cache_2_11;"));
    AddService(FILE_REPOSITORY, "files");
    std::set<std::string> more_tables = GetTableNames();
    for (const char* name : {"specific_ac_cache_12_5", "specific_ac_cache_12_11", "repository_hash_id_map_12",
                             "repository_updates_11", "pending_mappings_11", "combined_files_ac_cache_11"}) {
        EXPECT_TRUE(more_tables.contains(name)) << name;
    }
    Execute("INSERT INTO service_info VALUES (11, 3, 7), (5, 3, 8);");
    Execute("INSERT INTO tag_siblings VALUES (11, 1, 2, 0);");
    Execute("INSERT INTO current_files VALUES (12, 1, 1);");

    auto services = Get();
    services.resize(10);
    services[4]->SetName("new name");
    db_->WriteSynchronous(action::update_services, services);
    EXPECT_EQ(tables, GetTableNames());
    EXPECT_EQ(8, Ask<int>("SELECT sum(info) FROM service_info;"));
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM tag_siblings;"));
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM current_files WHERE service_id = 12;"));
    EXPECT_EQ("new name", Get()[4]->GetName());
    EXPECT_EQ(0, Ask<int>("PRAGMA foreign_keys;"));

    AddService(LOCAL_TAG, "other");
    EXPECT_EQ(13, Ask<int>("SELECT max(service_id) FROM services;"));
}

TEST_F(Services, FailedChangeLeavesEverythingAsItWas) {
    std::set<std::string> tables = GetTableNames();
    EXPECT_THROW(Run([&](TestDB& db) {
                     db.services_.WithForeignKeys([&] {
                         db.services_.Delete(5);
                         throw DataMissing("something else");
                     });
                 }),
                 DBException);
    EXPECT_EQ(10u, Get().size());
    EXPECT_EQ(tables, GetTableNames());
    EXPECT_EQ(0, Ask<int>("PRAGMA foreign_keys;"));
}

TEST_F(Services, SettingsAreSavedAsTheyAreAtThatMoment) {
    ServiceKey service_key = AddService(LOCAL_RATING_NUMERICAL, "stars");
    ServicePtr stars = Get().back();
    stars->SetDirty();
    db_->WriteSynchronous(action::dirty_services, {stars});
    EXPECT_FALSE(stars->IsDirty());
    Open();
    EXPECT_EQ(5, Get().back()->GetSerialisableDictionary()->Get<int>("num_stars"));
}

TEST_F(Services, FollowWhatAnAdministratorChangesOnTheServer) {
    ServiceKey admin = AddService(SERVER_ADMIN, "server");
    ServiceKey old_tags = AddService(TAG_REPOSITORY, "tags");
    ServiceKey old_files = AddService(FILE_REPOSITORY, "files");
    auto get = [&](const std::string& name) {
        auto services = Get();
        auto found = std::ranges::find(services, name, &Service::GetName);
        return found == services.end() ? nullptr : std::dynamic_pointer_cast<ServiceRemote>(*found);
    };
    get("server")->SetCredentials({"example.org", 45870, Bytes("admin")});
    get("tags")->SetCredentials({"other.org", 1, Bytes("key")});

    auto on_server = [](const ServiceKey& service_key, const char* name, int port) {
        return server::ServerService::GenerateService(service_key, TAG_REPOSITORY, name, port);
    };
    ServiceKey new_key = GenerateKey();
    db_->WriteSynchronous(action::update_server_services, admin,
                          {.services = {on_server(old_tags, "tags", 45871), on_server(new_key, "new", 45872),
                                        on_server(GenerateKey(), "somebody else's", 45873)},
                           .access_keys = {{new_key, Bytes("new key")}},
                           .deleted = {old_files, GenerateKey()}});
    Open();
    EXPECT_EQ(13u, Get().size());
    EXPECT_EQ(nullptr, get("files"));
    EXPECT_EQ(repository::Credentials("other.org", 45871, Bytes("key")), get("tags")->GetCredentials());
    EXPECT_EQ(repository::Credentials("example.org", 45872, Bytes("new key")), get("new")->GetCredentials());
}

TEST_F(Services, PendingContentCanBeDropped) {
    ServiceKey tags = AddService(TAG_REPOSITORY, "tags");
    ServiceKey files = AddService(FILE_REPOSITORY, "files");
    auto hash_ids = AddFiles(1, 3);
    Run([&](TestDB& db) {
        MappingsChanges changes;
        changes.add = {{1, hash_ids}};
        changes.pend = {{2, hash_ids}, {3, {hash_ids[0]}}};
        changes.petition = {{1, {hash_ids[1]}, 1}};
        db.mappings_.UpdateMappings(11, changes);
    });
    Execute("INSERT INTO tag_sibling_petitions VALUES (11, 1, 2, 1, 1);");
    Execute("INSERT INTO file_transfers VALUES (12, 1);");
    db_->WriteSynchronous(action::delete_pending, tags);
    EXPECT_EQ(3, Ask<int>("SELECT count(*) FROM current_mappings_11;"));
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM pending_mappings_11;"));
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM petitioned_mappings_11;"));
    EXPECT_EQ(0, Ask<int>("SELECT sum(pending_count) FROM combined_files_ac_cache_11;"));
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM tag_sibling_petitions;"));
    EXPECT_EQ(1, Ask<int>("SELECT count(*) FROM file_transfers;"));
    db_->WriteSynchronous(action::delete_pending, files);
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM file_transfers;"));
}

TEST_F(Services, CountsAreMadeOnceAndThenKept) {
    using Counts = std::map<ServiceInfo, int64_t>;
    Counts none = {{SERVICE_INFO_NUM_FILES, 0},
                   {SERVICE_INFO_NUM_VIEWABLE_FILES, 0},
                   {SERVICE_INFO_TOTAL_SIZE, 0},
                   {SERVICE_INFO_NUM_DELETED_FILES, 0}};
    EXPECT_EQ(none, db_->Read(action::service_info, COMBINED_LOCAL_FILE_SERVICE_KEY));
    Run([](TestDB& db) { db.counters_.Add(2, SERVICE_INFO_NUM_FILES, 100); });  // not kept yet
    AddFiles(1, 3);
    EXPECT_EQ(3, db_->Read(action::service_info, COMBINED_LOCAL_FILE_SERVICE_KEY)[SERVICE_INFO_NUM_FILES]);
    EXPECT_EQ(
        (Counts{{SERVICE_INFO_NUM_FILES, 3}, {SERVICE_INFO_NUM_VIEWABLE_FILES, 3}, {SERVICE_INFO_TOTAL_SIZE, 3000}}),
        db_->Read(action::service_info, LOCAL_FILE_SERVICE_KEY));

    ServiceKey repository = AddService(FILE_REPOSITORY, "files");
    for (int i = 0; i < 2; ++i) {
        Execute("INSERT INTO file_transfers VALUES (11, " + std::to_string(i) + ");");
        Run([&](TestDB& db) {
            EXPECT_EQ(i + 1, db.counters_.Get(11, {SERVICE_INFO_NUM_PENDING_FILES})[SERVICE_INFO_NUM_PENDING_FILES]);
        });
    }
    db_->WriteSynchronous(action::delete_service_info);
    EXPECT_EQ(3, db_->Read(action::service_info, COMBINED_LOCAL_FILE_SERVICE_KEY)[SERVICE_INFO_NUM_VIEWABLE_FILES]);
}

TEST_F(Services, DirectoriesOfIPFS) {
    ServiceKey ipfs = AddService(IPFS, "ipfs");
    auto hash_ids = AddFiles(1, 3);
    Run([&](TestDB& db) {
        db.directories_.SetServiceDirectory(11, hash_ids, "Qm", "old");
        db.directories_.SetServiceDirectory(11, {hash_ids[1]}, "Qm", "note");
        db.directories_.SetServiceFilename(11, hash_ids[0], "QmB");
        db.directories_.SetServiceFilename(11, hash_ids[1], "QmA");
    });
    auto directories = db_->Read(action::service_directories, ipfs);
    ASSERT_EQ(1u, directories.size());
    EXPECT_EQ(1000, directories[0].total_size);
    EXPECT_EQ("note", directories[0].note);
    EXPECT_EQ(std::vector{MakeHash(2)}, db_->Read(action::service_directory, ipfs, "Qm"));
    EXPECT_EQ((std::vector<std::string>{"QmA", "QmB"}),
              db_->Read(action::service_filenames, ipfs, {MakeHash(1), MakeHash(2), MakeHash(99)}));
    EXPECT_EQ(3, Ask<int>("SELECT count(*) FROM hashes;"));
}

}  // namespace
}  // namespace tarvel::client
