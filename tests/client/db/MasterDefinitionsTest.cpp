#include <fstream>

#include "client/db/common/MasterDefinitions.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "foundation/base/Exceptions.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

TEST(IntegerSubtag, WholeNumbersWithinTheBounds) {
    const std::pair<const char*, std::optional<int64_t>> cases[] = {
        {"7", 7},
        {"007", 7},
        {"+7", 7},
        {"-99999999", -99999999},
        {"99999999", 99999999},
        {"0000000000000000000099999999", 99999999},
        {"0", 0},
        {"000", 0},
        {"100000000", std::nullopt},
        {"-100000000", std::nullopt},
        {"999999999999999999999999999999", std::nullopt},
        {"", std::nullopt},
        {"-", std::nullopt},
        {"1.5", std::nullopt},
        {" 1", std::nullopt},
        {"٣", std::nullopt},
    };
    for (const auto& [subtag, number] : cases) EXPECT_EQ(number, GetIntegerSubtag(subtag)) << subtag;
}

class MasterDefinitionsTest : public ClientDatabase {};

TEST_F(MasterDefinitionsTest, EqualTagsHaveOneId) {
    Run([](TestDB& db) {
        MasterDefinitions& definitions = db.definitions_;
        EXPECT_FALSE(definitions.TagExists("Series:  Blue   Sky"));
        TagId tag_id = definitions.GetTagId("Series:  Blue   Sky");
        EXPECT_EQ(tag_id, definitions.GetTagId("series:blue sky"));
        EXPECT_EQ("series:blue sky", definitions.GetTag(tag_id));
        EXPECT_NE(tag_id, definitions.GetTagId("blue sky"));
        EXPECT_EQ("::)", definitions.GetTag(definitions.GetTagId("::)")));
        EXPECT_THROW(definitions.GetTagId("series:"), SizeException);
        EXPECT_FALSE(definitions.TagExists(""));

        definitions.GetTagId("page:007");
        definitions.GetTagId("chapter:007");
        definitions.GetTagId("[blue] (sky)");
    });
    EXPECT_EQ(7, Ask<int>("SELECT integer_subtag FROM integer_subtags;"));
    EXPECT_EQ(2, Ask<int>("SELECT count(*) FROM subtags_fts4 WHERE subtag MATCH '\"blue sk*\"';"));
    EXPECT_EQ(1, Ask<int>("SELECT namespace_id FROM tags JOIN subtags USING (subtag_id) WHERE subtag = 'blue sky' AND "
                          "namespace_id = 1;"));
}

TEST_F(MasterDefinitionsTest, LostRowsAreRepairedOrToldOf) {
    test::ShownErrors shown;
    auto hash_ids = AddFiles(1, 3);
    Execute("DELETE FROM hashes WHERE hash_id = " + std::to_string(hash_ids[1]) + ";");
    Run([&](TestDB& db) {
        auto hashes = db.definitions_.GetHashes(hash_ids);
        EXPECT_EQ(MakeHash(3), hashes[2]);
        EXPECT_EQ(24u, hashes[1].size());

        TagId tag_id = db.definitions_.GetTagId("tag");
        db.db_.Execute("DELETE FROM tags;");
        EXPECT_TRUE(db.definitions_.GetTag(tag_id).view().starts_with("unknown tag:"));
        db.definitions_.ForgetCached();
        EXPECT_TRUE(db.definitions_.GetTag(tag_id).view().starts_with("unknown tag:"));
    });
    EXPECT_EQ(1u, shown.Get().size());
    EXPECT_EQ((std::map<HashId, Hash>{{hash_ids[0], MakeHash(1)}}),
              db_->Read(action::hash_ids_to_hashes, {hash_ids[0], hash_ids[1], 1000}));
}

TEST_F(MasterDefinitionsTest, TextsOfLocalTagsAreReadAtTheStartButNotTrustedWhenCachesAreMadeAnew) {
    const std::vector<HashId> hash_ids = AddFiles(1, 1);
    std::vector<TagId> tag_ids;
    Run([&](TestDB& db) {
        tag_ids = {db.definitions_.GetTagId("on no file"), db.definitions_.GetTagId("local")};
        MappingsChanges changes;
        changes.add = {{tag_ids[1], hash_ids}};
        db.mappings_.UpdateMappings(5, changes);
    });
    auto get_texts = [&] {
        std::vector<std::string> texts;
        Run([&](TestDB& db) {
            for (const TagText& tag : db.definitions_.GetTags(tag_ids)) texts.push_back(tag.str());
        });
        return texts;
    };
    Execute("UPDATE local_tags_cache SET tag = 'wrong';");
    Open();
    Execute("DELETE FROM local_tags_cache;");
    EXPECT_EQ((std::vector<std::string>{"on no file", "wrong"}), get_texts());
    db_->WriteSynchronous(action::regenerate_ac_cache);
    EXPECT_EQ((std::vector<std::string>{"on no file", "local"}), get_texts());
}

TEST_F(MasterDefinitionsTest, DamageAmongTheTextsOfLocalTagsStopsNeitherTheStartNorOtherWork) {
    const auto page =
        Ask<int64_t>("SELECT rootpage FROM external_caches.sqlite_master WHERE name = 'local_tags_cache';");
    const auto page_size = Ask<int64_t>("PRAGMA external_caches.page_size;");
    Execute("INSERT INTO local_tags_cache VALUES (1, 'tag');");
    Close();
    std::fstream(folder_ / "client.caches.db", std::ios::in | std::ios::out | std::ios::binary)
            .seekp((page - 1) * page_size)
        << std::string(100, 'x');
    Open();
    ASSERT_EQ(1u, db_->GetInitialMessages().size());
    EXPECT_NE(std::string::npos, db_->GetInitialMessages()[0].find("database recovery.txt"));
    AddFiles(1, 1);
    Open();
    EXPECT_EQ(1, Ask<int>("SELECT count(*) FROM files_info;"));
}

TEST_F(MasterDefinitionsTest, FailedJobLeavesNoIdsInMemory) {
    HashId lost_id = 0;
    EXPECT_THROW(Run([&](TestDB& db) {
                     lost_id = db.definitions_.GetHashId(MakeHash(1));
                     db.definitions_.GetHash(lost_id);
                     throw DataMissing("something else");
                 }),
                 DBException);
    Run([&](TestDB& db) {
        EXPECT_EQ(lost_id, db.definitions_.GetHashId(MakeHash(2)));  // SQLite gives it out again
        EXPECT_EQ(MakeHash(2), db.definitions_.GetHash(lost_id));
    });
}

TEST_F(MasterDefinitionsTest, HashesOfOtherTypes) {
    auto hash_ids = AddFiles(1, 2);
    Run([&](TestDB& db) {
        db.db_.Execute("INSERT INTO local_hashes VALUES (?, ?, ?, ?);", hash_ids[0], Bytes("md5"), Bytes("sha1"),
                       Bytes("sha512"));
    });
    using Hashes = std::vector<Bytes>;
    EXPECT_EQ(Hashes{MakeHash(1)}, db_->Read(action::file_hashes, {Bytes("md5"), Bytes("other")}, "md5", "sha256"));
    EXPECT_EQ(Hashes{Bytes("sha512")}, db_->Read(action::file_hashes, {MakeHash(1), MakeHash(2)}, "sha256", "sha512"));
    EXPECT_EQ(Hashes{Bytes("sha1")}, db_->Read(action::file_hashes, {Bytes("md5")}, "md5", "sha1"));
    for (const char* type : {"MD5", "hash_id", "md5 = 1 OR md5"}) {
        EXPECT_THROW(db_->Read(action::file_hashes, {Bytes("md5")}, type, "sha256"), DBException) << type;
    }
    // Questions about unknown files leave no trace.
    EXPECT_TRUE(db_->Read(action::hashes_to_hash_ids, {MakeHash(9)}).empty());
    EXPECT_EQ(2, Ask<int>("SELECT count(*) FROM hashes;"));
}

TEST_F(MasterDefinitionsTest, CacheBeginsAnewWhenItIsFull) {
    auto hash_ids = AddFiles(1, 25002);
    Run([&](TestDB& db) {
        db.definitions_.GetHashes({hash_ids.begin(), hash_ids.end() - 1});
        EXPECT_EQ(MakeHash(25002), db.definitions_.GetHash(hash_ids.back()));
        EXPECT_EQ(MakeHash(1), db.definitions_.GetHash(hash_ids.front()));
    });
}

}  // namespace
}  // namespace tarvel::client
