// The small managers that work with files: undo, viewing statistics, shares of the local booru, and tag rules in
// searches.

#include <future>

#include <gmock/gmock.h>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/db_actions/TagActions.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/media/LocalBooruCache.h"
#include "client/media/UndoManager.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/UndoActions.h"
#include "client/media/results/FileViewingStatsManager.h"
#include "client/media/results/MediaResultCache.h"
#include "client/media/search/TagPredicates.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "foundation/runtime/threads/SerialQueue.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::Pair;

const Hash HASH{std::string(32, '1')};
const Hash OTHER_HASH{std::string(32, '2')};
const Bytes SHARE{std::string(32, 's')};

MediaResultPtr MakeFile(const Hash& hash) {
    FileInfoManager info{1, hash, 10, IMAGE_PNG, 1, 1, {}, {}, {}, {}};
    return std::make_shared<MediaResult>(info, std::make_shared<TagsManager>(ServiceKeysToStatusesToTags(), nullptr),
                                         std::make_shared<LocationsManager>(), std::make_shared<RatingsManager>(),
                                         std::make_shared<FileViewingStats>());
}

// Answers from what a test puts in, and keeps what is written.
class StandInDB : public TarvelDB {
public:
    StandInDB(Publisher& publisher, Workers& workers, const std::filesystem::path& folder)
        : TarvelDB(publisher, workers, folder, "stand_in", {.minimum_free_space = 0}) {
        Serve(action::content_updates, [this](const ContentUpdatesPtr& updates, bool do_pubsubs) {
            if (disk_is_full) throw DBException("database or disk is full");
            written.emplace_back(*updates, do_pubsubs);
        });
        Serve(action::undoable_content_updates,
              [this](const ContentUpdatesPtr& updates, const std::shared_ptr<InverseUpdates>&) {
                  if (disk_is_full) throw DBException("database or disk is full");
                  written.emplace_back(*updates, true);
              });
        Serve(action::services, [this](const std::vector<ServiceType>&) { return std::vector<ServicePtr>{booru}; });
        Serve(action::local_booru_share_keys, [this] { return share ? std::vector{SHARE} : std::vector<Bytes>(); });
        Serve(action::local_booru_share, [this](const Bytes&) {
            ++share_reads;
            return share;
        });
        Serve(action::media_results, [](const std::vector<Hash>& hashes, bool) {
            std::vector<MediaResultPtr> files;
            for (const Hash& hash : hashes) files.push_back(MakeFile(hash));
            return files;
        });
        Serve(action::force_refresh_tags_managers, [this](const std::vector<HashId>& hash_ids) {
            return std::map<HashId, TagsManager::Ptr>{{hash_ids.at(0), read_tags()}};
        });
        Serve(action::tag_siblings, [](const std::optional<ServiceKey>&) {
            return ServiceKeysToStatusesToPairs{
                {LOCAL, {{CONTENT_STATUS_CURRENT, {{"old", "new"}, {"older", "new"}, {"alone", "ideal"}}}}}};
        });
        Serve(action::tag_parents, [](const std::optional<ServiceKey>&) {
            return ServiceKeysToStatusesToPairs{{LOCAL, {{CONTENT_STATUS_CURRENT, {{"child", "parent"}}}}}};
        });
        Serve(action::tag_censorship,
              [](const std::optional<ServiceKey>&) { return std::vector{TagCensorshipRule{LOCAL, true, {"hidden"}}}; });
    }
    ~StandInDB() override { Stop(); }

    inline static const ServiceKey LOCAL = DEFAULT_LOCAL_TAG_SERVICE_KEY;

    std::vector<std::pair<ServiceKeysToContentUpdates, bool>> written;
    std::atomic<bool> disk_is_full = false;
    std::optional<YamlValue> share;
    int share_reads = 0;
    std::function<TagsManager::Ptr()> read_tags;
    ServicePtr booru = GenerateService(LOCAL_BOORU_SERVICE_KEY, LOCAL_BOORU, "local booru");

protected:
    void CreateDB() override {
        db_.Execute("CREATE TABLE version (version INTEGER);");
        db_.Execute("INSERT INTO version (version) VALUES (?);", SOFTWARE_VERSION);
    }
    void UpdateDB(int) override {}
    void ManageDBError(JobDatabase& job, std::exception_ptr error) override { job.PutResult(error); }
};

class MediaManagers : public testing::Test {
protected:
    MediaManagers() {
        db.Start();
        services->Refresh(db);
    }
    ~MediaManagers() override {
        db.Stop();
        schedulers.Shutdown();
        workers.Shutdown();
        workers.Join();
    }

    test::TemporaryFolder folder;
    Publisher publisher;
    WorkerPools workers;
    SerialQueue queue{workers, "subscribers"};
    JobSchedulers schedulers{workers};
    StandInDB db{publisher, workers, folder.path()};
    std::shared_ptr<ServicesManager> services = std::make_shared<ServicesManager>(publisher);
};

ServiceKeysToContentUpdates Change(ContentType type, ContentUpdateAction action, ContentUpdateRow row = Hashes{HASH}) {
    return {{COMBINED_LOCAL_FILE_SERVICE_KEY, {ContentUpdate(type, action, std::move(row))}}};
}

TEST_F(MediaManagers, RefreshOfTagsKeepsAnEditThatOvertakesIt) {
    auto cache = std::make_shared<MediaResultCache>();
    cache->Connect(db, publisher, workers);
    MediaResultPtr file = MakeFile(HASH);
    cache->AddMediaResults({file});

    ServiceKeysToStatusesToTags stored;
    TagSet& current = stored[StandInDB::LOCAL][CONTENT_STATUS_CURRENT] = {"synchronised"};
    db.read_tags = [&] {
        auto answer = std::make_shared<TagsManager>(stored, nullptr);
        if (current.insert(TagText("typed"))) {
            cache->ProcessContentUpdates(std::make_shared<ServiceKeysToContentUpdates>(ServiceKeysToContentUpdates{
                {StandInDB::LOCAL, {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"typed", {HASH}}}}}}));
        }
        return answer;
    };
    auto refreshed = std::make_shared<bool>(false);
    publisher.sub(topic::notify_new_force_refresh_tags_gui, std::weak_ptr(refreshed), [&] { *refreshed = true; });
    cache->NewForceRefreshTags();
    for (int i = 0; i < 1000 && !*refreshed; ++i) {
        publisher.WaitOnPub(0.01);
        publisher.Process();
    }
    cache->Disconnect();
    EXPECT_THAT(file->GetTagsManager()->GetCurrent(), ElementsAre("synchronised", "typed"));
}

TEST_F(MediaManagers, EditsAreUndoneAndDoneAgain) {
    auto manager = std::make_shared<UndoManager>(publisher, db, *services);
    manager->Start();
    auto archive = Change(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE);
    auto inbox = Change(CONTENT_TYPE_FILES, CONTENT_UPDATE_INBOX);
    manager->AddCommand(archive);
    manager->AddCommand(Change(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE));  // for good
    publisher.pub(topic::undo);
    publisher.pub(topic::undo);
    publisher.Process();
    EXPECT_THAT(db.written, ElementsAre(Pair(inbox, true)));
    EXPECT_FALSE(manager->GetUndoRedoStrings().first);
    EXPECT_THAT(manager->GetUndoRedoStrings().second, testing::Optional(testing::HasSubstr("redo archive")));

    publisher.pub(topic::redo);
    publisher.Process();
    EXPECT_EQ(db.written.back().first, archive);

    manager->Undo();
    MappingRow row{"a tag", {HASH}};
    manager->AddCommand(Change(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, row));
    manager->Redo();
    EXPECT_EQ(db.written.size(), 3);
    manager->Undo();
    EXPECT_EQ(db.written.back().first, Change(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_DELETE, row));

    const ServiceKey deleted("deleted");
    for (const ServiceKey& key : {deleted, LOCAL_BOORU_SERVICE_KEY, deleted, deleted}) {
        manager->AddCommand({{key, {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, row}}}});
    }
    manager->Undo();
    publisher.pub(topic::notify_new_services_gui);
    publisher.Process();
    EXPECT_THAT(manager->GetUndoRedoStrings(),
                Pair(testing::Optional(testing::HasSubstr("undo local booru")), std::nullopt));
}

TEST_F(MediaManagers, UndoMeansWhatWasThereWhenItWasPressed) {
    auto manager = std::make_shared<UndoManager>(publisher, db, *services);
    manager->Start(&queue);
    std::promise<void> earlier_steps;
    queue.Add([earlier = earlier_steps.get_future().share()] { earlier.wait(); });  // may begin after this test

    manager->AddCommand(Change(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE));
    publisher.pub(topic::undo);
    publisher.Process();
    manager->AddCommand(Change(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"a tag", {HASH}}));
    earlier_steps.set_value();
    db.CommitChanges();
    EXPECT_THAT(db.written, ElementsAre(Pair(Change(CONTENT_TYPE_FILES, CONTENT_UPDATE_INBOX), true)));
    EXPECT_THAT(manager->GetUndoRedoStrings().first, testing::Optional(testing::HasSubstr("add tags for 1 file")));
}

TEST_F(MediaManagers, FailedUndoOrRedoCanBeTriedAgain) {
    auto manager = std::make_shared<UndoManager>(publisher, db, *services);
    manager->AddCommand(Change(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE));
    ContentUpdate petition(CONTENT_TYPE_FILES, CONTENT_UPDATE_PETITION, Hashes{HASH}, "it is blurred");
    manager->AddCommand({{COMBINED_LOCAL_FILE_SERVICE_KEY, {petition}}});
    for (auto step : {&UndoManager::Undo, &UndoManager::Redo}) {
        db.disk_is_full = true;
        EXPECT_THROW(std::invoke(step, manager), DBException);
        db.disk_is_full = false;
        std::invoke(step, manager);
    }
    ASSERT_THAT(db.written, ElementsAre(Pair(Change(CONTENT_TYPE_FILES, CONTENT_UPDATE_RESCIND_PETITION), true),
                                        Pair(Change(CONTENT_TYPE_FILES, CONTENT_UPDATE_PETITION), true)));
    EXPECT_EQ(db.written.back().first.begin()->second.front().GetReason(), "it is blurred");
}

TEST_F(MediaManagers, ViewsAreGatheredAndWrittenTogether) {
    using enum FileViewingStatsManager::ViewType;
    ClientOptions options;
    FileViewingStatsManager manager(publisher, db, options);
    int shown = 0;
    publisher.sub(topic::content_updates_gui, std::weak_ptr(services), [&] { ++shown; });

    manager.FinishViewing(PREVIEW, HASH, 3);  // too short
    manager.FinishViewing(PREVIEW, HASH, 200);
    manager.FinishViewing(MEDIA, HASH, 10);
    manager.FinishViewing(MEDIA_DUPLICATES_FILTER, HASH, 10);  // does not count
    options.SetBoolean("file_viewing_statistics_active_on_dupe_filter", true);
    manager.FinishViewing(MEDIA_DUPLICATES_FILTER, HASH, 5);
    options.SetBoolean("file_viewing_statistics_active", false);
    manager.FinishViewing(MEDIA, HASH, 10);
    publisher.Process();
    EXPECT_EQ(shown, 3);

    manager.Flush();
    manager.Flush();
    EXPECT_THAT(
        db.written,
        ElementsAre(Pair(
            Change(CONTENT_TYPE_FILE_VIEWING_STATS, CONTENT_UPDATE_ADD, ViewingStatsRow{HASH, 1, 60, 2, 15}), false)));
}

TEST_F(MediaManagers, ViewsThatCouldNotBeWrittenAreWrittenLater) {
    using enum FileViewingStatsManager::ViewType;
    ClientOptions options;
    FileViewingStatsManager manager(publisher, db, options);
    manager.FinishViewing(MEDIA, HASH, 10);
    db.disk_is_full = true;
    EXPECT_THROW(manager.Flush(), DBException);
    db.disk_is_full = false;
    manager.FinishViewing(MEDIA, HASH, 5);
    manager.Flush();
    EXPECT_THAT(
        db.written,
        ElementsAre(Pair(
            Change(CONTENT_TYPE_FILE_VIEWING_STATS, CONTENT_UPDATE_ADD, ViewingStatsRow{HASH, 0, 0, 2, 15}), false)));
}

TEST_F(MediaManagers, SharesAreShownToWhoeverMaySeeThem) {
    test::TestClock clock;
    auto cache = std::make_shared<LocalBooruCache>(publisher, db, *services);
    cache->Start();
    EXPECT_THROW(cache->CheckShareAuthorised(SHARE), NotFoundException);

    YamlValue share;
    share.Set("name", "holidays");
    share.Set("text", "");
    share.Set("timeout", GetNow() + 100);
    share.Set("hashes", std::vector{HASH});
    db.share = share;
    publisher.pub(topic::refresh_local_booru_shares);
    publisher.Process();
    EXPECT_EQ(cache->GetGalleryInfo(SHARE)->name, "holidays");
    EXPECT_EQ(cache->GetPageInfo(SHARE, HASH).media_result->GetHash(), HASH);
    EXPECT_THROW(cache->CheckFileAuthorised(SHARE, OTHER_HASH), NotFoundException);
    EXPECT_EQ(db.share_reads, 1);

    clock.Advance(102);
    EXPECT_THROW(cache->CheckFileAuthorised(SHARE, HASH), InsufficientCredentialsException);
    EXPECT_EQ(cache->GetMediaResult(SHARE, HASH)->GetHash(), HASH);
}

TEST_F(MediaManagers, TagRulesHoldForSearchTerms) {
    auto siblings = std::make_shared<TagSiblingsManager>(publisher, schedulers, *services);
    auto parents = std::make_shared<TagParentsManager>(publisher, schedulers, *siblings);
    auto censorship = std::make_shared<TagCensorshipManager>(publisher, *siblings);
    siblings->Refresh(db);
    parents->Refresh(db);
    censorship->Refresh(db);

    auto tag = [](const char* text, int64_t count = 0) {
        return Predicate(PREDICATE_TYPE_TAG, std::string(text), true, {count, std::nullopt});
    };
    Predicates collapsed = CollapsePredicates(
        *siblings, StandInDB::LOCAL,
        {tag("old", 1), tag("new", 2), tag("older", 4), tag("alone", 8), tag("other", 16), SYSTEM_PREDICATE_INBOX});
    std::vector<std::pair<std::string, PredicateCount>> counts;
    for (size_t i = 1; i < collapsed.size(); ++i) {
        counts.emplace_back(collapsed[i].GetValue<std::string>(), collapsed[i].GetCurrentCount());
    }
    EXPECT_EQ(collapsed.front(), SYSTEM_PREDICATE_INBOX);
    EXPECT_THAT(counts, testing::UnorderedElementsAre(Pair("new", PredicateCount{4, 7}),
                                                      Pair("ideal", PredicateCount{8, std::nullopt}),
                                                      Pair("other", PredicateCount{16, std::nullopt})));

    EXPECT_THAT(
        ExpandPredicates(*parents, StandInDB::LOCAL, {tag("child"), SYSTEM_PREDICATE_INBOX}),
        ElementsAre(tag("child"), Predicate(PREDICATE_TYPE_PARENT, std::string("parent")), SYSTEM_PREDICATE_INBOX));
    EXPECT_THAT(FilterPredicates(*censorship, StandInDB::LOCAL, {tag("hidden"), tag("b"), SYSTEM_PREDICATE_INBOX}),
                ElementsAre(tag("b"), SYSTEM_PREDICATE_INBOX));
}

}  // namespace
}  // namespace tarvel::client
