#include <gmock/gmock.h>

#include "client/core/tag_rules/TagSiblings.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/text/Text.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const ServiceKey TAGS{"some tags"};
const ServiceKey MORE_TAGS{"more tags"};
const ServiceKey REPOSITORY{"repository"};
const ServiceKey STARS{"stars"};
const Hash HASH{"hash"};

// One pair, which a test may change.
class OnePair : public TagSiblings {
public:
    void Set(std::string bad, std::string good) {
        bad_ = std::move(bad);
        good_ = std::move(good);
        ++generation_;
    }
    uint64_t GetGeneration() const override { return generation_; }
    std::string CollapseTag(const ServiceKey&, std::string_view tag) const override {
        return tag == bad_ ? good_ : std::string(tag);
    }
    StatusesToTags CollapseStatusesToTags(const ServiceKey& service_key, const StatusesToTags& tags) const override {
        StatusesToTags result;
        for (size_t i = 0; i < tags.tags.size(); ++i) {
            for (const TagText& tag : tags.tags[i]) result.tags[i].insert(TagText(CollapseTag(service_key, tag)));
        }
        return result;
    }
    std::vector<std::string> GetAllSiblings(const ServiceKey&, std::string_view tag) const override {
        return {std::string(tag)};
    }

private:
    std::string bad_, good_;
    uint64_t generation_ = 0;
};

class MediaResultTest : public testing::Test {
protected:
    void SetTags(ServiceKeysToStatusesToTags tags) {
        file.SetTagsManager(std::make_shared<TagsManager>(std::move(tags), &siblings));
    }
    void Tag(ContentUpdateAction action, const char* tag) {
        file.ProcessContentUpdate(TAGS, {CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, {HASH}}});
    }
    void Files(const ServiceKey& service_key, ContentUpdateAction action) {
        file.ProcessContentUpdate(service_key, {CONTENT_TYPE_FILES, action, Hashes{HASH}});
    }

    test::TestClock clock{1000};
    OnePair siblings;
    MediaResult file{FileInfoManager{1, HASH, {}, IMAGE_JPEG, {}, {}, {}, {}, {}, {}},
                     std::make_shared<TagsManager>(ServiceKeysToStatusesToTags(), &siblings),
                     std::make_shared<LocationsManager>(), std::make_shared<RatingsManager>(),
                     std::make_shared<FileViewingStats>()};
};

TEST_F(MediaResultTest, TagUpdates) {
    Tag(CONTENT_UPDATE_PEND, "a");
    EXPECT_THAT(file.GetTagsManager()->GetPending(TAGS), ElementsAre("a"));
    Tag(CONTENT_UPDATE_PETITION, "a");  // not current
    EXPECT_THAT(file.GetTagsManager()->GetPetitioned(TAGS), IsEmpty());

    Tag(CONTENT_UPDATE_ADD, "a");
    auto before = file.GetTagsManager();
    EXPECT_THAT(before->GetCurrent(TAGS), ElementsAre("a"));
    EXPECT_THAT(before->GetPending(TAGS), IsEmpty());
    Tag(CONTENT_UPDATE_PEND, "a");  // already current
    EXPECT_EQ(file.GetTagsManager(), before);

    Tag(CONTENT_UPDATE_PETITION, "a");
    EXPECT_THAT(file.GetTagsManager()->GetPetitioned(TAGS), ElementsAre("a"));
    Tag(CONTENT_UPDATE_DELETE, "a");
    auto after = file.GetTagsManager();
    EXPECT_THAT(after->GetCurrent(TAGS), IsEmpty());
    EXPECT_THAT(after->GetPetitioned(TAGS), IsEmpty());
    EXPECT_THAT(after->GetDeleted(TAGS), ElementsAre("a"));
    EXPECT_THAT(before->GetCurrent(TAGS), ElementsAre("a"));  // a reader keeps what it took

    Tag(CONTENT_UPDATE_PEND, "b");
    file.DeletePending(TAGS);
    EXPECT_THAT(file.GetTagsManager()->GetPending(), IsEmpty());
    file.ResetService(TAGS);
    EXPECT_THAT(file.GetTagsManager()->GetServiceKeysToStatusesToTags(), IsEmpty());
}

TEST_F(MediaResultTest, CombinedTagsFollowSiblings) {
    ServiceKeysToStatusesToTags tags;
    tags[TAGS][CONTENT_STATUS_CURRENT] = {"creator:b", "creator:a", "bad", "page:10", "page:9"};
    tags[MORE_TAGS][CONTENT_STATUS_PENDING] = {"good", "creator:a", "creators:c"};
    SetTags(tags);
    auto manager = file.GetTagsManager();
    EXPECT_TRUE(manager->HasTag("bad"));
    siblings.Set("bad", "good");
    EXPECT_FALSE(manager->HasTag("bad"));
    EXPECT_TRUE(manager->HasTag("good"));
    EXPECT_TRUE(manager->GetCurrent(TAGS).contains("bad"));
    EXPECT_EQ(manager->GetNumTags(COMBINED_TAG_SERVICE_KEY, true, true), 8u);

    EXPECT_THAT(manager->GetNamespaceSlice({"creator", "absent"}), ElementsAre("creator:a", "creator:b"));
    auto slices = manager->GetComparableNamespaceSlice({"page", "creator"});
    EXPECT_THAT(slices, ElementsAre(ElementsAre(HumanTextSortKey("9"), HumanTextSortKey("10")),
                                    ElementsAre(HumanTextSortKey("a"), HumanTextSortKey("b"))));
}

TEST_F(MediaResultTest, FileMovesBetweenLocalServices) {
    auto current = [this] {
        std::vector<ServiceKey> keys;
        auto locations = file.GetLocationsManager();
        for (const auto& [key, timestamp] : locations->current) keys.push_back(key);
        return keys;
    };
    Files(LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_DELETE);  // was never there
    EXPECT_THAT(current(), IsEmpty());
    Files(LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_UNDELETE);
    EXPECT_THAT(current(), IsEmpty());

    Files(LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_ADD);
    EXPECT_THAT(current(), ElementsAre(COMBINED_LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY));
    EXPECT_TRUE(file.GetInbox());
    Files(COMBINED_LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_ARCHIVE);

    clock.Set(2000);
    Files(LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_DELETE);
    EXPECT_THAT(current(), ElementsAre(COMBINED_LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY));
    EXPECT_EQ(file.GetLocationsManager()->GetTimestamp(TRASH_SERVICE_KEY), 2000);

    Files(LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_UNDELETE);
    EXPECT_THAT(current(), ElementsAre(COMBINED_LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY));
    EXPECT_EQ(file.GetLocationsManager()->GetTimestamp(LOCAL_FILE_SERVICE_KEY), 1000);
    EXPECT_FALSE(file.GetInbox());

    Files(LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_DELETE);
    Files(LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_ADD);  // out of the trash: stays archived
    EXPECT_FALSE(file.GetInbox());
    EXPECT_FALSE(file.GetLocationsManager()->IsTrashed());

    Files(COMBINED_LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_INBOX);
    Files(LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_DELETE);
    Files(TRASH_SERVICE_KEY, CONTENT_UPDATE_DELETE);
    EXPECT_THAT(current(), IsEmpty());
    EXPECT_FALSE(file.GetInbox());
    EXPECT_TRUE(file.GetLocationsManager()->deleted.contains(COMBINED_LOCAL_FILE_SERVICE_KEY));
}

TEST_F(MediaResultTest, RepositoriesRatingsURLsAndViews) {
    Files(REPOSITORY, CONTENT_UPDATE_PEND);
    EXPECT_THAT(file.GetLocationsManager()->GetPendingRemote(), ElementsAre(REPOSITORY));
    file.DeletePending(REPOSITORY);
    EXPECT_THAT(file.GetLocationsManager()->pending, IsEmpty());

    auto rate = [this](std::optional<double> rating) {
        file.ProcessContentUpdate(STARS, {CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{rating, {HASH}}});
    };
    rate(std::nullopt);
    EXPECT_THAT(file.GetRatingsManager()->ratings, IsEmpty());
    rate(0.5);
    EXPECT_THAT(file.GetRatingsManager()->GetRatingSlice({STARS, TAGS}), ElementsAre(std::pair(STARS, 0.5)));
    rate(std::nullopt);
    EXPECT_THAT(file.GetRatingsManager()->ratings, IsEmpty());

    auto duplicate = file.Duplicate();
    file.ProcessContentUpdate(COMBINED_LOCAL_FILE_SERVICE_KEY,
                              {CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{{"https://a", "https://b"}, {HASH}}});
    file.ProcessContentUpdate(COMBINED_LOCAL_FILE_SERVICE_KEY,
                              {CONTENT_TYPE_URLS, CONTENT_UPDATE_DELETE, URLsRow{{"https://a"}, {HASH}}});
    EXPECT_THAT(file.GetLocationsManager()->urls, ElementsAre("https://b"));
    EXPECT_THAT(duplicate->GetLocationsManager()->urls, IsEmpty());

    file.ProcessContentUpdate(COMBINED_LOCAL_FILE_SERVICE_KEY, {CONTENT_TYPE_FILE_VIEWING_STATS, CONTENT_UPDATE_ADD,
                                                                ViewingStatsRow{HASH, 1, 5, 1000, 65}});
    EXPECT_EQ(file.GetFileViewingStats()->GetPrettyCombinedLine(), "viewed 1,001 times, totalling 1 minute 10 seconds");
}

// Also a place for the thread sanitizer to look at.
TEST_F(MediaResultTest, ReadersAndWritersOnManyThreads) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([this, i] {
            for (int j = 0; j < 200; ++j) {
                Tag(CONTENT_UPDATE_ADD, std::to_string(i * 1000 + j).c_str());
                file.GetTagsManager()->GetCombined();
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(file.GetTagsManager()->GetNumTags(COMBINED_TAG_SERVICE_KEY), 800u);
}

}  // namespace
}  // namespace tarvel::client
