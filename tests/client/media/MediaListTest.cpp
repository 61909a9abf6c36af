#include <ctime>

#include <gmock/gmock.h>

#include "client/core/services/KnownServices.h"
#include "client/media/lists/MediaList.h"
#include "client/media/lists/MediaListOptions.h"
#include "client/media/lists/MediaTagCounts.h"
#include "foundation/runtime/threads/Publisher.h"
#include "tests/support/TestClock.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

const ServiceKey TAGS{"tags"};
const ServiceKey REPOSITORY{"repository"};
const ServiceKey LIKES{"likes"};
const ServiceKey MORE_LIKES{"more likes"};

struct Services : test::FakeServices {
    Services()
        : FakeServices(
              {{LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_DOMAIN, "my files"}, {REPOSITORY, FILE_REPOSITORY, "repository"}}) {}
};

class Options : public MediaListOptions {
public:
    bool RemoveTrashedFiles() const override { return remove_trashed_files; }
    MediaViewerAction GetMediaShowAction(Mime mime) const override {
        return mime == APPLICATION_PDF ? MEDIA_VIEWER_ACTION_DO_NOT_SHOW : MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL;
    }
    bool remove_trashed_files = false;
};

struct File {
    const char* name;
    std::optional<int64_t> size;
    std::optional<int64_t> imported = 0;
    TagSet tags = {};
    std::map<ServiceKey, double> ratings = {};
    Mime mime = IMAGE_JPEG;
};

MediaResultPtr MakeFile(const File& file) {
    LocationsManager locations;
    locations.current[COMBINED_LOCAL_FILE_SERVICE_KEY] = file.imported;
    locations.current[LOCAL_FILE_SERVICE_KEY] = 999;
    if (file.size == 1) locations.current[REPOSITORY] = 5;
    ServiceKeysToStatusesToTags tags;
    tags[TAGS][CONTENT_STATUS_CURRENT] = file.tags;
    return std::make_shared<MediaResult>(
        FileInfoManager{1, Hash(std::string(file.name)), file.size, file.mime, {}, {}, {}, {}, {}, {}},
        std::make_shared<TagsManager>(std::move(tags), nullptr), std::make_shared<LocationsManager>(locations),
        std::make_shared<RatingsManager>(RatingsManager{file.ratings}), std::make_shared<FileViewingStats>());
}

class MediaListTest : public testing::Test {
protected:
    void Add(const std::vector<File>& files) {
        for (const File& file : files) list.AddMediaResults({MakeFile(file)});
    }
    // "a b,c": the collected ones together.
    static std::string Names(const MediaList& list) {
        std::string names;
        for (const MediaPtr& media : list.GetSortedMedia()) {
            if (!names.empty()) names += ' ';
            std::string item;
            for (const Hash& hash : media->GetHashes()) item += (item.empty() ? "" : ",") + hash.str();
            names += item;
        }
        return names;
    }
    static ContentUpdatesPtr Deletion(const ServiceKey& service_key, const Hashes& hashes) {
        return std::make_shared<ServiceKeysToContentUpdates>(ServiceKeysToContentUpdates{
            {service_key, {ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, hashes)}}});
    }

    Services services;
    Options options;
    MediaList list{services, options, LOCAL_FILE_SERVICE_KEY};
};

TEST_F(MediaListTest, Sorts) {
    Add({{"a", 5, 3, {"page:10"}},
         {"b", 5, 1, {"page:9", "page:11"}},
         {"c", {}, 2, {"page:9"}},
         {"d", 7, {}, {"x:1"}}});
    struct Case {
        MediaSort sort;
        const char* order;
    } cases[] = {
        {MediaSort(SORT_FILES_BY_FILESIZE), "c b a d"},  // ties: the one that came first
        {MediaSort(SORT_FILES_BY_FILESIZE, SORT_DESC), "d b a c"},
        {MediaSort(SORT_FILES_BY_IMPORT_TIME), "d b c a"},
        {MediaSort(SORT_FILES_BY_NUM_TAGS, SORT_DESC), "b d c a"},
        {MediaSort(MediaSort::Namespaces{"page"}), "d c b a"},
        {MediaSort(MediaSort::Namespaces{"x", "page"}), "c b a d"},
        {MediaSort(SORT_FILES_BY_MIME), "d b c a"},
    };
    for (const Case& c : cases) {
        list.Sort(c.sort);
        EXPECT_EQ(Names(list), c.order) << c.sort.GetSortTypeString(services);
    }
    list.Sort(MediaSort(SORT_FILES_BY_RANDOM));
    EXPECT_THAT(list.GetHashes(), UnorderedElementsAre(Hash("a"), Hash("b"), Hash("c"), Hash("d")));
}

TEST_F(MediaListTest, Collects) {
    Add({{"a", 1, 1, {"series:s", "page:1"}, {{LIKES, 1}}},
         {"b", 2, 4, {"series:s"}, {{MORE_LIKES, 1}}, APPLICATION_PDF},
         {"c", 4, 9, {"other"}},
         {"d", {}, 2, {}}});
    MediaCollect collect;
    collect.namespaces = {"series"};
    list.Collect(collect);
    list.Sort(MediaSort(SORT_FILES_BY_IMPORT_TIME, SORT_DESC));
    EXPECT_EQ(Names(list), "c,d b,a");
    list.Sort(MediaSort());
    EXPECT_EQ(Names(list), "a,b d,c");
    const Media& collection = *list.GetFirst();
    EXPECT_EQ(collection.GetSize(), 3);
    EXPECT_TRUE(collection.GetTagsManager()->HasTag("page:1"));
    EXPECT_FALSE(collection.GetLocationsManager()->current.contains(REPOSITORY));  // only one of them is there
    EXPECT_TRUE(collection.GetLocationsManager()->current.contains(LOCAL_FILE_SERVICE_KEY));
    EXPECT_THAT(collection.GetPrettyInfoLines(services, options), ElementsAre("3B collection (2 files)"));
    EXPECT_FALSE(list.GetLast()->IsSizeDefinite());
    EXPECT_EQ(list.GetNumFiles(), 4u);
    EXPECT_EQ(list.GenerateMediaResults().size(), 4u);
    MediaList::ResultsQuery query;
    query.for_media_viewer = true;
    query.unrated = LIKES;
    EXPECT_EQ(list.GenerateMediaResults(query).size(), 2u);
    EXPECT_TRUE(list.HasMedia(*list.GetFlatMedia().front()));
    EXPECT_THAT(list.GetMedia({Hash("a"), Hash("b"), Hash("absent")}), ElementsAre(list.GetFirst()));
    Hashes hashes = {Hash("a"), Hash("b"), Hash("absent")};
    for (int i = 0; i < 2; ++i) {
        const ContentUpdate tagged(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"tag", hashes});
        EXPECT_THAT(list.GetMediaChangedBy(tagged), ElementsAre(list.GetFirst()));
        for (int j = 0; j < 9; ++j) hashes.insert(Hash("elsewhere " + std::to_string(j)));  // more than the list has
    }

    collect.collect_unmatched = false;
    list.Collect(collect);
    EXPECT_EQ(Names(list), "d c a,b");

    collect.namespaces = {};
    collect.rating_service_keys = {LIKES, MORE_LIKES};
    list.Collect(collect);
    EXPECT_EQ(list.GetSortedMedia().size(), 4u);  // liked on different services

    list.Collect(MediaCollect());
    list.Sort();
    EXPECT_EQ(Names(list), "d a b c");
}

TEST_F(MediaListTest, TagCounts) {
    Add({{"a", 1, 1, {"x:1", "b"}}, {"b", 2, 2, {"x:1"}}, {"c", 3, 3, {"b"}}});
    MediaCollect collect;
    collect.namespaces = {"x"};
    list.Collect(collect);
    for (const ServiceKey& service_key : {TAGS, COMBINED_TAG_SERVICE_KEY}) {
        auto counts = GetMediasTagCount(list.GetSortedMedia(), service_key);
        EXPECT_EQ(counts[CONTENT_STATUS_CURRENT], (TagCounts{{TagText("x:1"), 2}, {TagText("b"), 2}}));
        EXPECT_TRUE(counts[CONTENT_STATUS_PENDING].empty());
    }
}

TEST_F(MediaListTest, Navigation) {
    Add({{"a", 1}, {"b", 2}, {"c", 3}});
    EXPECT_EQ(list.GetNext(list.GetLast().get()), list.GetFirst());
    EXPECT_EQ(list.GetPrevious(list.GetFirst().get()), list.GetLast());
    EXPECT_EQ(list.GetNext(nullptr), nullptr);
    Add({{"b", 2}, {"d", 4}});
    EXPECT_EQ(list.GetMediaIndex(*list.GetLast()), 3u);
    MediaSingleton stranger(list.GetFlatMedia().front()->GetMediaResult());  // the same file, but another item
    EXPECT_FALSE(list.HasMedia(stranger));
    EXPECT_THROW(list.GetMediaIndex(stranger), DataMissing);
    EXPECT_EQ(DumpJson(list.GetAPIInfoDict(false)), R"({"num_files": 4, "hashes": ["61", "62", "63", "64"]})");
}

TEST_F(MediaListTest, ListsThatShareTheirFilesChangeAlone) {
    Add({{"a1", 1}, {"a2", 2}, {"a3", 3, 0, {}, {}, APPLICATION_PDF}, {"b", 4}});
    MediaList::ResultsQuery query;
    query.for_media_viewer = true;
    for (bool is_collected : {false, true}) {
        MediaCollect collect;
        if (is_collected) collect.namespaces = {"series"};
        list.Collect(collect);
        list.Sort();
        MediaList viewer(list, LOCAL_FILE_SERVICE_KEY, query);
        EXPECT_EQ(Names(viewer), "a1 a2 b");
        MediaList copy(viewer);
        EXPECT_EQ(copy.GetMediaIndex(*viewer.GetLast()), 2u);

        viewer.RemoveMediaByHashes({Hash("a1")});
        copy.AddMediaResults({MakeFile({"a4", 5})});
        EXPECT_EQ(Names(viewer), "a2 b");
        EXPECT_EQ(viewer.GetMediaIndex(*viewer.GetLast()), 1u);
        EXPECT_FALSE(viewer.HasAnyOfTheseHashes({Hash("a1"), Hash("a3"), Hash("a4")}));
        EXPECT_EQ(Names(copy), "a1 a2 b a4");
        EXPECT_EQ(copy.GetMediaIndex(*copy.GetLast()), 3u);
        EXPECT_EQ(copy.GetNumFiles(), 4u);
        EXPECT_EQ(list.GetNumFiles(), 4u);
        EXPECT_TRUE(list.HasAnyOfTheseHashes({Hash("a1")}));
        EXPECT_FALSE(list.HasAnyOfTheseHashes({Hash("a4")}));
    }
}

TEST_F(MediaListTest, FilesLeaveView) {
    struct Case {
        ServiceKey page, deleted_from;
        bool remove_trashed_files, gone;
    } cases[] = {
        {LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY, false, false},
        {LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY, true, true},
        {LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY, false, true},
        {COMBINED_LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY, false, false},
        {COMBINED_LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY, true, true},
        {TRASH_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY, true, false},
        {TRASH_SERVICE_KEY, COMBINED_LOCAL_FILE_SERVICE_KEY, false, true},
        {REPOSITORY, REPOSITORY, false, true},
        {REPOSITORY, TRASH_SERVICE_KEY, true, false},
        {COMBINED_FILE_SERVICE_KEY, TRASH_SERVICE_KEY, true, false},
    };
    for (const Case& c : cases) {
        options.remove_trashed_files = c.remove_trashed_files;
        MediaList page(services, options, c.page);
        page.AddMediaResults({MakeFile({"a", 1}), MakeFile({"b", 2})});
        page.ProcessContentUpdates(Deletion(c.deleted_from, {Hash("a")}));
        EXPECT_EQ(Names(page), c.gone ? "b" : "a b") << c.page.str() << " " << c.deleted_from.str();
    }
}

// Each open or closed page of a client hears of each change, on the GUI thread.
TEST_F(MediaListTest, PagesHearOfManyTaggedFilesWithoutCopyingThem) {
    Add({{"a", 1}, {"b", 2}});
    Hashes hashes = {Hash("a")};
    for (int i = 0; i < 20'000; ++i) hashes.insert(Hash("the hash of another file " + std::to_string(i)));
    const auto updates = std::make_shared<ServiceKeysToContentUpdates>();
    (*updates)[TAGS].emplace_back(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"tag", hashes});

    const auto measure = [](const auto& act) {
        const std::clock_t start = std::clock();
        act();
        return std::clock() - start;
    };
    const auto copying = measure([&] {
        for (int i = 0; i < 10; ++i) EXPECT_EQ(Hashes(hashes).size(), 20'001u);
    });
    const auto hearing = measure([&] {
        for (int page = 0; page < 100; ++page) {
            list.ProcessContentUpdates(updates);
            EXPECT_THAT(list.GetMediaChangedBy(updates->at(TAGS).front()), ElementsAre(list.GetFirst()));
        }
    });
    EXPECT_LT(hearing, copying);
}

TEST_F(MediaListTest, ListensAndShrinksCollections) {
    Publisher publisher;
    auto page = std::make_shared<ListeningMediaList>(services, options, REPOSITORY);
    page->Listen(publisher);
    page->AddMediaResults({MakeFile({"a", 1, 0, {"x:1"}}), MakeFile({"b", 2, 0, {"x:1"}}), MakeFile({"c", 4})});
    MediaCollect collect;
    collect.namespaces = {"x"};
    page->Collect(collect);
    page->Sort();
    EXPECT_TRUE(page->GetFirst()->GetTagsManager()->HasTag("x:1"));
    page->GetFlatMedia().front()->GetMediaResult()->SetTagsManager(MakeFile({"a", 1, 0, {"new"}})->GetTagsManager());
    publisher.pubimmediate(topic::notify_new_force_refresh_tags_gui);
    EXPECT_TRUE(page->GetFirst()->GetTagsManager()->HasTag("new"));

    publisher.pubimmediate(topic::content_updates_gui, Deletion(REPOSITORY, {Hash("a")}));
    EXPECT_EQ(Names(*page), "b c");
    EXPECT_EQ(page->GetFirst()->GetSize(), 2);
    publisher.pubimmediate(topic::content_updates_gui, Deletion(REPOSITORY, {Hash("b")}));
    EXPECT_EQ(Names(*page), "c");
    EXPECT_EQ(page->GetNumFiles(), 1u);
    publisher.pubimmediate(topic::service_updates_gui,
                           std::make_shared<ServiceKeysToServiceUpdates>(
                               ServiceKeysToServiceUpdates{{REPOSITORY, {{SERVICE_UPDATE_RESET, std::nullopt}}}}));
    EXPECT_TRUE(page->HasNoMedia());
}

TEST_F(MediaListTest, InfoLines) {
    test::TestClock clock(1000);
    MediaResultPtr file = MakeFile({"a", 1, 940});
    EXPECT_THAT(
        MediaSingleton(file).GetPrettyInfoLines(services, options),
        ElementsAre("1B image/jpg", "imported 1 minute ago", "uploaded to repository 16 minutes 35 seconds ago"));
    EXPECT_THAT(file->GetLocationsManager()->GetRemoteLocationStrings(services), ElementsAre("repository"));
}

}  // namespace
}  // namespace tarvel::client
