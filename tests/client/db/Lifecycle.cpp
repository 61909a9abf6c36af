#include <sys/stat.h>

#include "client/core/Topics.h"
#include "foundation/base/Constants.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Keys.h"
#include "tests/client/db/ClientDatabase.h"
#include "tests/support/ShownErrors.h"

namespace tarvel::client {
namespace {

class Lifecycle : public ClientDatabase {
protected:
    // What the user is told when the program starts the next time.
    std::vector<std::string> Reopen() {
        test::ShownErrors shown;
        Open();
        return shown.Get();
    }
};

TEST_F(Lifecycle, NewDatabaseKeepsItsFilesInOneFolder) {
    EXPECT_EQ(512, Ask<int>("SELECT count(*) FROM client_files_locations WHERE location = 'client_files';"));
    EXPECT_EQ(256, Ask<int>("SELECT count(DISTINCT prefix) FROM client_files_locations WHERE prefix GLOB "
                            "'t[0-9a-f][0-9a-f]';"));
    EXPECT_EQ("client_files", Ask<std::string>("SELECT location FROM ideal_client_files_locations WHERE weight = 1;"));
    EXPECT_TRUE(std::filesystem::is_directory(folder_ / "client_files"));
    for (const char* name : {"client.db", "client.db-wal", "client.master.db", "client.temp.db"}) {
        struct stat status{};
        ASSERT_EQ(0, stat((folder_ / name).c_str(), &status)) << name;
        EXPECT_EQ(0600u, status.st_mode & 0777u) << name;
    }
    EXPECT_TRUE(Reopen().empty());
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

TEST_F(Lifecycle, DatabaseOfANewerProgramOpensWithAWarning) {
    Execute("UPDATE version SET version = version + 1;");
    auto messages = Reopen();
    ASSERT_EQ(1u, messages.size());
    EXPECT_TRUE(messages[0].starts_with("This client's database is version 370, but the software is version 369!"));
}

TEST_F(Lifecycle, FilesAreReadAheadAtEachStartUnlessTheUserWantsNone) {
    publisher_.Process();
    int preparations = 0;
    auto token = std::make_shared<int>();
    publisher_.sub(splash_set_status_text, std::weak_ptr(token),
                   [&](const std::string& text) { preparations += text == "preparing disk cache"; });
    Open();
    EXPECT_EQ(512, Ask<int>("SELECT count(*) FROM client_files_locations;"));
    publisher_.Process();
    EXPECT_EQ(1, preparations);

    ClientOptions options;
    options.SetNoneableInteger("disk_cache_init_period", std::nullopt);
    db_->WriteSynchronous(write_serialisable, StoredObject::From(options));
    Open();
    publisher_.Process();
    EXPECT_EQ(1, preparations);
}

TEST_F(Lifecycle, CallersLearnWhyAnActionFailed) {
    try {
        db_->Read(service_info, GenerateKey());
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
