#include <fstream>
#include <sqlite3.h>

#include <gmock/gmock.h>

#include "client/controller/Boot.h"
#include "client/controller/ManagerVersionSteps.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/services/ServiceRepository.h"
#include "client/core/stored/Booru.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/serialisation/SerialisableDictionary.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

class OlderLibrary : public ClientDatabase {
protected:
    OlderLibrary() { RegisterClientObjects(); }

    // Starts the database as the client does, and opens it again for the test. Returns the initial messages.
    std::vector<std::string> Update() {
        Close();
        std::vector<std::string> messages;
        {
            DB db(publisher_, workers_, folder_.path(), &updating_client_, {.update_wait = 0});
            db.Start();
            messages = db.GetInitialMessages();
        }
        Open();
        EXPECT_EQ(Ask<int>("SELECT version FROM version;"), SOFTWARE_VERSION);
        return messages;
    }

    // Every table with its columns, and every index.
    std::set<std::string> DescribeSchema() {
        std::set<std::string> schema;
        Run([&](TestDB& db) {
            for (const char* file : {"main", "external_caches"}) {
                schema.merge(db.db_.QuerySet<std::string>(
                    fmt::format("SELECT m.name || ' ' || ifnull(c.name, '') FROM {}.sqlite_master AS m LEFT JOIN "
                                "pragma_table_info(m.name) AS c WHERE m.name NOT GLOB 'sqlite_*';",
                                file)));
            }
        });
        std::erase_if(schema,
                      [](const auto& line) { return line.starts_with("specific_") || line.starts_with("combined_"); });
        return schema;
    }

    void ExecuteAll(std::initializer_list<std::string> statements) {
        for (const std::string& sql : statements) Execute(sql);
    }
    template <class Object>
    std::shared_ptr<Object> Load() {
        return ExpectSerialisable<Object>(db_->Read(action::serialisable, Object::SERIALISABLE_TYPE));
    }
    void Store(const SerialisableBase& object) {
        db_->WriteSynchronous(action::write_serialisable, StoredObject::From(object));
    }
    void StoreRepositoryRule(int64_t bytes_a_day) {
        NetworkBandwidthManager bandwidth;
        bandwidth.SetRules(repositories_, BandwidthRules({{BANDWIDTH_TYPE_DATA, 86400, bytes_a_day}}));
        Store(bandwidth);
    }
    int64_t LoadRepositoryRule() {
        return Load<NetworkBandwidthManager>()->GetRules(repositories_)->GetRules().at(0).max_allowed;
    }

    struct UpdatingClient : RunningClient {
        void ShowMessageAndWait(const std::string& text) override { boxes.push_back(text); }
        bool AskYesNo(const std::string& title, const std::string&, const std::string&, const std::string&) override {
            boxes.push_back(title);
            return true;
        }
        void UpdateManagers(const VersionStep& step) override { UpdateStoredManagers(step); }
        std::vector<std::string> boxes;
    } updating_client_;
    const NetworkContext repositories_{NETWORK_CONTEXT_TARVEL};
};

// Whether its last update was cut short by a full disk, after which its files are not from the same moment.
class Version319 : public OlderLibrary, public testing::WithParamInterface<bool> {};

TEST_P(Version319, KeepsEverything) {
    const auto schema_of_today = DescribeSchema();
    const auto ids = AddFiles(1, 7);
    WriteContentUpdatesSynchronous(*db_,
                                   {{DEFAULT_LOCAL_TAG_SERVICE_KEY,
                                     {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"cat", {MakeHash(1)}}}}}});
    Store(NetworkDomainManager());
    StoreRepositoryRule(64 << 20);
    ClientOptions options;
    options.SetString("main_gui_title", "mine");
    options.SetInteger("duplicate_comparison_score_older", 99);
    StoredObject stored = StoredObject::From(options);
    auto families = ExpectSerialisable<SerialisableDictionary>(CreateFromSerialisableTuple(stored.info));
    families->Set("client_files_locations_ideal_weights", ParseJson(R"([["client_files", 2], ["elsewhere", 1]])"));
    stored.info = families->GetSerialisableTuple();
    db_->WriteSynchronous(action::write_serialisable, stored);
    YamlValue legacy = db_->Read(action::options);
    legacy.Set("default_collect", std::vector{std::pair<std::string, std::string>("namespace", "series")});
    db_->WriteSynchronous(action::save_options, legacy);
    const Booru booru("mybooru", "https://booru.example.com/s?tags=%tags%&page=%index%", "+", true, "thumb", "image",
                      {}, {});
    Run([&](TestDB& db) {
        db.db_.Execute("INSERT INTO yaml_dumps VALUES (1, 'mybooru', ?);", DumpYaml(booru.ToYaml()));
    });
    for (const char* prefix : {"r00", "r01"}) {
        std::filesystem::create_directories(folder_ / "client_files" / prefix);
        std::ofstream(folder_ / "client_files" / prefix / (MakeHash(1).ToHex() + ".thumbnail.resized")) << "x";
    }
    const std::filesystem::path recording = folder_ / "client_files/rec/holidays.mp4";
    std::filesystem::create_directories(recording.parent_path());
    std::ofstream(recording) << "x";

    for (const char* table :
         {"last_shutdown_work_time", "file_viewing_stats", "ideal_client_files_locations",
          "ideal_thumbnail_override_location", "local_file_deletion_reasons", "local_tags_cache",
          "file_maintenance_jobs", "duplicate_files", "duplicate_file_members", "alternate_file_groups",
          "alternate_file_group_members", "duplicate_false_positives", "potential_duplicate_pairs",
          "confirmed_alternate_pairs", "file_modified_timestamps", "json_dumps_named"}) {
        Execute(fmt::format("DROP TABLE {};", table));
    }
    ExecuteAll({
        "UPDATE version SET version = 319;",
        "CREATE TABLE tarvel_sessions (service_id INTEGER);",
        ("CREATE TABLE json_dumps_named (dump_type INTEGER, dump_name TEXT, version INTEGER, dump BLOB_BYTES, PRIMARY "
         "KEY (dump_type, dump_name));"),
        "INSERT INTO json_dumps_named VALUES (2, 'my keys', 2, CAST('[]' AS BLOB));",
        "ALTER TABLE files_info DROP COLUMN has_audio;",
        fmt::format("UPDATE files_info SET mime = {} WHERE hash_id = {};", int{AUDIO_MP3}, ids[6]),
        "DELETE FROM services WHERE name = 'client api';",
        "UPDATE services SET name = 'local tags' WHERE name = 'my tags';",
        "INSERT INTO client_files_locations VALUES ('r00', 'client_files');",
        "CREATE TABLE external_caches.shape_maintenance_phash_regen (hash_id INTEGER PRIMARY KEY);",
        ("CREATE TABLE external_caches.duplicate_pairs (smaller_hash_id INTEGER, larger_hash_id INTEGER, "
         "duplicate_type INTEGER);"),
        fmt::format("INSERT INTO duplicate_pairs VALUES ({0}, {1}, 6), ({1}, {2}, 3), ({0}, {3}, 1), ({4}, {5}, 0);",
                    ids[0], ids[1], ids[2], ids[3], ids[4], ids[5]),
    });

    if (GetParam()) {
        Close();
        sqlite3* caches = nullptr;
        sqlite3_open((folder_ / "client.caches.db").c_str(), &caches);
        EXPECT_EQ(SQLITE_OK, sqlite3_exec(caches, "PRAGMA user_version = 1000000;", nullptr, nullptr, nullptr));
        sqlite3_close(caches);
    }

    EXPECT_THAT(Update(), ElementsAre(StartsWith("The final big step")));
    if (GetParam()) {
        ASSERT_THAT(updating_client_.boxes, Not(IsEmpty()));
        EXPECT_THAT(updating_client_.boxes.front(), HasSubstr("not from the same moment"));
        updating_client_.boxes.erase(updating_client_.boxes.begin());
    }
    EXPECT_THAT(updating_client_.boxes,
                ElementsAre(HasSubstr("significantly later"), HasSubstr("one thumbnail per file"),
                            HasSubstr("1 of the old resized")));
    EXPECT_EQ(DescribeSchema(), schema_of_today);
    EXPECT_FALSE(std::filesystem::exists(folder_ / "client_files/r00") ||
                 std::filesystem::exists(folder_ / "client_files/r01"));
    EXPECT_TRUE(std::filesystem::exists(recording));

    const auto media = db_->Read(action::media_results, {MakeHash(1), MakeHash(7)}, true);
    EXPECT_THAT(media.at(0)->GetTagsManager()->GetCurrent(DEFAULT_LOCAL_TAG_SERVICE_KEY), ElementsAre("cat"));
    EXPECT_FALSE(media.at(0)->HasAudio());
    EXPECT_TRUE(media.at(1)->HasAudio());
    const std::pair<std::string, int64_t> counts[] = {
        {"local_tags_cache WHERE tag = 'cat'", 1},
        {"services WHERE name IN ('my tags', 'client api')", 2},
        {"json_dumps_named WHERE timestamp > 0", 1},
        {fmt::format("duplicate_file_members JOIN duplicate_files USING (media_id) WHERE king_hash_id = {}", ids[1]),
         2},
        {"confirmed_alternate_pairs", 1},
        {"duplicate_false_positives", 1},
        {"potential_duplicate_pairs", 1},
        {fmt::format("file_maintenance_jobs WHERE job_type = {}",
                     int{REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP}),
         7},
    };
    for (const auto& [rows, count] : counts) EXPECT_EQ(Ask<int64_t>("SELECT count(*) FROM " + rows), count) << rows;

    EXPECT_EQ(db_->Read(action::ideal_client_files_locations).weights.at(folder_ / "client_files"), 2);
    const auto updated = Load<ClientOptions>();
    EXPECT_EQ(updated->GetString("main_gui_title"), "mine");
    EXPECT_EQ(updated->GetInteger("duplicate_comparison_score_older"), 4);
    EXPECT_THAT(updated->GetDefaultCollect()->namespaces, ElementsAre("series"));
    EXPECT_TRUE(
        Load<NetworkDomainManager>()->GetGUG({{}, "zzz - auto-generated from legacy booru system - mybooru search"}));
    EXPECT_EQ(LoadRepositoryRule(), 512 << 20);
}

INSTANTIATE_TEST_SUITE_P(AfterAFullDisk, Version319, testing::Bool());

TEST_F(OlderLibrary, MeasuresItsFilmsAnew) {
    FileInfoManager film = MakeFileInfo();
    film.mime = VIDEO_MKV;
    AddFiles(1, 2);
    AddFiles(3, 1, film);
    ExecuteAll({"DELETE FROM file_maintenance_jobs;", "UPDATE version SET version = 370;"});
    EXPECT_THAT(Update(), IsEmpty());
    EXPECT_EQ(Ask<int64_t>("SELECT count(*) FROM file_maintenance_jobs;"), 1);
}

TEST_F(OlderLibrary, GetsTheDownloadersOfToday) {
    const std::string search = "https://openverse.org/search/?q=fog";
    NetworkDomainManager domains;
    auto outdated = std::make_shared<URLClass>("openverse search page");
    outdated->netloc = "old.example.com";
    domains.AddURLClasses({outdated});
    Store(domains);
    const NetworkContext site = NetworkContext::STATICGenerateForDomain("openverse.org");
    Store(NetworkBandwidthManager());
    Execute("UPDATE version SET version = 370;");
    EXPECT_THAT(Update(), IsEmpty());
    EXPECT_EQ(Load<NetworkDomainManager>()->GetURLParseCapability(search).match_name, outdated->GetName());
    EXPECT_TRUE(Load<NetworkDomainManager>()->GetURLParseCapability(search).can_parse);
    EXPECT_TRUE(Load<NetworkBandwidthManager>()->HasRules(site));
}

TEST_F(OlderLibrary, FollowsThePublicRepositoryAndSurvivesADamagedManager) {
    setenv("TARVEL_PUBLIC_TAG_REPOSITORY_OLD_HOST", "old.example.com", 1);
    setenv("TARVEL_PUBLIC_TAG_REPOSITORY_HOST", "new.example.com", 1);
    AddService(TAG_REPOSITORY, "tags");
    AddService(FILE_REPOSITORY, "files");
    const auto find = [this](ServiceType type) {
        return std::static_pointer_cast<ServiceRepository>(db_->Read(action::services, {type}).at(0));
    };
    find(TAG_REPOSITORY)->SetCredentials({"old.example.com", 45871});
    find(FILE_REPOSITORY)->SetCredentials({"old.example.com", 45872});
    db_->WriteSynchronous(action::dirty_services, {find(TAG_REPOSITORY), find(FILE_REPOSITORY)});
    StoreRepositoryRule(1000);
    ExecuteAll(
        {"UPDATE version SET version = 364;", fmt::format("INSERT INTO json_dumps VALUES ({}, 6, CAST('[1]' AS BLOB));",
                                                          int{SERIALISABLE_TYPE_NETWORK_DOMAIN_MANAGER})});

    EXPECT_THAT(Update(), ElementsAre(HasSubstr("update some parsers failed!"),
                                      HasSubstr("add http headers for Wikimedia failed!"),
                                      HasSubstr("update some url classes and parsers failed!")));
    EXPECT_THAT(updating_client_.boxes, ElementsAre("The public tag repository has moved!"));
    EXPECT_EQ(find(TAG_REPOSITORY)->GetCredentials().GetAddress().first, "new.example.com");
    EXPECT_FALSE(find(TAG_REPOSITORY)->IsPaused());
    EXPECT_TRUE(find(FILE_REPOSITORY)->IsPaused());
    EXPECT_EQ(LoadRepositoryRule(), 1000);
}

}  // namespace
}  // namespace tarvel::client
