#include <cmath>
#include <fstream>
#include <sys/stat.h>

#include "client/core/ClientConstants.h"
#include "client/core/options/MediaSort.h"
#include "client/db/objects/StoredObjects.h"
#include "foundation/base/Exceptions.h"
#include "foundation/files/reading/Sha256.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/TestClock.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

// Stands for a GUI session, whose class needs windows.
class Session : public SerialisableNamed<Session, SERIALISABLE_TYPE_GUI_SESSION, 1> {
public:
    using Serialisable::Serialisable;
    int pages_ = 0;

protected:
    JsonValue GetSerialisableInfo() const override { return pages_; }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override { pages_ = FromJson<int>(info); }
};

class StoredObjectsTest : public ClientDatabase {
protected:
    StoredObjectsTest() { RegisterSerialisable<Session>(); }

    void Save(const std::string& name, int pages) {
        Session session(name);
        session.pages_ = pages;
        db_->WriteSynchronous(action::write_serialisable, StoredObject::From(session));
    }
    int Load(const std::string& name, std::optional<int64_t> timestamp = std::nullopt) {
        auto objects = db_->Read(action::serialisable_named, TYPE, name, timestamp);
        return ExpectSerialisable<Session>(objects.at(0))->pages_;
    }

    std::vector<std::filesystem::path> GetSideFiles() {
        std::vector<std::filesystem::path> files;
        for (const auto& entry : std::filesystem::directory_iterator(folder_.path())) {
            if (entry.path().extension() == ".json") files.push_back(entry.path());
        }
        return files;
    }

    static constexpr int TYPE = SERIALISABLE_TYPE_GUI_SESSION;
    test::ShownErrors shown_;
};

TEST_F(StoredObjectsTest, SessionsKeepTheirNewestVersions) {
    test::TestClock clock;
    for (int pages = 1; pages <= 15; ++pages) {
        if (pages == 8) clock.Advance(-1000);  // the clock was set back; otherwise all are saved within one second
        Save("last session", pages);
    }
    Save("other", 1);
    EXPECT_EQ(15, Load("last session"));
    auto backups = db_->Read(action::serialisable_names_to_backup_timestamps, TYPE);
    ASSERT_EQ(1u, backups.size());
    ASSERT_EQ(10u, backups["last session"].size());
    EXPECT_EQ(14, Load("last session", backups["last session"].back()));
    EXPECT_EQ(12u, db_->Read(action::serialisable_named, TYPE, std::nullopt, std::nullopt).size());

    db_->WriteSynchronous(action::delete_serialisable_named, TYPE, "last session", backups["last session"].back());
    EXPECT_THROW(Load("last session", backups["last session"].back()), DBException);
    db_->WriteSynchronous(action::serialisables_overwrite, {TYPE}, {StoredObject::From(Session("new"))});
    EXPECT_EQ(std::set<std::string>{"new"}, db_->Read(action::serialisable_names, TYPE));
    Close();  // its thread looks at the clock
}

TEST_F(StoredObjectsTest, SingleObjectsAndValuesAreReplaced) {
    const int type = SERIALISABLE_TYPE_MEDIA_SORT;
    EXPECT_EQ(nullptr, db_->Read(action::serialisable, type));
    for (int i = 0; i < 2; ++i) db_->WriteSynchronous(action::write_serialisable, StoredObject::From(MediaSort()));
    Open();
    EXPECT_EQ(MediaSort().DumpToString(), db_->Read(action::serialisable, type)->DumpToString());

    db_->WriteSynchronous(action::write_serialisable_simple, "name", JsonList{1, "é"});
    EXPECT_EQ((JsonList{1, "é"}), db_->Read(action::serialisable_simple, "name"));
    db_->WriteSynchronous(action::write_serialisable_simple, "name", nullptr);
    EXPECT_EQ(JsonValue(), db_->Read(action::serialisable_simple, "name"));
}

TEST_F(StoredObjectsTest, DamagedObjectMovesToAFile) {
    Save("session", 1);
    Execute("UPDATE json_dumps_named SET dump = x'7b22ff';");
    // The folder is full or gone: the only copy must stay.
    std::filesystem::rename(folder_.path(), folder_.path().string() + "_");
    EXPECT_THROW(Load("session"), DBException);
    std::filesystem::rename(folder_.path().string() + "_", folder_.path());
    EXPECT_EQ(1, Ask<int>("SELECT count(*) FROM json_dumps_named;"));

    EXPECT_THROW(Load("session"), DBException);
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM json_dumps_named;"));
    auto files = GetSideFiles();
    ASSERT_EQ(1u, files.size());
    std::ifstream file(files[0], std::ios::binary);
    EXPECT_EQ("{\"\xff", std::string(std::istreambuf_iterator<char>(file), {}));
    struct stat status{};
    ASSERT_EQ(0, stat(files[0].c_str(), &status));
    EXPECT_EQ(0600u, status.st_mode & 0777u);
}

TEST_F(StoredObjectsTest, ObjectThatIsNotUnderstoodStays) {
    Save("session", 1);
    Execute("UPDATE json_dumps_named SET dump = CAST('\"not a number\"' AS BLOB);");
    EXPECT_THROW(Load("session"), DBException);
    EXPECT_EQ(1, Ask<int>("SELECT count(*) FROM json_dumps_named;"));
    EXPECT_TRUE(GetSideFiles().empty());
}

TEST_F(StoredObjectsTest, SecretsOfAnObjectThatCannotBeStoredAreNotLogged) {
    const std::string long_name(300, 'n');  // longer than that of a file may be
    StoredObject object{SERIALISABLE_TYPE_MEDIA_SORT, long_name, 1, JsonList{"secret", NAN}};
    testing::internal::CaptureStdout();
    EXPECT_THROW(db_->WriteSynchronous(action::write_serialisable, object), DBException);
    FlushPrinted();
    EXPECT_EQ(std::string::npos, testing::internal::GetCapturedStdout().find("secret"));
    EXPECT_EQ(1u, GetSideFiles().size());
}

TEST_F(StoredObjectsTest, PasswordIsKeptAsItsDigest) {
    db_->WriteSynchronous(action::set_password, "open sesame");
    EXPECT_EQ(GetSHA256(Bytes("open sesame")), db_->Read(action::options).Get<Bytes>("password"));
    Open();
    db_->WriteSynchronous(action::set_password, std::nullopt);
    EXPECT_EQ(std::nullopt, db_->Read(action::options).Get<std::optional<Bytes>>("password"));
    EXPECT_EQ(1, Ask<int>("SELECT count(*) FROM options;"));
}

TEST_F(StoredObjectsTest, SharesAndImageboards) {
    Bytes key(std::string(32, '\x0a'));
    YamlValue share(std::map<std::string, std::string>{{"name", "share"}});
    EXPECT_EQ(0, db_->Read(action::service_info, LOCAL_BOORU_SERVICE_KEY)[SERVICE_INFO_NUM_SHARES]);
    db_->WriteSynchronous(action::write_local_booru_share, key, share);
    EXPECT_EQ(1, db_->Read(action::service_info, LOCAL_BOORU_SERVICE_KEY)[SERVICE_INFO_NUM_SHARES]);
    EXPECT_EQ(key.ToHex(), Ask<std::string>("SELECT dump_name FROM yaml_dumps WHERE dump_type = 8;"));
    EXPECT_EQ(share, db_->Read(action::local_booru_share, key));
    EXPECT_EQ(std::vector{key}, db_->Read(action::local_booru_share_keys));

    // A damaged one keeps neither the client from starting nor the others from being served.
    Execute("INSERT INTO yaml_dumps VALUES (8, '0b', 'x: ['), (8, 'no key', '{}');");
    EXPECT_EQ((std::vector{key, Bytes("\x0b")}), db_->Read(action::local_booru_share_keys));
    EXPECT_EQ(share, db_->Read(action::local_booru_share, key));
    EXPECT_EQ((std::map<Bytes, YamlValue>{{key, share}, {Bytes("\x0b"), YamlValue()}}),
              db_->Read(action::local_booru_shares));

    db_->WriteSynchronous(action::delete_local_booru_share, key);
    EXPECT_EQ(std::nullopt, db_->Read(action::local_booru_share, key));

    db_->WriteSynchronous(action::imageboard, "site", share);
    EXPECT_EQ(share, db_->Read(action::imageboards, "site")["site"]);
    EXPECT_THROW(db_->Read(action::imageboards, "other"), DBException);
}

}  // namespace
}  // namespace tarvel::client
