// What the default definitions of sites without a test server make of answers in those sites' form.

#include <fmt/format.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/services/RegisterDownloaderObjects.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/network/RegisterNetworkObjects.h"

namespace tarvel::client {
namespace {

struct Visit {
    std::string given;    // a pasted URL, or "downloader: search"
    std::string fetched;  // the URL that the client asks for
    std::string answer;
    std::vector<std::string> found;  // each "file URLs | tags | source URLs | source time", or the reason for nothing
    std::string next = {};
};

class DefaultSites : public testing::Test {
protected:
    DefaultSites() {
        RegisterBaseObjects();
        RegisterCoreObjects();
        RegisterNetworkObjects();
        RegisterDownloaderObjects();
        SetDefaultDomainManagerData(domains_);
    }

    void Check(const std::vector<Visit>& visits) {
        for (const Visit& visit : visits) {
            SCOPED_TRACE(visit.given);
            std::string url = visit.given;
            if (const size_t colon = url.find(": "); colon != std::string::npos) {
                const GUGPtr gug = domains_.GetGUG({{}, url.substr(0, colon)});
                ASSERT_TRUE(gug);
                url = gug->GenerateGalleryURLs(url.substr(colon + 2), domains_).at(0);
            }
            const auto [fetched, parser] = domains_.GetURLToFetchAndParser(domains_.NormaliseURL(url));
            EXPECT_EQ(fetched, visit.fetched);

            AllParseResults results;
            std::vector<std::string> found;
            try {
                results = parser->Parse({{"url", fetched}}, visit.answer);
            } catch (const VetoException& veto) {
                found.emplace_back(veto.what());
            }
            for (const ParseResults& file : results) found.push_back(Describe(file));
            std::erase(found, "");
            EXPECT_EQ(found, visit.found);
            EXPECT_EQ(GetNextPage(fetched, results), visit.next);
        }
    }

    // As updates do.
    void Refresh() {
        const auto get_names = [](const auto& definitions) {
            std::set<std::string> names;
            for (const auto& definition : definitions) names.insert(definition->GetName());
            return names;
        };
        domains_.OverwriteDefaultGUGs(get_names(GetDefaultGUGs()));
        domains_.OverwriteDefaultURLClasses(get_names(GetDefaultURLClasses()));
        domains_.OverwriteDefaultParsers(get_names(GetDefaultParsers()));
        domains_.TryToLinkURLClassesAndParsers();
    }

    NetworkDomainManager domains_;

private:
    // Empty for what leads to no file.
    static std::string Describe(const ParseResults& results) {
        const std::vector<std::string> files = GetURLsFromParseResults(results, {URL_TYPE_DESIRED}, true);
        if (files.empty()) return {};
        const auto time = GetTimestampFromParseResults(results, TIMESTAMP_TYPE_SOURCE);
        return fmt::format("{} | {} | {} | {}", JoinTexts(files, " "),
                           JoinTexts(GetTagsFromParseResults(results), ", "),
                           JoinTexts(GetURLsFromParseResults(results, {URL_TYPE_SOURCE}), " "),
                           time ? ConvertTimestampToPrettyTime(time, true) : "");
    }

    std::string GetNextPage(const std::string& fetched, const AllParseResults& all_results) const {
        if (all_results.empty()) return {};
        const std::vector<std::string> urls = GetURLsFromParseResults(all_results[0], {URL_TYPE_NEXT}, true);
        if (!urls.empty()) return domains_.NormaliseURL(urls[0]);
        const URLClassPtr url_class = domains_.GetURLClass(fetched);
        return url_class->CanGenerateNextGalleryPage() ? url_class->GetNextGalleryPage(fetched) : "";
    }
};

TEST_F(DefaultSites, AreLinkedAndRecogniseTheirExamples) {
    for (const GUGPtr& gug : domains_.GetGUGs()) EXPECT_TRUE(gug->IsFunctional(domains_)) << gug->GetName();
    for (const URLClassPtr& url_class : domains_.GetURLClasses()) {
        const URLParseCapability capability = domains_.GetURLParseCapability(url_class->example_url);
        EXPECT_EQ(capability.match_name, url_class->GetName());
        EXPECT_EQ(capability.can_parse, url_class->IsParsable()) << url_class->GetName();
    }
}

TEST_F(DefaultSites, ARefreshKeepsWhatTheUserChose) {
    const std::string post = "https://openverse.org/image/383e5c76-6ffa-436e-be73-f7d254ec565b";
    const URLClassPtr api = domains_.GetURLClass(domains_.GetURLToFetchAndParser(post).first);
    // Another server of the same kind, which the parser's examples do not name.
    const auto own_class = std::make_shared<URLClass>(*api);
    own_class->SetName("mine");
    own_class->RegenerateMatchKey();
    own_class->netloc = "mine.example";
    domains_.AddURLClasses({own_class});
    domains_.OverwriteParserLink(*own_class, *domains_.GetURLToFetchAndParser(post).second);
    domains_.SetGUGKeysToDisplay({});
    domains_.SetURLClassKeysToDisplay({domains_.GetURLClass(post)->url_class_key});
    DefaultTagImportOptions options = domains_.GetDefaultTagImportOptions();
    options.by_url_class_key[api->url_class_key] = std::make_shared<TagImportOptions>();
    domains_.SetDefaultTagImportOptions(options);
    const auto get_gug_keys = [&] {
        std::set<GUGKeyAndName> keys;  // by which nested GUGs know their members
        for (const GUGPtr& gug : domains_.GetGUGs()) keys.insert(gug->GetGUGKeyAndName());
        return keys;
    };
    const auto gug_keys = get_gug_keys();

    Refresh();
    EXPECT_EQ(get_gug_keys(), gug_keys);
    EXPECT_TRUE(domains_.GetGUGKeysToDisplay().empty());
    EXPECT_THAT(domains_.GetURLClassKeysToDisplay(), testing::ElementsAre(domains_.GetURLClass(post)->url_class_key));
    EXPECT_EQ(domains_.GetDefaultTagImportOptionsForURL(post), options.by_url_class_key[api->url_class_key]);
    EXPECT_TRUE(domains_.GetURLParseCapability(post).can_parse);
    EXPECT_EQ(domains_.GetURLClassKeysToParserKeys().at(own_class->url_class_key),
              domains_.GetURLToFetchAndParser(post).second->GetParserKey());
}

TEST_F(DefaultSites, TagOptionsHoldWhenASiteIsReadThroughItsAPI) {
    const std::string post = "https://openverse.org/image/383e5c76-6ffa-436e-be73-f7d254ec565b";
    const URLClassPtr today = domains_.GetURLClass(post);
    ASSERT_TRUE(today->UsesAPIURL());
    auto older = std::make_shared<URLClass>(*today);
    older->api_lookup_converter = {};
    domains_.SetURLClasses({older});
    DefaultTagImportOptions options = domains_.GetDefaultTagImportOptions();
    const auto chosen = std::make_shared<TagImportOptions>();
    options.by_url_class_key[older->url_class_key] = chosen;
    domains_.SetDefaultTagImportOptions(options);

    Refresh();
    EXPECT_TRUE(domains_.GetURLClass(post)->UsesAPIURL());
    EXPECT_EQ(domains_.GetDefaultTagImportOptionsForURL(post), chosen);
}

TEST_F(DefaultSites, ARefreshLinksDefaultClassesToTheParsersOfToday) {
    const std::string post = "https://openverse.org/image/383e5c76-6ffa-436e-be73-f7d254ec565b";
    const auto [url, parser] = domains_.GetURLToFetchAndParser(post);
    domains_.OverwriteParserLink(*domains_.GetURLClass(url), *domains_.GetParser("openverse search api parser"));
    Refresh();
    EXPECT_EQ(domains_.GetURLToFetchAndParser(post).second->GetName(), parser->GetName());
}

TEST_F(DefaultSites, ARefreshSetsAsideWhatTheUserChanged) {
    const std::string post = "https://openverse.org/image/383e5c76-6ffa-436e-be73-f7d254ec565b";
    const std::string prefix = "zzz - replaced by an update - ";
    const auto count = [&] {
        return std::tuple(domains_.GetGUGs().size(), domains_.GetURLClasses().size(), domains_.GetParsers().size());
    };
    const auto [num_gugs, num_url_classes, num_parsers] = count();
    Refresh();
    EXPECT_EQ(count(), std::tuple(num_gugs, num_url_classes, num_parsers));

    auto gugs = domains_.GetGUGs();
    const auto gug = gugs[0]->Copy();
    gug->initial_search_text = "mine";
    gugs[0] = gug;
    domains_.SetGUGs(gugs);
    auto url_classes = domains_.GetURLClasses();
    URLClassPtr& url_class = *std::ranges::find(url_classes, domains_.GetURLClass(post));
    const std::string url_class_name = url_class->GetName();
    url_class = std::make_shared<URLClass>(*url_class);
    std::const_pointer_cast<URLClass>(url_class)->can_produce_multiple_files = true;
    domains_.SetURLClasses(url_classes);
    auto parsers = domains_.GetParsers();
    const auto parser = std::make_shared<PageParser>(*parsers[0]);
    parser->SetExampleURLs({});
    parsers[0] = parser;
    domains_.SetParsers(parsers);

    for (int i = 0; i < 2; ++i) Refresh();
    EXPECT_EQ(count(), std::tuple(num_gugs + 1, num_url_classes + 1, num_parsers + 1));
    const GUGPtr old_gug = domains_.GetGUG({{}, prefix + gug->GetName()});
    ASSERT_TRUE(old_gug);
    EXPECT_EQ(old_gug->initial_search_text, "mine");
    EXPECT_FALSE(domains_.GetGUGKeysToDisplay().contains(old_gug->gug_key));
    EXPECT_EQ(domains_.GetURLClasses().back()->GetName(), prefix + url_class_name);
    EXPECT_EQ(domains_.GetParsers().back()->GetName(), prefix + parser->GetName());
    EXPECT_EQ(domains_.GetURLClass(post)->GetName(), url_class_name);
    for (const URLClassPtr& each : GetDefaultURLClasses()) {
        EXPECT_EQ(domains_.GetURLParseCapability(each->example_url).can_parse, each->IsParsable()) << each->GetName();
    }
}

TEST_F(DefaultSites, ClevelandMuseumOfArt) {
    const std::string search = "https://openaccess-api.clevelandart.org/api/artworks/?cc0=1&has_image=1&limit=50&q=";
    const std::string monet = R"json({"id": 7, "title": "Water Lilies", "series": null, "type": "Painting",
        "creators": [{"description": "Claude Monet (French, 1840–1926)"}, {"description": "Studio"}],
        "images": {"annotation": null, "web": {"url": "https://cdn.example/1_web.jpg"},
                   "print": {"url": "https://cdn.example/1_print.jpg"}, "full": {"url": "https://cdn.example/1.tif"}},
        "alternate_images": [{"print": {"url": "https://cdn.example/2_print.jpg"}}],
        "url": "https://clevelandart.org/art/1960.81"})json";
    const std::string found =
        "https://cdn.example/1_print.jpg https://cdn.example/2_print.jpg | creator:claude monet, "
        "painting, title:water lilies | https://clevelandart.org/art/1960.81 | ";
    Check({{"cleveland museum of art search: water lilies",
            search + "water+lilies&skip=0",
            R"({"data": [)" + monet + R"(, {"title": "Lace", "images": {}}]})",
            {found},
            search + "water+lilies&skip=50"},
           {"https://www.clevelandart.org/art/collection/search?i=1&search=monet",
            search + "monet&skip=0",
            R"({"data": []})",
            {"nothing more was found"}},
           {"https://www.clevelandart.org/art/1960.81",
            "https://openaccess-api.clevelandart.org/api/artworks/1960.81",
            R"({"data": )" + monet + "}",
            {found}},
           {"https://clevelandart.org/art/1917.395",
            "https://openaccess-api.clevelandart.org/api/artworks/1917.395",
            R"({"data": {"title": "Lace", "images": {}}})",
            {"the artwork has no picture"}}});
}

TEST_F(DefaultSites, INaturalist) {
    const std::string search = "https://api.inaturalist.org/v1/observations?order=desc&order_by=id&page=";
    Check(
        {{"inaturalist species: barn owl",
          search + "1&per_page=30&photos=true&taxon_name=barn+owl",
          R"({"results": [{"uri": "https://www.inaturalist.org/observations/7", "created_at": "2024-06-15T10:37:17-07:00",
                "photos": [{"url": "https://static.inaturalist.org/photos/1/square.jpg"},
                           {"url": "https://static.inaturalist.org/photos/2/square.jpeg?123"},
                           {"url": "https://static.inaturalist.org/copyright-infringement-square.png"}],
                "user": {"login": "someone"}, "tags": ["night"],
                "taxon": {"name": "Tyto alba", "preferred_common_name": null, "iconic_taxon_name": "Aves"}}]})",
          {"https://static.inaturalist.org/photos/1/original.jpg "
           "https://static.inaturalist.org/photos/2/original.jpeg?123 | aves, creator:someone, night, "
           "species:tyto alba | https://www.inaturalist.org/observations/7 | 2024/06/15 17:37:17 GMT"},
          search + "2&per_page=30&photos=true&taxon_name=barn+owl"},
         {"https://www.inaturalist.org/observations?place_id=any&taxon_id=3&user_id=someone&view=species",
          search + "1&per_page=30&photos=true&taxon_id=3&user_id=someone",
          R"({"results": []})",
          {"no pictures, or no more of them"}},
         {"https://www.inaturalist.org/taxa/3-Aves",
          search + "1&per_page=30&photos=true&taxon_id=3",
          "{}",
          {"no pictures, or no more of them"}}});
    EXPECT_FALSE(domains_.GetURLParseCapability("https://www.inaturalist.org/observations/someone").can_parse)
        << "would find everybody's pictures";
}

TEST_F(DefaultSites, InternetArchive) {
    const std::string search = "https://archive.org/advancedsearch.php?fl[]=identifier&output=json&page=";
    const std::string tags = " | creator:bob, creator:eve, fog, sea, title:fog horns |  | 2024/01/31 17:16:20 GMT";
    Check({{"internet archive collection: my_sounds",
            search + "1&q=collection:my_sounds+AND+-mediatype:collection&rows=50&sort[]=publicdate+desc",
            R"({"response": {"docs": [{"identifier": "fog"}]}})",
            {"https://archive.org/details/fog |  |  | "},
            search + "2&q=collection:my_sounds+AND+-mediatype:collection&rows=50&sort[]=publicdate+desc"},
           {"https://archive.org/details/fog",
            "https://archive.org/metadata/fog",
            R"({"metadata": {"title": "Fog horns", "creator": ["Bob", "Eve"], "subject": ["fog", "sea"],
                             "mediatype": "audio", "publicdate": "2024-01-31 17:16:20"},
                "files": [{"name": "a #1.flac", "source": "original", "format": "Flac"},
                          {"name": "a #1.mp3", "source": "derivative", "format": "VBR MP3", "original": "a #1.flac"},
                          {"name": "b.wav", "source": "original", "format": "WAVE"},
                          {"name": "b.mp3", "source": "derivative", "format": "VBR MP3", "original": "b.wav"},
                          {"name": "b.png", "source": "derivative", "format": "PNG", "original": "b.wav"},
                          {"name": "c.jpg", "source": "original", "format": "JPEG", "private": "true"},
                          {"name": "fog_meta.xml", "source": "original", "format": "Metadata"},
                          {"name": "__ia_thumb.jpg", "source": "original", "format": "Item Tile"}]})",
            {"https://archive.org/download/fog/a %231.flac" + tags, "https://archive.org/download/fog/b.mp3" + tags}},
           {"https://archive.org/details/nothing",
            "https://archive.org/metadata/nothing",
            "{}",
            {"there is no such item, or it is a collection: search for that by the downloader \"internet archive "
             "collection\""}}});
}

TEST_F(DefaultSites, Mastodon) {
    const std::string post = R"({"id": "112", "created_at": "2025-07-17T16:57:57.865Z",
        "url": "https://other.example/@someone/9", "account": {"acct": "someone@other.example"},
        "media_attachments": [{"id": "1", "url": "https://files.example/1.png"}, {"id": "2", "url": null}],
        "tags": [{"name": "fog"}]})";
    const std::string found =
        "https://files.example/1.png | creator:someone@other.example, fog | "
        "https://other.example/@someone/9 | 2025/07/17 16:57:57 GMT";
    const std::vector<std::string> page(20, post);
    const std::string timeline = "https://mastodon.social/api/v1/timelines/tag/fog?limit=40&";
    const std::string account = "https://mastodon.social/api/v1/accounts/";
    Check({{"mastodon hashtag: fog", timeline + "only_media=true", "[" + JoinTexts(page, ",") + "]",
            std::vector(20, found), timeline + "max_id=112&only_media=true"},
           {"https://fosstodon.org/tags/fog",
            "https://fosstodon.org/api/v1/timelines/tag/fog?limit=40&only_media=true",
            "[" + post + "]",
            {found}},
           {"https://fosstodon.org/@someone/112", "https://fosstodon.org/api/v1/statuses/112", post, {found}},
           {"mastodon account: someone@other.example",
            account + "lookup?acct=someone@other.example",
            R"({"id": "109", "acct": "someone@other.example"})",
            {},
            account + "109/statuses?exclude_reblogs=true&limit=40&only_media=true"},
           {"https://fosstodon.org/@someone/media",
            "https://fosstodon.org/@someone/media.rss?limit=200",
            R"(<?xml version="1.0" encoding="UTF-8"?><rss><channel><title>Someone</title><item>
                <guid isPermaLink="true">https://fosstodon.org/@someone/9</guid><link>https://fosstodon.org/@someone/9</link>
                <pubDate>Sun, 28 Jan 2024 06:39:35 +0000</pubDate><description>&lt;p&gt;A horn&lt;/p&gt;</description>
                <enclosure url="https://files.example/1.mp3" length="9" type="audio/mpeg"/>
                <media:content url="https://files.example/1.mp3" type="audio/mpeg">
                <media:thumbnail url="https://files.example/1.png"/></media:content><category>fog</category></item><item>
                <guid isPermaLink="true">https://fosstodon.org/@someone/8</guid>
                <media:content url="https://files.example/2.png" type="image/png"/><category>sea</category></item>
                </channel></rss>)",
            {"https://files.example/1.mp3 | creator:someone, fog | https://fosstodon.org/@someone/9 | 2024/01/28 "
             "06:39:35 GMT",
             "https://files.example/2.png | creator:someone, sea | https://fosstodon.org/@someone/8 | "}}});
    EXPECT_EQ(domains_.GetURLParseCapability("https://fosstodon.org/tags/fog").url_type, URL_TYPE_WATCHABLE);
    EXPECT_EQ(domains_.GetURLParseCapability("https://fosstodon.org/@someone@other.example").url_type,
              URL_TYPE_UNKNOWN);
}

TEST_F(DefaultSites, MetropolitanMuseumOfArt) {
    const std::string api = "https://collectionapi.metmuseum.org/public/collection/v1";
    Check({{"metropolitan museum of art search: water lilies",
            api + ".1/search?hasImages=true&limit=100&offset=0&q=water+lilies",
            R"({"total": 2, "objectIDs": [7]})",
            {"https://www.metmuseum.org/art/collection/search/7 |  |  | "},
            api + ".1/search?hasImages=true&limit=100&offset=100&q=water+lilies"},
           {"https://www.metmuseum.org/art/collection/search?q=Pieter+de+Hooch&searchField=ArtistCulture",
            api + ".1/search?artistOrCulture=true&hasImages=true&limit=100&offset=0&q=Pieter+de+Hooch",
            R"({"total": 2, "objectIDs": null})",
            {"nothing more was found"}},
           {"https://www.metmuseum.org/art/collection/search/7",
            api + "/objects/7",
            R"({"primaryImage": "https://images.example/A 1.jpg", "additionalImages": ["https://images.example/2.jpg"],
                "title": "Astronomy", "artistDisplayName": "", "portfolio": "", "tags": [{"term": "Stars"}]})",
            {"https://images.example/A 1.jpg https://images.example/2.jpg | stars, title:astronomy |  | "}},
           {"https://www.metmuseum.org/de/art/collection/search/8",
            api + "/objects/8",
            R"({"primaryImage": "", "additionalImages": [], "title": "Machine"})",
            {"the museum shows no picture of this object"}}});
}

TEST_F(DefaultSites, NASA) {
    const std::string api = "https://images-api.nasa.gov/";
    const std::string picture = R"({"href": "https://assets.example/collection.json",
        "data": [{"nasa_id": "PIA 1", "media_type": "image", "title": "Nebula", "photographer": "Eve", "keywords": ["stars"],
                  "album": ["Artemis"], "date_created": "2011-06-13T22:34:01Z"}],
        "links": [{"href": "https://assets.example/1~thumb.jpg"}, {"href": "https://assets.example/1~large.jpg"},
                  {"href": "https://assets.example/1~orig.tif"}]})";
    const std::string found =
        "https://assets.example/1~large.jpg | creator:eve, series:artemis, stars, title:nebula | "
        "https://images.nasa.gov/details/PIA%201 | 2011/06/13 22:34:01 GMT";
    Check(
        {{"nasa picture search: star dust",
          api + "search?media_type=image&page_size=100&q=star+dust",
          R"({"collection": {"items": [)" + picture + R"(], "links": [
                {"rel": "prev", "href": "http://images-api.nasa.gov/search?q=star+dust&page=1"},
                {"rel": "next", "href": "http://images-api.nasa.gov/search?q=star+dust&page=3"}]}})",
          {found},
          api + "search?page=3&q=star+dust"},
         {"https://images.nasa.gov/details/PIA%201",
          api + "search?nasa_id=PIA 1",
          R"({"collection": {"items": [)" + picture + ", " + picture + "]}}",
          {found}},
         {"nasa film search: moon",
          api + "search?media_type=video&page_size=100&q=moon",
          R"({"collection": {"items": [{"href": "https://assets.example/collection.json",
                "data": [{"nasa_id": "Moon 1", "media_type": "video", "title": "Moon"}],
                "links": [{"href": "https://assets.example/1~large.jpg"}]}]}})",
          {api + "asset/Moon 1 | title:moon | https://images.nasa.gov/details/Moon%201 | "}},
         {api + "asset/Moon 1",
          api + "asset/Moon 1",
          R"({"collection": {"items": [{"href": "http://assets.example/1~large.mp4"}, {"href": "http://assets.example/1.srt"},
                {"href": "http://assets.example/1~orig.mp4"}, {"href": "http://assets.example/1~large.jpg"}]}})",
          {"https://assets.example/1~orig.mp4 |  |  | "}}});
}

TEST_F(DefaultSites, Openverse) {
    const std::string api = "https://api.openverse.org/v1/images/";
    const std::string id = "383e5c76-6ffa-436e-be73-f7d254ec565b";
    const std::string cat = R"({"id": ")" + id + R"(", "title": "A cat", "creator": null, "license": "by",
        "license_version": "2.0", "url": "https://live.example/1.jpg", "foreign_landing_url": "https://photos.example/1",
        "tags": [{"name": "cat", "accuracy": null}, {"name": "dog", "accuracy": 0.9},
                 {"name": "u0e1bu0e23u0e30", "accuracy": null}]})";
    const std::string found =
        "https://live.example/1.jpg | cat, license:by 2.0, title:a cat | https://photos.example/1 "
        "https://openverse.org/image/" +
        id + " | ";
    Check({{"openverse tag: black cat",
            api + "?collection=tag&page=1&tag=black+cat",
            R"({"page": 1, "page_count": 2, "results": [)" + cat +
                R"(, {"id": "2", "url": "https://live.example/2.svg"}]})",
            {found},
            api + "?collection=tag&page=2&tag=black+cat"},
           {api + "?page=2&q=cat",
            api + "?page=2&q=cat",
            R"({"page": 2, "page_count": 2, "results": [)" + cat + "]}",
            {found}},
           {"https://openverse.org/image/" + id + "?q=cat", api + id + "/", cat, {found}}});
}

TEST_F(DefaultSites, Tumblr) {
    const std::string api = "https://someone.tumblr.com/api/read/json?debug=1&";
    const std::string posts = R"(var tumblr_api_read = {"posts": [
        {"id": "3", "url": "https://someone.tumblr.com/post/3", "unix-timestamp": 1785186237, "regular-title": "Fog",
         "regular-body": "<p>A <img src=\"https:\/\/media.example\/s640.jpg\" srcset=\"https:\/\/media.example\/s75.jpg 75w, https:\/\/media.example\/s1280.jpg 851w\"\/><\/p>"},
        {"url": "https://someone.tumblr.com/post/2", "unix-timestamp": 1410201015, "photo-caption": "", "tags": ["sea"],
         "reblogged-root-name": "eve", "photo-url-1280": "https://media.example/1.jpg",
         "photos": [{"photo-url-1280": "https://media.example/1.jpg"}, {"photo-url-1280": "https://media.example/2.jpg"}]},
        {"url": "https://someone.tumblr.com/post/1", "unix-timestamp": 1410201014, "quote-text": "Fog."}]};
)";
    const std::vector<std::string> found{
        "https://media.example/s1280.jpg | creator:someone, title:fog | https://someone.tumblr.com/post/3 | 2026/07/27 "
        "21:03:57 GMT",
        "https://media.example/1.jpg https://media.example/2.jpg | creator:eve, sea | "
        "https://someone.tumblr.com/post/2 | 2014/09/08 18:30:15 GMT"};
    Check({{"tumblr blog: someone", api + "num=50&start=0", posts, found, api + "num=50&start=50"},
           {"tumblr blog and tag: someone black white", api + "num=50&start=0&tagged=black+white", posts, found,
            api + "num=50&start=50&tagged=black+white"},
           {"https://www.tumblr.com/someone/tagged/fog",
            api + "num=50&start=0&tagged=fog",
            R"({"posts": []})",
            {"no more posts"}},
           {"https://www.tumblr.com/someone/2/a-slug", api + "id=2", R"({"posts": []})", {"no more posts"}},
           {"https://www.tumblr.com/blog/view/someone/2", api + "id=2", R"({"posts": []})", {"no more posts"}},
           {"https://someone.tumblr.com/post/2/a-slug", api + "id=2", R"({"posts": []})", {"no more posts"}}});
}

TEST_F(DefaultSites, Wallhaven) {
    const std::string api = "https://wallhaven.cc/api/v1/";
    const std::string page = "search?categories=111&order=desc&page=";
    const std::string posts = R"({"data": [{"id": "1", "url": "https://wallhaven.cc/w/1", "purity": "sfw"},
        {"id": "2", "url": "https://wallhaven.cc/w/2", "purity": "sketchy"}], "meta": {"last_page": 99, "current_page": )";
    Check({{"wallhaven search: fog",
            api + page + "1&purity=100&q=fog&sorting=date_added",
            posts + "1}}",
            {"https://wallhaven.cc/w/1 |  |  | "},
            api + page + "2&purity=100&q=fog&sorting=date_added"},
           {"https://wallhaven.cc/search?q=fog&purity=111&page=10&sorting=views",
            api + page + "10&purity=100&q=fog&sorting=views",
            posts + "10}}",
            {"https://wallhaven.cc/w/1 |  |  | "}},
           {"https://wallhaven.cc/w/1",
            api + "w/1",
            R"({"data": {"purity": "sfw", "path": "https://w.example/1.jpg", "source": "", "tags": [{"name": "Fog"}],
                "uploader": {"username": "eve"}, "created_at": "2020-10-22 18:45:59"}})",
            {"https://w.example/1.jpg | fog, uploader:eve |  | 2020/10/22 18:45:59 GMT"}},
           {"https://wallhaven.cc/w/2", api + "w/2", R"({"data": {"purity": "sketchy"}})", {"not for everybody"}}});
}

TEST_F(DefaultSites, Xkcd) {
    const std::string archive = R"(<a href="/archive">Archive</a><a href="/614/" title="2009-7-24">Woodpecker</a><br/>
        <a href="/2/" title="2006-1-1">Petit Trees (sketch)</a><br/>)";
    const std::string woodpecker = "https://xkcd.com/614/ |  |  | 2009/07/24 00:00:00 GMT";
    const std::string trees = "https://xkcd.com/2/ |  |  | 2006/01/01 00:00:00 GMT";
    Check({{"xkcd: xkcd", "https://xkcd.com/archive/?find=xkcd", archive, {woodpecker, trees}},
           {"xkcd: petit tree", "https://xkcd.com/archive/?find=petit+tree", archive, {trees}},
           {"xkcd: 614", "https://xkcd.com/archive/?find=614", archive, {woodpecker}},
           {"https://xkcd.com/614",
            "https://xkcd.com/614/",
            R"(<meta property="og:site_name" content="xkcd"><meta property="og:title" content="Woodpecker">
                <meta property="og:url" content="https://xkcd.com/614/">
                <meta property="og:image" content="https://imgs.example/comics/w_2x.png">
                <div id="comic"><img src="//imgs.example/comics/w.png"></div>)",
            {"https://imgs.example/comics/w_2x.png | creator:randall munroe, page:614, series:xkcd, title:woodpecker | "
             "https://xkcd.com/614/ | "}}});
    EXPECT_TRUE(domains_.URLCanReferToMultipleFiles("https://xkcd.com/"));
}

}  // namespace
}  // namespace tarvel::client
