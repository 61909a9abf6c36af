#include <random>

#include "client/core/import_options/TagImportOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/parsing/ParseFormulaJSON.h"
#include "client/downloader/seeds/GallerySeed.h"
#include "client/downloader/seeds/GallerySeedLog.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/results/MediaResult.h"
#include "tests/support/downloader/ImporterTest.h"

namespace tarvel::client {
namespace {

using test::TestSite;
using testing::ElementsAre;
using testing::StartsWith;

FileSeedPtr MakeSeed(std::string url, ImportStatus status = STATUS_UNKNOWN) {
    auto seed = std::make_shared<FileSeed>(FILE_SEED_TYPE_URL, std::move(url));
    seed->SetStatus(status);
    return seed;
}

std::vector<std::string> ListData(const FileSeedCache& cache) {
    std::vector<std::string> data;
    for (const FileSeedPtr& seed : cache.GetFileSeeds()) data.push_back(seed->GetData());
    return data;
}

class Seeds : public ImporterTest {
protected:
    void WorkOnQueue() {
        RunWhileTimePasses([&] {
            while (auto next = cache_.GetNextFileSeed(STATUS_UNKNOWN)) next->WorkOnURL(cache_, hooks_, file_, tag_);
        });
    }

    // Works on the whole queue, and returns the seed of the URL.
    FileSeedPtr Download(const std::string& url) {
        FileSeedPtr seed = MakeSeed(url);
        cache_.AddFileSeeds({seed});
        WorkOnQueue();
        return seed;
    }

    GallerySeed::Result Visit(const GallerySeedPtr& seed, std::optional<int64_t> limit = {}) {
        log_.AddGallerySeeds({seed});
        auto add = [&](const FileSeeds& seeds) { return UpdateFileSeedCacheWithFileSeeds(cache_, seeds, limit); };
        GallerySeed::Result result;
        RunWhileTimePasses([&] { result = seed->WorkOnURL(log_, {"download page", add, hooks_, file_}); });
        return result;
    }

    FileSeedCache cache_;
    GallerySeedLog log_;
    std::shared_ptr<FileImportOptions> file_ = std::make_shared<FileImportOptions>();
    TagImportOptionsPtr tag_ = MakeDefaultKindTagImportOptions();
    SeedHooks hooks_{
        [](const std::string& url, auto arguments) { return std::make_shared<NetworkJob>("GET", url, arguments); },
        GenerateSinglePopupNetworkJobPresentationContextFactory(std::make_shared<JobKey>())};
};

TEST_F(Seeds, QueueSkipsOtherSpellingsAndWhatIsNoURL) {
    EXPECT_EQ(2,
              cache_.AddFileSeeds({MakeSeed("http://example.com/a"), MakeSeed("mailto:x"), MakeSeed("/relative"),
                                   MakeSeed("https://www.example.com/a/"), MakeSeed("http://example.com/d?b=1&a=2")}));
    EXPECT_EQ(0, cache_.AddFileSeeds({MakeSeed("https://example.com/a")}));
    EXPECT_EQ(3, cache_.InsertFileSeeds(1, {MakeSeed("http://example.com/b"), MakeSeed("http://example.com/c"),
                                            MakeSeed("http://example.com/b"), MakeSeed("http://example.com/d?b=2&a=1"),
                                            MakeSeed("http://example.com/d?a=2&b=1")}));
    EXPECT_THAT(ListData(cache_), ElementsAre("http://example.com/a", "http://example.com/b", "http://example.com/c",
                                              "http://example.com/d?a=1&b=2", "http://example.com/d?a=2&b=1"));
}

TEST_F(Seeds, OnlyNewTagsBringAFinishedOneBack) {
    const auto add = [&](const char* tag) {
        const FileSeedPtr seed = MakeSeed("http://example.com/a", STATUS_SUCCESSFUL_AND_NEW);
        seed->SetFixedServiceKeysToTags(ServiceKeysToTags({{DEFAULT_LOCAL_TAG_SERVICE_KEY, {tag}}}));
        cache_.AddFileSeeds({seed});
        const ImportStatus status = cache_.GetFileSeeds().at(0)->GetStatus();
        cache_.GetFileSeeds().at(0)->SetStatus(STATUS_SUCCESSFUL_BUT_REDUNDANT);
        return status;
    };
    EXPECT_EQ(add("first"), STATUS_SUCCESSFUL_AND_NEW);
    EXPECT_EQ(add("first"), STATUS_SUCCESSFUL_BUT_REDUNDANT);
    EXPECT_EQ(add("second"), STATUS_UNKNOWN);
    cache_.GetFileSeeds().at(0)->SetStatus(STATUS_SKIPPED);
    EXPECT_EQ(add("third"), STATUS_SKIPPED);  // the user does not want it
}

// The queue keeps its counts and its place incrementally, so it is compared with a plain search after random changes.
TEST_F(Seeds, QueueStaysConsistent) {
    std::minstd_rand random(1);
    for (int step = 0; step < 2000; ++step) {
        FileSeeds seeds = cache_.GetFileSeeds();
        FileSeedPtr seed = seeds.empty() ? MakeSeed("http://example.com/") : seeds[random() % seeds.size()];
        switch (random() % 12) {
            case 0:
            case 1:
                cache_.InsertFileSeeds(random() % 30, {MakeSeed(fmt::format("http://example.com/{}", step))});
                break;
            case 2:
                cache_.RemoveFileSeeds({seed});
                break;
            case 3:
                cache_.AdvanceFileSeed(seed);
                break;
            case 4:
                cache_.DelayFileSeed(seed);
                break;
            case 5:
                cache_.RetryFailures();
                break;
            default:
                seed->SetStatus(std::array{STATUS_UNKNOWN, STATUS_ERROR, STATUS_VETOED, STATUS_SKIPPED}[random() % 4]);
                cache_.NotifyFileSeedsUpdated({seed});
        }
        seeds = cache_.GetFileSeeds();
        StatusesToCounts counts;
        for (size_t i = 0; i < seeds.size(); ++i) {
            ++counts[seeds[i]->GetStatus()];
            ASSERT_EQ(i, cache_.GetFileSeedIndex(*seeds[i]));
        }
        auto first = std::ranges::find(seeds, STATUS_UNKNOWN, &FileSeed::GetStatus);
        ASSERT_EQ(counts, cache_.GetStatusesToCounts());
        ASSERT_EQ(first == seeds.end() ? nullptr : *first, cache_.GetNextFileSeed(STATUS_UNKNOWN));
    }
}

TEST_F(Seeds, StatusTexts) {
    const std::pair<StatusesToCounts, FileSeedCacheStatus> cases[] = {
        {{}, {"", "", {0, 0}}},
        {{{STATUS_SUCCESSFUL_AND_NEW, 3}, {STATUS_SUCCESSFUL_BUT_REDUNDANT, 2}, {STATUS_UNKNOWN, 1}},
         {"5 successful (2 already in db)", "5/6", {5, 6}}},
        {{{STATUS_SUCCESSFUL_BUT_REDUNDANT, 2}, {STATUS_VETOED, 1}, {STATUS_DELETED, 4}, {STATUS_ERROR, 3}},
         {"2 successful (all already in db), 1 ignored, 4 previously deleted, 3 failed", "10 - 1Ig3F", {10, 10}}},
    };
    for (const auto& [counts, expected] : cases) EXPECT_EQ(expected, GenerateStatusesToCountsStatus(counts));
    EXPECT_EQ((GallerySeedLogStatus{"2 successful, 1 failed, 1 pending", {3, 4}}),
              GenerateGallerySeedLogStatus({{STATUS_SUCCESSFUL_AND_NEW, 2}, {STATUS_ERROR, 1}, {STATUS_UNKNOWN, 1}}));
}

TEST_F(Seeds, CompactionKeepsTheNewestAndTheUnfinished) {
    for (int i = 0; i < 300; ++i) {
        const std::string url = fmt::format("http://example.com/{}", i);
        cache_.AddFileSeeds({MakeSeed(url, i == 7 ? STATUS_UNKNOWN : STATUS_SUCCESSFUL_AND_NEW)});
        auto page = std::make_shared<GallerySeed>(url);
        page->SetStatus(STATUS_SUCCESSFUL_AND_NEW);
        log_.AddGallerySeeds({page});
    }
    EXPECT_FALSE(cache_.CanCompact(GetNow() - 100) || log_.CanCompact(GetNow() - 100));
    EXPECT_TRUE(cache_.CanCompact(GetNow() + 1) && log_.CanCompact(GetNow() + 1));
    cache_.Compact(GetNow() + 1);
    log_.Compact(GetNow() + 1);
    EXPECT_EQ(251u, cache_.size());
    EXPECT_EQ("http://example.com/7", ListData(cache_)[0]);
    EXPECT_EQ(100u, log_.size());
}

TEST_F(Seeds, APostIsImportedWithItsTagsAndURLsAndNeverFetchedAgain) {
    site_.AddPost({.tags = {"cat", "creator:someone"}, .time = GetNow() + 99999});
    FileSeedPtr seed = Download(site_.GetPostURL(1));
    EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, seed->GetStatus());
    EXPECT_LE(seed->GetSourceTimestamp(), GetNow() - 30);
    EXPECT_THAT(GetTags(TestSite::GetFileHash(1)), ElementsAre("cat", "creator:someone"));
    EXPECT_THAT(GetMedia(TestSite::GetFileHash(1))->GetLocationsManager()->urls,
                ElementsAre(site_.GetFileURL(1), site_.GetPostURL(1)));
    EXPECT_EQ(site_.GetPostURL(1), site_.GetRequests("/file/*").at(0).GetHeader("Referer"));

    cache_.RemoveFileSeeds({seed});
    seed = Download(site_.GetPostURL(1));
    EXPECT_EQ(STATUS_SUCCESSFUL_BUT_REDUNDANT, seed->GetStatus());
    EXPECT_THAT(seed->GetNote(), StartsWith("url recognised"));
    EXPECT_EQ(2, site_.CountRequests());
}

TEST_F(Seeds, APasswordInAURLIsNotStoredWithTheFile) {
    site_.AddPost({});
    const std::string url = site_.GetFileURL(1);
    const std::string url_with_password = fmt::format("http://me:secret@{}", url.substr(url.find("//") + 2));
    EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, Download(url_with_password)->GetStatus());
    EXPECT_TRUE(site_.GetRequests().at(0).GetHeader("Authorization"));
    EXPECT_THAT(GetMedia(TestSite::GetFileHash(1))->GetLocationsManager()->urls, ElementsAre(url));

    cache_.RemoveAllButUnknownFileSeeds();
    EXPECT_THAT(Download(url_with_password)->GetNote(), StartsWith("url recognised"));
}

TEST_F(Seeds, AKnownHashSavesTheDownload) {
    site_.AddPosts(2, {.tags = {"cat"}});
    Import(Bytes(TestSite::GetFile(1)));
    DeleteForGood(*Import(Bytes(TestSite::GetFile(2))).hash);

    EXPECT_THAT(Download(site_.GetPostURL(1))->GetNote(), StartsWith("hash recognised"));
    EXPECT_THAT(GetTags(TestSite::GetFileHash(1)), ElementsAre("cat"));
    EXPECT_EQ(STATUS_DELETED, Download(site_.GetPostURL(2))->GetStatus());
    EXPECT_EQ(0, site_.CountRequests("/file/*"));

    file_->exclude_deleted = false;
    cache_.RemoveAllButUnknownFileSeeds();
    EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, Download(site_.GetPostURL(2))->GetStatus());
}

TEST_F(Seeds, AllFilesOfAPostAreDownloadedThoughItNamesOneHash) {
    site_.AddPost({.tags = {"cat"}, .num_files = 3});
    cache_.AddFileSeeds({MakeSeed("http://example.com/skipped", STATUS_SKIPPED)});
    FileSeedPtr post = Download(site_.GetPostURL(1));
    EXPECT_EQ("Found 3 new URLs.", post->GetNote());
    EXPECT_FALSE(post->ShouldPresent(*file_));
    EXPECT_EQ(site_.GetFileURL(1, 0), ListData(cache_).at(2));
    for (int i = 0; i < 3; ++i) EXPECT_THAT(GetTags(TestSite::GetFileHash(1, i)), ElementsAre("cat"));
}

class SearchedSeeds : public Seeds, public testing::WithParamInterface<const char*> {
protected:
    SearchedSeeds() {
        URLClass post = *engine_->domain_manager().GetURLClass(site_.GetPostURL(1));
        post.can_produce_multiple_files = true;
        std::vector<URLClassPtr> url_classes = engine_->domain_manager().GetURLClasses();
        std::ranges::replace_if(
            url_classes, [&](const auto& url_class) { return url_class->url_class_key == post.url_class_key; },
            std::make_shared<URLClass>(post));
        engine_->domain_manager().SetURLClasses(url_classes);
        SetSiteOptions(false);
    }

    // The default tag import options of the site's posts. Other sites get no tags.
    void SetSiteOptions(bool fetch_tags_even_if_known) {
        auto options = std::make_shared<TagImportOptions>();
        options->services[DEFAULT_LOCAL_TAG_SERVICE_KEY].get_tags = true;
        options->tag_blacklist.SetRule("banned", FILTER_BLACKLIST);
        options->fetch_tags_even_if_url_known_and_file_already_in_db = fetch_tags_even_if_known;
        const Bytes key = engine_->domain_manager().GetURLClass(site_.GetPostURL(1))->url_class_key;
        auto none = std::make_shared<TagImportOptions>();
        engine_->domain_manager().SetDefaultTagImportOptions({none, none, {{key, options}}});
    }

    void Search() {
        clock_.Advance(2);
        cache_.RemoveAllButUnknownFileSeeds();
        Visit(std::make_shared<GallerySeed>(site_.GetURL(GetParam())));
        WorkOnQueue();
    }

    bool IsInInbox(int post) { return !db_->Read(action::in_inbox, {TestSite::GetFileHash(post)}).empty(); }
};

TEST_P(SearchedSeeds, GetWhatTheOptionsOfTheirSitePromise) {
    site_.AddPosts(2, {.tags = {"cat"}});
    site_.AddPost({.tags = {"banned", "cat"}});
    Import(Bytes(TestSite::GetFile(1)));
    Search();
    EXPECT_EQ("banned is blacklisted!", cache_.GetFileSeeds().at(0)->GetNote());
    EXPECT_EQ(0, site_.CountRequests("/file/3/*"));
    for (int post : {1, 2}) EXPECT_THAT(GetTags(TestSite::GetFileHash(post)), ElementsAre("cat"));

    // A tag that the user removes stays away, unless the options ask for the tags of known files.
    const Hash hash = TestSite::GetFileHash(2);
    WriteContentUpdatesSynchronous(
        *db_, {{DEFAULT_LOCAL_TAG_SERVICE_KEY,
                {ContentUpdate(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_DELETE, MappingRow{"cat", {hash}})}}});
    file_->automatic_archive = true;
    EXPECT_TRUE(IsInInbox(2));
    Search();
    EXPECT_THAT(GetTags(hash), ElementsAre());
    EXPECT_FALSE(IsInInbox(2));
    SetSiteOptions(true);
    Search();
    EXPECT_THAT(GetTags(hash), ElementsAre("cat"));
}

// Its URLs are recorded even when its tags are not.
TEST_P(SearchedSeeds, AKnownFileThatNeverGotItsTagsGetsThem) {
    site_.AddPosts(2, {.tags = {"cat"}});
    auto tags = std::make_shared<TagImportOptions>();
    tag_ = tags;  // "get tags" is not ticked yet
    const Hash trashed = *Import(Bytes(TestSite::GetFile(1))).hash;
    WriteContentUpdatesSynchronous(
        *db_, {{LOCAL_FILE_SERVICE_KEY, {ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{trashed})}}});
    Search();
    EXPECT_THAT(GetTags(TestSite::GetFileHash(2)), ElementsAre());

    tag_ = MakeDefaultKindTagImportOptions();
    WriteContentUpdatesSynchronous(*db_,
                                   {{COMBINED_LOCAL_FILE_SERVICE_KEY,
                                     {ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_UNDELETE, Hashes{trashed})}}});
    for (const FileSeedPtr& seed : cache_.GetFileSeeds()) seed->SetStatus(STATUS_UNKNOWN);
    cache_.NotifyFileSeedsUpdated(cache_.GetFileSeeds());
    WorkOnQueue();
    for (int post : {1, 2}) EXPECT_THAT(GetTags(TestSite::GetFileHash(post)), ElementsAre("cat")) << post;
}

INSTANTIATE_TEST_SUITE_P(PagesThatList, SearchedSeeds,
                         testing::Values("/gallery?page=1&tags=cat", "/files?page=1&tags=cat"),
                         [](const auto& search) { return search.index == 0 ? "Posts" : "Files"; });

TEST_F(Seeds, ASourceURLThatAnotherPostSharesIsNoMatch) {
    site_.AddPosts(2, {});
    const std::string source = site_.GetFileURL(99);
    for (int post : {1, 2}) {
        FileSeedPtr seed = MakeSeed(site_.GetPostURL(post));
        seed->AddURL(source);
        cache_.AddFileSeeds({seed});
        Download(seed->GetData());
        EXPECT_EQ(STATUS_SUCCESSFUL_AND_NEW, seed->GetStatus());
    }
}

TEST_F(Seeds, FailuresAreNotedOnTheSeed) {
    site_.AddPost({.tags = {"banned"}});
    site_.AddPosts(5, {});
    site_.Fail("/post/2", 403);
    site_.Fail("/file/3/*", 500);
    site_.Serve("/post/4", {.body = "<p>nothing</p>"});
    site_.Serve("/post/5", {.body = "<li class=tag>cat</li>"});
    site_.Serve("/post/6", {.body = "<a class=file href='/thread/1'></a>"});
    auto blacklist = std::make_shared<TagImportOptions>();
    blacklist->tag_blacklist.SetRule("banned", FILTER_BLACKLIST);
    tag_ = blacklist;

    const std::tuple<std::string, ImportStatus, std::string> cases[] = {
        {site_.GetPostURL(1), STATUS_VETOED, "banned"},
        {site_.GetPostURL(2), STATUS_VETOED, "403"},
        {site_.GetPostURL(3), STATUS_ERROR, "… (Copy note to see full error)\n"},
        {site_.GetPostURL(4), STATUS_VETOED, "The parser found nothing in the document!"},
        {site_.GetPostURL(5), STATUS_VETOED, "Could not find a file or post URL to download!"},
        {site_.GetPostURL(6), STATUS_VETOED, "/thread/1--but could not understand/parse it!"},
        {site_.GetPostURL(7), STATUS_VETOED, "404"},
        {site_.GetThreadURL(1), STATUS_VETOED, "a \"test site thread\", which is not a File or Post URL!"},
        {site_.GetURL("/"), STATUS_VETOED, ""},  // an HTML page is no file type to import
    };
    for (const auto& [url, status, note] : cases) {
        FileSeedPtr seed = Download(url);
        EXPECT_EQ(status, seed->GetStatus()) << url;
        EXPECT_THAT(seed->GetNote(), testing::HasSubstr(note)) << url;
    }
    EXPECT_EQ((std::pair<int64_t, int64_t>{9, 9}), cache_.GetValueRange());
}

TEST_F(Seeds, AGalleryPageQueuesItsFilesAndItsNextPage) {
    site_.AddPosts(12, {.tags = {"cat"}});
    cache_.AddFileSeeds({MakeSeed(site_.GetPostURL(11))});
    auto page = std::make_shared<GallerySeed>(site_.GetGalleryURL("cat"));
    EXPECT_TRUE(Visit(page).added_new_gallery_pages);
    EXPECT_EQ("4 new urls found (1 of page already in) - 1 next gallery pages found", page->GetNote());

    page = log_.GetNextGallerySeed(STATUS_UNKNOWN);
    EXPECT_EQ(site_.GetGalleryURL("cat", 2), page->GetURL());
    Visit(page, 3);
    EXPECT_EQ("3 new urls found - hit file limit", page->GetNote());
    EXPECT_FALSE(log_.WorkToDo());

    // Nothing is new now, but a restarted search goes on.
    page = std::make_shared<GallerySeed>(site_.GetGalleryURL("cat"));
    EXPECT_FALSE(Visit(page).added_new_gallery_pages);
    EXPECT_FALSE(log_.CanRestartFailedSearch());
    clock_.Advance(2);
    EXPECT_TRUE(Visit(page->GenerateRestartedDuplicate(true)).added_new_gallery_pages);
}

TEST_F(Seeds, ALoginPageInPlaceOfAListIsCalledOne) {
    NetworkDomainManager& domains = engine_->domain_manager();
    auto parser = std::make_shared<PageParser>(
        "api", PageParser::Fields{.content_parsers = {ContentParser("file", URLContent{URL_TYPE_DESIRED},
                                                                    std::make_shared<ParseFormulaJSON>())}});
    domains.AddParsers({parser});
    domains.OverwriteParserLink(*domains.GetURLClass(site_.GetGalleryURL("a")), *parser);
    site_.Serve("/gallery", {.body = "<html><form action='/login'></form></html>"});
    auto page = std::make_shared<GallerySeed>(site_.GetGalleryURL("cat"));
    Visit(page);
    EXPECT_THAT(page->GetNote(), StartsWith("the site answered with something else than a list: a login or a check"));
    EXPECT_THAT(page->GetNote(), testing::HasSubstr("Content Parser file: Unable to parse that JSON"));
}

TEST_F(Seeds, ANextLinkToThePageItselfIsNotFollowed) {
    site_.Serve("/gallery", {.body = "<a class=post href='/post/1'></a><a class=post href='javascript:go()'></a>"
                                     "<a class=next href='?tags=cat&page=1'></a><a class=next href='mailto:x'></a>"});
    auto page = std::make_shared<GallerySeed>(site_.GetGalleryURL("cat"));
    Visit(page);
    EXPECT_EQ("1 new urls found", page->GetNote());
    EXPECT_EQ(1u, log_.size());
}

TEST_F(Seeds, ACycleOfPagesThatListOnlyPagesEnds) {
    NetworkDomainManager& domains = engine_->domain_manager();
    auto parser = std::make_shared<PageParser>(
        "pages", PageParser::Fields{.content_parsers = {ContentParser("next", URLContent{URL_TYPE_NEXT})}});
    domains.AddParsers({parser});
    domains.OverwriteParserLink(*domains.GetURLClass(site_.GetGalleryURL("a")), *parser);
    site_.Serve("/gallery", {.body = "<a href='?tags=a'></a><a href='?tags=b'></a>"});

    auto first = std::make_shared<GallerySeed>(site_.GetGalleryURL("a"));
    for (const GallerySeedPtr& start : {first, first->GenerateRestartedDuplicate(true)}) {
        clock_.Advance(2);
        Visit(start);
        GallerySeedPtr second = log_.GetNextGallerySeed(STATUS_UNKNOWN);
        ASSERT_TRUE(second);
        Visit(second);
        EXPECT_THAT(second->GetNote(),
                    testing::EndsWith("but they had already been visited this run and were not added"));
        EXPECT_FALSE(log_.WorkToDo());
    }
}

TEST_F(Seeds, OneOffDownloadsReportInTheirPopup) {
    site_.AddPosts(2, {});
    auto job_key = std::make_shared<JobKey>();
    RunWhileTimePasses(
        [&] { THREADDownloadURLs(job_key, {site_.GetFileURL(1), site_.GetFileURL(9), site_.GetFileURL(2)}, "three"); });
    EXPECT_EQ("2 successful, 1 failed (errors written to log)", job_key->GetIfHasVariable(popup_text_1));
    EXPECT_EQ(2u, job_key->GetIfHasVariable(popup_files)->hashes.size());

    job_key = std::make_shared<JobKey>();
    RunWhileTimePasses([&] { THREADDownloadURL(job_key, site_.GetFileURL(1), "one"); });
    EXPECT_EQ("was already in the database!", job_key->GetIfHasVariable(popup_text_1));
    EXPECT_TRUE(job_key->IsDone());
}

// A page may list hundreds of thousands, which takes many seconds.
TEST_F(Seeds, AreNotAddedWhileTheClientCloses) {
    ThreadRecord record{.ends_with_view = false, .shutting_down = true};
    StartThread("importer", record, [&] {
        EXPECT_THROW(UpdateFileSeedCacheWithFileSeeds(cache_, {MakeSeed("http://a.localhost/1.png")}),
                     ShutdownException);
        EXPECT_THROW(cache_.AddFileSeeds({MakeSeed("http://a.localhost/1.png")}), ShutdownException);
    }).join();
    EXPECT_TRUE(cache_.GetFileSeeds().empty());
}

}  // namespace
}  // namespace tarvel::client
