#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/db/common/Schema.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/ImportedFile.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {

class MediaResultsOfDatabase : public ClientDatabase {
protected:
    // Straight into the tables, as a current mapping of files that are in "my files".
    void AddTag(const std::string& tag, const std::vector<HashId>& hash_ids) {
        Run([&](TestDB& db) {
            TagId tag_id = db.definitions_.GetTagId(tag);
            ServiceId tags = db.services_.GetServiceId(DEFAULT_LOCAL_TAG_SERVICE_KEY);
            for (HashId hash_id : hash_ids) {
                db.db_.Execute("INSERT INTO " + GenerateMappingsTableNames(tags).current + " VALUES (?, ?);", tag_id,
                               hash_id);
                for (ServiceId files : {1, 2}) {
                    db.db_.Execute("INSERT INTO " + GenerateSpecificMappingsCacheTableNames(files, tags).current +
                                       " (tag_id, hash_id) VALUES (?, ?);",
                                   tag_id, hash_id);
                }
            }
        });
    }

    ContentUpdatesPtr MakeUpdate(ContentUpdateAction action, const std::string& tag, const Hash& hash) {
        return std::make_shared<const ServiceKeysToContentUpdates>(ServiceKeysToContentUpdates{
            {DEFAULT_LOCAL_TAG_SERVICE_KEY, {ContentUpdate(CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, {hash}})}}});
    }
};

TEST_F(MediaResultsOfDatabase, ReadsEveryTable) {
    std::vector<HashId> ids = AddFiles(1, 2);
    ServiceKey stars = AddService(LOCAL_RATING_NUMERICAL, "stars");
    AddTag("series:sky", ids);
    AddTag("blue", {ids[0]});
    Run([&](TestDB& db) {
        std::string rating_service = std::to_string(db.services_.GetServiceId(stars));
        int64_t url_id = db.definitions_.GetURLId("https://site.example/post/1");
        db.db_.Execute("INSERT INTO file_inbox VALUES (?);", ids[0]);
        db.db_.Execute("INSERT INTO url_map VALUES (?, ?);", ids[0], url_id);
        db.db_.Execute("INSERT INTO local_ratings VALUES (" + rating_service + ", ?, 0.5);", ids[0]);
        db.db_.Execute("INSERT INTO file_viewing_stats VALUES (?, 1, 2, 3, 4);", ids[0]);
        db.db_.Execute("INSERT INTO file_modified_timestamps VALUES (?, 77);", ids[0]);
        db.db_.Execute("INSERT INTO deleted_files VALUES (3, ?);", ids[0]);
        db.db_.Execute("INSERT INTO file_petitions VALUES (1, ?, 1);", ids[0]);
        db.db_.Execute("INSERT INTO external_mappings.petitioned_mappings_5 VALUES (?, ?, 1);",
                       db.definitions_.GetTagId("blue"), ids[0]);
        db.definitions_.GetHashId(MakeHash(9));  // only heard of
    });

    auto files = db_->Read(action::media_results, {MakeHash(9), MakeHash(8), MakeHash(2), MakeHash(1)}, true);
    ASSERT_EQ(3u, files.size());  // nobody knows number 8, and asking does not change that
    EXPECT_EQ(3, Ask<int64_t>("SELECT count(*) FROM hashes;"));
    EXPECT_EQ(MakeHash(9), files[0]->GetHash());
    EXPECT_FALSE(files[0]->GetSize());
    EXPECT_TRUE(files[0]->GetTagsManager()->GetServiceKeysToStatusesToTags().empty());
    EXPECT_EQ(MakeHash(2), files[1]->GetHash());

    const MediaResult& file = *files[2];
    EXPECT_EQ(1000, file.GetSize());
    EXPECT_EQ(IMAGE_PNG, file.GetMime());
    EXPECT_EQ(TagSet({"blue", "series:sky"}), file.GetTagsManager()->GetCurrent());
    EXPECT_EQ(TagSet({"blue"}), file.GetTagsManager()->GetPetitioned(DEFAULT_LOCAL_TAG_SERVICE_KEY));
    auto locations = file.GetLocationsManager();
    EXPECT_EQ(1'500'000'001, locations->GetTimestamp(LOCAL_FILE_SERVICE_KEY));
    EXPECT_TRUE(locations->IsLocal() && locations->inbox);
    EXPECT_EQ(std::set{TRASH_SERVICE_KEY}, locations->deleted);
    EXPECT_EQ(std::set{COMBINED_LOCAL_FILE_SERVICE_KEY}, locations->petitioned);
    EXPECT_EQ(std::set<std::string>{"https://site.example/post/1"}, locations->urls);
    EXPECT_EQ(77, locations->file_modified_timestamp);
    EXPECT_EQ(0.5, file.GetRatingsManager()->GetRating(stars));
    EXPECT_EQ(4, file.GetFileViewingStats()->media_viewtime);
}

TEST_F(MediaResultsOfDatabase, ShareOneLiveRecord) {
    std::vector<HashId> ids = AddFiles(1, 2);
    auto first = db_->Read(action::media_results_from_ids, {ids[0]}).at(0);
    auto both = db_->Read(action::media_results_from_ids, {ids[1], ids[0]});
    EXPECT_EQ(first, both.at(0));  // those that somebody holds come first

    // Changes reach the record that is held, and a new one shows the tables.
    publisher_.pub(topic::content_updates_data, MakeUpdate(CONTENT_UPDATE_ADD, "blue", MakeHash(1)));
    publisher_.Process();
    EXPECT_EQ(TagSet({"blue"}), first->GetTagsManager()->GetCurrent());
    std::weak_ptr<MediaResult> gone = first;
    first.reset();
    both.clear();
    EXPECT_TRUE(gone.expired());
    EXPECT_TRUE(db_->Read(action::media_results_from_ids, {ids[0]}).at(0)->GetTagsManager()->GetCurrent().empty());
}

TEST_F(MediaResultsOfDatabase, RefreshTheTagsOfLiveRecords) {
    std::vector<HashId> ids = AddFiles(1, 300);
    auto files = db_->Read(action::media_results_from_ids, ids);
    AddTag("blue", ids);
    auto refreshed = std::make_shared<Event>();
    publisher_.sub(topic::notify_new_force_refresh_tags_gui, std::weak_ptr(refreshed), [&] { refreshed->Set(); });
    publisher_.pub(topic::notify_new_force_refresh_tags_data);
    for (int i = 0; i < 1000 && !refreshed->IsSet(); ++i) {
        publisher_.Process();
        publisher_.WaitOnPub(0.01);
    }
    EXPECT_TRUE(refreshed->IsSet());
    for (const auto& file : files) EXPECT_TRUE(file->GetTagsManager()->HasTag("blue"));
}

TEST_F(MediaResultsOfDatabase, AreRefreshedThoughTheDatabaseHasToStartAnew) {
    auto files = db_->Read(action::media_results_from_ids, AddFiles(1, 1));
    auto refreshed = std::make_shared<Event>();
    publisher_.sub(topic::notify_new_force_refresh_tags_gui, std::weak_ptr(refreshed), [&] { refreshed->Set(); });
    test::ShownErrors shown;
    Event asked;
    RunLater([&](TestDB& db) {
        asked.Wait(10);
        db.db_.Execute("ROLLBACK;");  // as SQLite does when the disk is full
    });
    publisher_.pub(topic::notify_new_force_refresh_tags_data);
    publisher_.Process();
    refreshed->Wait(0.1);  // its question waits behind that job
    asked.Set();
    for (int i = 0; i < 1000 && !refreshed->IsSet(); ++i) {
        publisher_.Process();
        publisher_.WaitOnPub(0.01);
    }
    EXPECT_TRUE(refreshed->IsSet());
}

TEST_F(MediaResultsOfDatabase, ShowAFileImportedOutOfTheTrashInTheInbox) {
    auto import = std::make_shared<ImportedFile>();
    import->hashes.sha256 = MakeHash(1);
    import->info = {.size = 100, .mime = IMAGE_PNG};
    import->archive = true;
    db_->WriteSynchronous(action::import_file, import);
    auto file = db_->Read(action::media_results, {MakeHash(1)}, false).at(0);
    ContentUpdate deletion(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{MakeHash(1)});
    db_->WriteSynchronous(action::content_updates,
                          std::make_shared<const ServiceKeysToContentUpdates>(
                              ServiceKeysToContentUpdates{{LOCAL_FILE_SERVICE_KEY, {deletion}}}),
                          true);
    import->archive = false;
    db_->WriteSynchronous(action::import_file, import);
    Run([](TestDB&) {});  // all is published
    publisher_.Process();
    EXPECT_TRUE(file->GetInbox());
    EXPECT_FALSE(file->GetLocationsManager()->IsTrashed());
}

// SQLite gives the ids of rows that were rolled back out again, for other files.
TEST_F(MediaResultsOfDatabase, ForgetsTheRecordsOfAFailedJob) {
    MediaResultPtr wrong;
    EXPECT_THROW(Run([&](TestDB& db) {
                     wrong = db.media_results_.Get({db.definitions_.GetHashId(MakeHash(1))}).at(0);
                     throw std::runtime_error("no");
                 }),
                 DBException);
    HashId hash_id = AddFiles(2, 1).at(0);
    ASSERT_EQ(wrong->GetHashId(), hash_id);
    MediaResultPtr right = db_->Read(action::media_results_from_ids, {hash_id}).at(0);
    EXPECT_EQ(MakeHash(2), right->GetHash());
    publisher_.pub(topic::content_updates_data, MakeUpdate(CONTENT_UPDATE_ADD, "blue", MakeHash(1)));
    publisher_.Process();
    EXPECT_FALSE(right->GetTagsManager()->HasTag("blue"));
}

TEST_F(MediaResultsOfDatabase, OfLostChangesAreNotTakenForOtherFiles) {
    test::ShownErrors shown;
    MediaResultPtr kept = db_->Read(action::media_results_from_ids, AddFiles(1, 1)).at(0);
    db_->CommitChanges();
    MediaResultPtr lost = db_->Read(action::media_results_from_ids, AddFiles(2, 1)).at(0);
    EXPECT_THROW(Execute("ROLLBACK;"), DBException);  // as SQLite does when the disk fails
    ASSERT_EQ(lost->GetHashId(), AddFiles(3, 1).at(0));
    auto files = db_->Read(action::media_results, {MakeHash(1), MakeHash(3)}, false);
    ASSERT_EQ(2u, files.size());
    EXPECT_EQ(kept, files[0]);
    EXPECT_EQ(MakeHash(3), files[1]->GetHash());
}

TEST_F(MediaResultsOfDatabase, RecordsThatNobodyHoldsLeaveTheCache) {
    std::vector<HashId> ids = AddFiles(1, 3000);
    for (HashId hash_id : ids) db_->Read(action::media_results_from_ids, {hash_id});
    Run([](TestDB& db) { EXPECT_LT(db.media_results_.GetCache().GetSize(), 1100u); });
}

// With one file service that has them all, tags come from its copies; otherwise from the mappings themselves.
TEST_F(MediaResultsOfDatabase, TagsAreTheSameFromEitherTable) {
    std::vector<HashId> ids = AddFiles(1, 2);
    AddTag("blue", ids);
    AddTag("red", {ids[1]});
    HashId remote = 0;
    Run([&](TestDB& db) { remote = db.definitions_.GetHashId(MakeHash(3)); });
    auto from_copies = db_->Read(action::force_refresh_tags_managers, ids);
    auto from_mappings = db_->Read(action::force_refresh_tags_managers, {ids[0], ids[1], remote});
    for (HashId hash_id : ids) {
        EXPECT_EQ(from_copies.at(hash_id)->GetServiceKeysToStatusesToTags(),
                  from_mappings.at(hash_id)->GetServiceKeysToStatusesToTags());
    }
    EXPECT_EQ(TagSet({"blue", "red"}), from_copies.at(ids[1])->GetCurrent());
    EXPECT_TRUE(from_mappings.at(remote)->GetCurrent().empty());
}

}  // namespace tarvel::client
