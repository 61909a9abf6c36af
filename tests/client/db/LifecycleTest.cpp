#include <csignal>
#include <fstream>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/media/db_actions/ImportedFile.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/model/Keys.h"
#include "foundation/runtime/database/DatabaseMaintenance.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;

class Lifecycle : public ClientDatabase {
protected:
    // What the user is told when the program starts the next time.
    std::vector<std::string> Reopen() {
        test::ShownErrors shown;
        Open();
        return shown.Get();
    }
    void Change(const ServiceKey& service_key, const ContentUpdate& update) {
        ServiceKeysToContentUpdates updates{{service_key, {update}}};
        db_->WriteSynchronous(action::content_updates, std::make_shared<const ServiceKeysToContentUpdates>(updates),
                              true);
    }
    void Tag(const std::string& tag, const Hashes& hashes, ContentUpdateAction action = CONTENT_UPDATE_ADD) {
        Change(DEFAULT_LOCAL_TAG_SERVICE_KEY, {CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, hashes}});
    }
    int64_t CountMappings() {
        return db_->Read(action::service_info, DEFAULT_LOCAL_TAG_SERVICE_KEY)[SERVICE_INFO_NUM_MAPPINGS];
    }
};

TEST_F(Lifecycle, NewDatabaseKeepsItsFilesInOneFolder) {
    EXPECT_EQ(512, Ask<int>("SELECT count(*) FROM client_files_locations WHERE location = 'client_files';"));
    EXPECT_EQ(256, Ask<int>("SELECT count(DISTINCT prefix) FROM client_files_locations WHERE prefix GLOB "
                            "'t[0-9a-f][0-9a-f]';"));
    EXPECT_EQ("client_files", Ask<std::string>("SELECT location FROM ideal_client_files_locations WHERE weight = 1;"));
    EXPECT_TRUE(std::filesystem::is_directory(folder_ / "client_files"));
    const auto expect_private_files = [this] {
        for (const char* name : {"client.db", "client.db-wal", "client.master.db", "client.temp.db"})
            EXPECT_EQ(std::filesystem::perms(0600), std::filesystem::status(folder_ / name).permissions()) << name;
    };
    expect_private_files();
    std::filesystem::permissions(folder_ / "client.db", std::filesystem::perms(0644));  // as a USB stick gives them
    EXPECT_TRUE(Reopen().empty());
    expect_private_files();
}

TEST_F(Lifecycle, LostTablesComeBackWithWhatCanBeKnown) {
    AddFiles(1, 3);
    Run([](TestDB& db) { db.definitions_.GetTagId("page:12"); });
    struct Case {
        const char* lost;
        const char* message;
        const char* count;
        int expected;
    };
    const Case cases[] = {
        {"DROP TABLE local_hashes;", "'local_hashes'", "SELECT count(md5) FROM local_hashes;", 0},
        {"DROP TABLE pending_mappings_5;", "pending_mappings_5", "SELECT count(*) FROM pending_mappings_5;", 0},
        {"DROP TABLE integer_subtags;", "integer_subtags", "SELECT integer_subtag FROM integer_subtags;", 12},
        {"DROP TABLE shape_perceptual_hash_map;", "shape_perceptual_hash_map",
         "SELECT count(*) FROM file_maintenance_jobs WHERE job_type = 9;", 3},
        {"DROP TABLE file_maintenance_jobs;", "file_maintenance_jobs", "SELECT count(*) FROM file_maintenance_jobs;",
         0},
        {"DELETE FROM json_dumps WHERE dump_type = 22;", "main options object",
         "SELECT count(*) FROM json_dumps WHERE dump_type = 22;", 1},
    };
    for (const Case& lost : cases) {
        Execute(lost.lost);
        auto messages = Reopen();
        ASSERT_EQ(1u, messages.size()) << lost.lost;
        EXPECT_NE(std::string::npos, messages[0].find(lost.message)) << messages[0];
        EXPECT_EQ(lost.expected, Ask<int>(lost.count)) << lost.lost;
        EXPECT_TRUE(Reopen().empty()) << lost.lost;
    }
}

TEST_F(Lifecycle, NothingWorksWithoutTheMasterFile) {
    Close();
    std::filesystem::remove(folder_ / "client.master.db");
    test::ShownErrors shown;
    EXPECT_THROW(Open(), DBException);
    ASSERT_EQ(1u, shown.Get().size());
    EXPECT_NE(std::string::npos, shown.Get()[0].find("hashes\nnamespaces\nsubtags\ntags\ntexts"));
}

// As the message advises.
TEST_F(Lifecycle, AMissingFileCanBePutBackAfterAKillAtTheMessage) {
    struct : RunningClient {
        void ShowMessageAndWait(const std::string&) override { raise(SIGKILL); }
    } user;
    AddFiles(1, 3);
    Tag("blue", {MakeHash(1)});
    for (const char* name : {"client.caches.db", "client.mappings.db", "client.master.db"}) {
        SCOPED_TRACE(name);
        Close();
        fs::rename(folder_ / name, folder_ / "elsewhere");
        RunUntilKilled([&] { TestDB(publisher_, workers_, folder_.path(), &user).Start(); });
        fs::rename(folder_ / "elsewhere", folder_ / name);
        EXPECT_TRUE(Reopen().empty());
        EXPECT_EQ(1, Ask<int>("SELECT count(*) FROM current_mappings_5 JOIN hashes USING (hash_id);"));
    }
}

TEST_F(Lifecycle, AFileThatIsNoDatabaseAnyMoreStopsTheStartAndNothingIsLost) {
    AddFiles(1, 3);
    Tag("blue", {MakeHash(1)});
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"client.db", "", "is empty"},
        {"client.db", std::string(5000, 'x'), "failed to read"},
        {"client.caches.db", std::string(5000, 'x'), "failed to read"},
        {"client.mappings.db", std::string(5000, 'x'), "failed to read"},
        {"client.master.db", std::string(5000, 'x'), "failed to read"},
    };
    for (const auto& [name, content, reason] : cases) {
        SCOPED_TRACE(name);
        Close();
        fs::rename(folder_ / name, folder_ / "elsewhere");
        std::ofstream(folder_ / name) << content;
        try {
            Open();
            ADD_FAILURE();
        } catch (const std::exception& e) {
            EXPECT_NE(std::string::npos, std::string(e.what()).find(reason)) << e.what();
        }
        fs::rename(folder_ / "elsewhere", folder_ / name);
        EXPECT_TRUE(Reopen().empty());
        EXPECT_EQ(1, CountMappings());
    }
}

TEST_F(Lifecycle, WithoutTheMappingsFileTheTagsOfHeldFilesComeBackFromTheCaches) {
    AddFiles(1, 3);
    Tag("blue", {MakeHash(1), MakeHash(2), MakeHash(99)});  // the last is held nowhere
    EXPECT_EQ(3, CountMappings());
    Close();
    fs::remove(folder_ / "client.mappings.db");
    EXPECT_EQ(1u, Reopen().size());
    EXPECT_EQ(2, Ask<int>("SELECT count(*) FROM current_mappings_5;"));
    EXPECT_EQ(2, CountMappings());
    Tag("blue", {MakeHash(1)}, CONTENT_UPDATE_DELETE);
    Tag("blue", {MakeHash(2)});
    EXPECT_EQ(1, Ask<int>("SELECT current_count FROM specific_ac_cache_2_5;"));
    EXPECT_EQ(1, Ask<int>("SELECT current_count FROM combined_files_ac_cache_5;"));
}

TEST_F(Lifecycle, WithAnOlderMasterFileNothingNewTakesThePlaceOfWhatIsLost) {
    AddFiles(1, 1);
    Close();
    fs::copy_file(folder_ / "client.master.db", folder_ / "older");
    Open();
    AddFiles(2, 1);
    Tag("blue", {MakeHash(1), MakeHash(2)});
    Change(COMBINED_LOCAL_FILE_SERVICE_KEY,
           {CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{{"https://example.org/1"}, {MakeHash(1)}}});
    Close();
    fs::rename(folder_ / "older", folder_ / "client.master.db");
    Open();

    auto file = std::make_shared<ImportedFile>();
    file->hashes.sha256 = MakeHash(3);
    file->info = {.size = 5, .mime = IMAGE_PNG};
    EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, db_->WriteSynchronous(action::import_file, file).first);
    Tag("red", {MakeHash(3)});
    EXPECT_EQ(2, Ask<int>("SELECT count(DISTINCT tag_id) FROM current_mappings_5;"));
    Run([](TestDB& db) { db.definitions_.GetURLId("https://example.org/3"); });
    EXPECT_TRUE(db_->Read(action::url_statuses, "https://example.org/3").empty());
}

TEST_F(Lifecycle, AFileOfAnotherMomentIsNoticedAndCostsNoTags) {
    struct : RunningClient {
        void ShowMessageAndWait(const std::string&) override { raise(SIGKILL); }
    } user;
    AddFiles(1, 2);
    int round = 0;
    for (const std::string name : {"client.caches.db", "client.mappings.db", "client.master.db", "client.db"}) {
        SCOPED_TRACE(name);
        const std::string gone = "gone", added = std::to_string(++round);
        Tag(gone, {MakeHash(1)});
        Close();
        fs::copy_file(folder_ / name, folder_ / "older");
        Open();
        Tag(gone, {MakeHash(1)}, CONTENT_UPDATE_DELETE);
        Tag(added, {MakeHash(2)});
        Close();
        fs::rename(folder_ / "older", folder_ / name);
        RunUntilKilled([&] { TestDB(publisher_, workers_, folder_.path(), &user).Start(); });

        auto messages = Reopen();
        ASSERT_EQ(1u, messages.size());
        EXPECT_NE(std::string::npos, messages[0].find(name)) << messages[0];
        EXPECT_EQ(round, CountMappings());
        for (const char* table : {"current_mappings_5", "specific_current_mappings_cache_2_5"}) {
            EXPECT_EQ(round, Ask<int>(std::string("SELECT count(*) FROM ") + table + ";"));
            EXPECT_EQ(round, Ask<int>(std::string("SELECT max(integer_subtag) FROM ") + table +
                                      " JOIN tags USING (tag_id) JOIN integer_subtags USING (subtag_id);"));
        }
        EXPECT_TRUE(Reopen().empty());
    }
}

TEST_F(Lifecycle, OlderCachesDoNotOverruleNewerMappings) {
    AddFiles(1, 1);
    Tag("blue", {MakeHash(1)}, CONTENT_UPDATE_DELETE);
    Close();
    for (const std::string name : {"client.db", "client.caches.db"})
        fs::copy_file(folder_ / name, folder_ / ("old " + name));
    Open();
    Tag("blue", {MakeHash(1)});
    Close();
    for (const std::string name : {"client.db", "client.caches.db"})
        fs::rename(folder_ / ("old " + name), folder_ / name);
    EXPECT_EQ(1u, Reopen().size());
    EXPECT_EQ(1, Ask<int>("SELECT count(*) FROM specific_current_mappings_cache_2_5;"));
}

TEST_F(Lifecycle, WithAnOlderMainFileANewServiceInheritsNothingOfALostOne) {
    AddFiles(1, 1);
    for (ServiceType type : {LOCAL_TAG, FILE_REPOSITORY}) {
        Close();
        fs::copy_file(folder_ / "client.db", folder_ / "older");
        Open();
        AddService(type, "lost");
        const int lost_id = Ask<int>("SELECT max(service_id) FROM services;");
        Close();
        fs::rename(folder_ / "older", folder_ / "client.db");
        Reopen();
        AddService(type, "new");
        EXPECT_GT(Ask<int>("SELECT max(service_id) FROM services;"), lost_id);
    }
}

TEST_F(Lifecycle, WithNewerCachesANewServiceInheritsNothingOfALostOne) {
    AddFiles(1, 1);
    const std::string names[] = {"client.db", "client.mappings.db", "client.master.db"};
    for (ServiceType type : {LOCAL_TAG, FILE_REPOSITORY}) {
        Close();
        for (const std::string& name : names) fs::copy_file(folder_ / name, folder_ / ("old " + name));
        Open();
        AddService(type, "lost");
        const int lost_id = Ask<int>("SELECT max(service_id) FROM services;");
        Close();
        for (const std::string& name : names) fs::rename(folder_ / ("old " + name), folder_ / name);
        Reopen();
        AddService(type, "new");
        EXPECT_GT(Ask<int>("SELECT max(service_id) FROM services;"), lost_id);
    }
}

TEST_F(Lifecycle, WithOlderMainAndMasterFilesNewerTagsKeepTheirTexts) {
    AddFiles(1, 1);
    Close();
    const std::string names[] = {"client.db", "client.master.db"};
    for (const std::string& name : names) fs::copy_file(folder_ / name, folder_ / ("old " + name));
    Open();
    Tag("blue", {MakeHash(1)});
    Close();
    for (const std::string& name : names) fs::rename(folder_ / ("old " + name), folder_ / name);
    Reopen();
    EXPECT_EQ("blue",
              Ask<std::string>("SELECT subtag FROM current_mappings_5 NATURAL JOIN tags NATURAL JOIN subtags;"));
}

TEST_F(Lifecycle, WithAnOlderMasterFileNoNewFileGetsWhatWasSaidOfALostHash) {
    AddFiles(1, 1);
    Close();
    fs::copy_file(folder_ / "client.master.db", folder_ / "older");
    Open();
    Change(COMBINED_LOCAL_FILE_SERVICE_KEY,
           {CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{{"https://example.org/1"}, {MakeHash(2)}}});
    Change(COMBINED_LOCAL_FILE_SERVICE_KEY, {CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{MakeHash(2)}});
    Close();
    fs::rename(folder_ / "older", folder_ / "client.master.db");
    Reopen();
    EXPECT_EQ(3, AddFiles(3, 1).at(0));
}

TEST_F(Lifecycle, ASoundLibraryIsOfOneMoment) {
    AddFiles(1, 1);
    Close();
    const char* names[] = {"client.db", "client.caches.db", "client.mappings.db", "client.master.db"};
    VacuumDB(folder_ / "client.mappings.db");
    EXPECT_TRUE(Reopen().empty());
    Close();
    for (const char* name : names) Sqlite(folder_ / name).Execute("PRAGMA user_version = 0;");
    Sqlite(folder_ / "client.db").Execute("UPDATE version SET version = 369;");  // whose files had no numbers
    EXPECT_TRUE(Reopen().empty());
    Tag("blue", {MakeHash(1)});
    EXPECT_TRUE(Reopen().empty());
}

TEST_F(Lifecycle, WithAnOlderMasterFileNoNewTextBecomesAnOldReason) {
    AddFiles(1, 1);
    Close();
    fs::copy_file(folder_ / "client.master.db", folder_ / "older");
    Open();
    Change(LOCAL_FILE_SERVICE_KEY, {CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{MakeHash(1)}, "blurred"});
    Close();
    fs::rename(folder_ / "older", folder_ / "client.master.db");
    Reopen();
    const auto reason_id = Ask<int64_t>("SELECT reason_id FROM local_file_deletion_reasons;");
    Run([&](TestDB& db) {
        EXPECT_NE(reason_id, db.definitions_.GetTextId("private"));
        EXPECT_NO_THROW(db.definitions_.GetText(reason_id));
    });
}

TEST_F(Lifecycle, AFileWhoseHashIsLostCanBeDeletedByItsStandIn) {
    test::ShownErrors shown;
    AddFiles(1, 2);
    Change(LOCAL_FILE_SERVICE_KEY, {CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{MakeHash(1)}});
    Execute("DELETE FROM hashes WHERE hash_id = 1;");
    Open();
    auto trash = db_->Read(action::trash_hashes, 10, std::nullopt);
    ASSERT_EQ(1u, trash.size());
    Change(TRASH_SERVICE_KEY, {CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{trash[0]}});
    EXPECT_TRUE(
        db_->Read(action::trash_hashes, 10, std::nullopt).empty());  // else whoever empties the trash never ends

    Open();  // a stand-in of an earlier run means nothing
    Tag("blue", {trash[0], MakeHash(2)});
    EXPECT_EQ(1, CountMappings());
    EXPECT_EQ(1, Ask<int>("SELECT count(*) FROM hashes;"));
}

TEST_F(Lifecycle, DatabaseOfANewerProgramOpensWithAWarning) {
    Execute("UPDATE version SET version = version + 1;");
    auto messages = Reopen();
    ASSERT_EQ(1u, messages.size());
    EXPECT_TRUE(
        messages[0].starts_with(fmt::format("This client's database is version {}, but the software is version {}!",
                                            SOFTWARE_VERSION + 1, SOFTWARE_VERSION)));
}

TEST_F(Lifecycle, FilesAreReadAheadAtEachStartUnlessTheUserWantsNone) {
    publisher_.Process();
    int preparations = 0;
    auto token = std::make_shared<int>();
    publisher_.sub(topic::splash_set_status_text, std::weak_ptr(token),
                   [&](const std::string& text) { preparations += text == "preparing disk cache"; });
    Open();
    EXPECT_EQ(512, Ask<int>("SELECT count(*) FROM client_files_locations;"));
    publisher_.Process();
    EXPECT_EQ(1, preparations);

    ClientOptions options;
    options.SetNoneableInteger("disk_cache_init_period", std::nullopt);
    db_->WriteSynchronous(action::write_serialisable, StoredObject::From(options));
    Open();
    publisher_.Process();
    EXPECT_EQ(1, preparations);
}

TEST_F(Lifecycle, CallersLearnWhyAnActionFailed) {
    try {
        db_->Read(action::service_info, GenerateKey());
        FAIL();
    } catch (const DBException& e) {
        EXPECT_EQ("DataMissing: Service id error in database", e.GetArguments().at(0));
        EXPECT_TRUE(e.GetArguments().at(1).starts_with("Database "));
        EXPECT_TRUE(WasCausedBy<DataMissing>(e));
        EXPECT_FALSE(WasCausedBy<SizeException>(e));
    }
}

}  // namespace
}  // namespace tarvel::client
