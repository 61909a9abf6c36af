#include "client/core/import_options/TagImportOptions.h"
#include "client/core/stored/Booru.h"
#include "client/downloader/domains/ContactHeaders.h"
#include "client/downloader/domains/GalleryIdentifier.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/parsing/PageParser.h"
#include "tests/client/downloader/domains/Registered.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::ThrowsMessage;

class DomainManager : public Registered {
protected:
    // Of the URLs "https://a.com/FOLDER/NUMBER". Its API URL, if any, has another folder.
    static std::shared_ptr<URLClass> MakeClass(const std::string& folder, const std::string& api_folder = {}) {
        auto url_class = std::make_shared<URLClass>(folder);
        url_class->netloc = "a.com";
        url_class->path_components = {{StringMatch::Fixed(folder), {}}, {StringMatch::Flexible(NUMERIC), {}}};
        url_class->parameters.clear();
        url_class->example_url = fmt::format("https://a.com/{}/1", folder);
        if (!api_folder.empty()) {
            url_class->api_lookup_converter =
                StringConverter({{STRING_TRANSFORMATION_REGEX_SUB, RegexSubstitution{folder, api_folder}}});
        }
        return url_class;
    }
    static PageParserPtr MakeParser(std::string name, std::vector<std::string> example_urls) {
        return std::make_shared<PageParser>(std::move(name), PageParser::Fields{.example_urls = example_urls});
    }

    NetworkDomainManager manager_;
};

TEST_F(DomainManager, PrefersTheMorePreciseClass) {
    auto named = [](const char* name, URLType type, const char* example_suffix) {
        auto url_class = MakeClass("post");
        url_class->SetName(name);
        url_class->url_type = type;
        url_class->example_url += example_suffix;
        return url_class;
    };
    for (const auto& url_class :
         {named("a", URL_TYPE_GALLERY, "/x/y"), named("c", URL_TYPE_POST, ""), named("b", URL_TYPE_POST, ""),
          named("d", URL_TYPE_POST, "?a=1"), named("e", URL_TYPE_POST, "/x"), named("f", URL_TYPE_FILE, "")}) {
        manager_.AddURLClasses({url_class});
        EXPECT_EQ(manager_.GetURLClass("https://a.com/post/5")->GetName(), url_class->GetName());
    }
    // An example of another site does not make a class more precise.
    auto stranger = named("z", URL_TYPE_FILE, "");
    stranger->example_url = "https://b.com/1/2/3/4/5";
    manager_.AddURLClasses({stranger});
    EXPECT_EQ(manager_.GetURLClass("https://A.com/post/5")->GetName(), "f");
    EXPECT_EQ(manager_.GetURLClass("https://b.com/post/5"), nullptr);
    EXPECT_THROW(manager_.GetURLClass("a.com/post/5"), URLClassException);
}

TEST_F(DomainManager, FollowsAPILinksToTheParser) {
    auto api = MakeClass("api");
    manager_.SetURLClasses({MakeClass("post", "api"), api, MakeClass("self", "self"), MakeClass("ping", "pong"),
                            MakeClass("pong", "ping"), MakeClass("lost", "nowhere"), MakeClass("bare")});
    manager_.SetParsers({MakeParser("parser", {"https://a.com/post/1", "https://a.com/api/1"})});
    manager_.TryToLinkURLClassesAndParsers();
    auto own_options = std::make_shared<TagImportOptions>();
    own_options->fetch_tags_even_if_url_known_and_file_already_in_db = true;
    DefaultTagImportOptions options = manager_.GetDefaultTagImportOptions();
    options.by_url_class_key[api->GetMatchKey()] = own_options;
    manager_.SetDefaultTagImportOptions(options);

    auto stored = manager_.Duplicate();
    EXPECT_EQ(stored->DumpToString(), manager_.DumpToString());
    EXPECT_THAT(stored->GetURLClassKeysToParserKeys(), ElementsAre(testing::Key(api->GetMatchKey())));
    auto [url, parser] = stored->GetURLToFetchAndParser("http://a.com/post/7/title");
    EXPECT_EQ(url, "https://a.com/api/7");
    EXPECT_EQ(parser->GetName(), "parser");
    EXPECT_EQ(stored->GetDefaultTagImportOptionsForURL("http://a.com/post/7")->DumpToString(),
              own_options->DumpToString());

    const std::pair<const char*, const char*> failures[] = {
        {"https://a.com/self/1", "API-linked to itself!"},
        {"https://a.com/ping/1", "API-linked to each other!"},
        {"https://a.com/lost/1", "https://a.com/nowhere/1 URL, which originally came from"},
        {"https://a.com/bare/1", "Could not find a parser for bare URL Class!"},
        {"https://a.com/other", "Could not find a URL Class for"},
    };
    for (auto [bad_url, text] : failures) {
        EXPECT_THAT([&] { stored->GetURLToFetchAndParser(bad_url); },
                    ThrowsMessage<URLClassException>(HasSubstr(text)));
        EXPECT_FALSE(stored->GetURLParseCapability(bad_url).can_parse);
    }
    stored->SetParsers({});
    EXPECT_TRUE(stored->GetURLClassKeysToParserKeys().empty());
}

TEST_F(DomainManager, TakesInSharedDefinitions) {
    manager_.AutoAddURLClassesAndParsers({MakeClass("post"), MakeClass("view")}, {},
                                         {MakeParser("parser", {"https://a.com/post/1", "https://a.com/view/1"})});
    EXPECT_TRUE(manager_.AlreadyHaveExactlyThisURLClass(*MakeClass("view")));
    EXPECT_TRUE(manager_.AlreadyHaveExactlyThisParser(*MakeParser("other name", {"https://a.com/post/2"})));
    EXPECT_EQ(manager_.GetParser("parser")->GetExampleURLs().size(), 3);

    auto newer = MakeClass("post");
    newer->can_produce_multiple_files = true;
    EXPECT_FALSE(manager_.AlreadyHaveExactlyThisURLClass(*newer));
    DefaultTagImportOptions options = manager_.GetDefaultTagImportOptions();
    const auto chosen = std::make_shared<TagImportOptions>();
    options.by_url_class_key[manager_.GetURLClass("https://a.com/post/1")->GetMatchKey()] = chosen;
    manager_.SetDefaultTagImportOptions(options);
    manager_.AutoAddURLClassesAndParsers({newer}, {MakeClass("view")},
                                         {MakeParser("parser", {"https://a.com/post/1", "https://a.com/view/1"})});
    EXPECT_EQ(manager_.GetURLClasses().back()->GetName(), "zzz - renamed due to auto-import - post");
    EXPECT_TRUE(manager_.URLCanReferToMultipleFiles("https://a.com/post/1"));
    EXPECT_EQ(manager_.GetDefaultTagImportOptionsForURL("https://a.com/post/1"), chosen);
    for (const char* url : {"https://a.com/post/1", "https://a.com/view/1"}) {
        EXPECT_EQ(manager_.GetURLToFetchAndParser(url).second->GetName(), "parser (1)");
    }

    std::vector<std::string> urls{"no url"};
    for (int i = 0; i < 15; ++i) urls.push_back(fmt::format("https://a.com/view/{}", i));
    EXPECT_EQ(manager_.ConvertURLsToMediaViewerTuples(urls).size(), 10);
}

TEST_F(DomainManager, AnImportedClassReplacesAnOlderOneWithALongerExample) {
    const auto import_class = [&](const std::string& api_folder, const char* example_suffix) {
        auto url_class = MakeClass("post", api_folder);
        url_class->example_url += example_suffix;
        std::vector<URLClassPtr> url_classes{url_class};
        if (!api_folder.empty()) url_classes.push_back(MakeClass(api_folder));
        const std::string folder = api_folder.empty() ? "post" : api_folder;
        manager_.AutoAddURLClassesAndParsers(url_classes, {}, {MakeParser(folder, {"https://a.com/" + folder + "/1"})});
        return manager_.GetURLToFetchAndParser("https://a.com/post/7").first;
    };
    EXPECT_EQ(import_class("", "/title/x"), "https://a.com/post/7");
    DefaultTagImportOptions options = manager_.GetDefaultTagImportOptions();
    const auto chosen = std::make_shared<TagImportOptions>();
    options.by_url_class_key[manager_.GetURLClass("https://a.com/post/7")->GetMatchKey()] = chosen;
    manager_.SetDefaultTagImportOptions(options);

    EXPECT_EQ(import_class("api", "/title"), "https://a.com/api/7");
    EXPECT_EQ(manager_.GetDefaultTagImportOptionsForURL("https://a.com/post/7"), chosen);
    EXPECT_EQ(import_class("json", ""), "https://a.com/json/7");
    EXPECT_EQ(manager_.GetDefaultTagImportOptionsForURL("https://a.com/post/7"), chosen);
}

TEST_F(DomainManager, AnImportedClassKeepsAParserThatWasChosenByHand) {
    manager_.SetURLClasses({MakeClass("post")});
    manager_.SetParsers({MakeParser("parser", {"https://b.com/post/1"})});
    manager_.OverwriteParserLink(*manager_.GetURLClass("https://a.com/post/1"), *manager_.GetParser("parser"));
    const auto import_class = [&](const std::string& api_folder) {
        auto newer = MakeClass("post", api_folder);
        newer->can_produce_multiple_files = true;
        manager_.AutoAddURLClassesAndParsers({newer, MakeClass("api")}, {}, {});
        return manager_.GetURLParseCapability("https://a.com/post/1").can_parse;
    };
    EXPECT_TRUE(import_class(""));
    EXPECT_FALSE(import_class("api")) << "the parser was made for another kind of page";
}

TEST_F(DomainManager, SharedHeadersLeaveTheUserLoggedIn) {
    const NetworkContext site = NetworkContext::STATICGenerateForDomain("a.com");
    manager_.SetNetworkContextsToCustomHeaderDicts({{site,
                                                     {{"authorization", {"Bearer mine", VALID_APPROVED, ""}},
                                                      {"X-API-Key", {"mine", VALID_APPROVED, ""}},
                                                      {"X-Old", {"1", VALID_APPROVED, ""}}}}});
    const ShareableHeaders headers{{"X-New", "2", "needed"}};
    manager_.AutoAddDomainMetadatas({std::make_shared<DomainMetadataPackage>("a.com", headers)}, true);
    EXPECT_THAT(manager_.GetHeaders({site}),
                ElementsAre(testing::Pair("authorization", "Bearer mine"), testing::Pair("X-API-Key", "mine"),
                            testing::Pair("X-New", "2")));
    EXPECT_TRUE(manager_.AlreadyHaveExactlyTheseHeaders(site, headers));
    EXPECT_FALSE(manager_.AlreadyHaveExactlyTheseHeaders(site, {{"Authorization", "Bearer other", ""}}));
}

TEST_F(DomainManager, ReadsItsFirstVersion) {
    auto stored = CreateFromString<NetworkDomainManager>(R"([53, 1, [
        [26, 1, [[50, "old", 1, [0, "http", "a.com", false, false, [], [], "http://a.com/"]]]],
        [[[47, 1, [2, "612e636f6d"]], [["X-Old", ["yes", 1, "why"]]]]]]])");
    EXPECT_THAT(stored->GetURLClassKeysToDisplay(), ElementsAre(stored->GetURLClass("http://a.com/x")->GetMatchKey()));
    EXPECT_EQ(stored->GetHeaders({NetworkContext::STATICGenerateForDomain("a.com")}).at("x-old"), "yes");
}

TEST_F(DomainManager, NamesAContactWhereTheUserHasNot) {
    const auto headers_of = [&](const char* domain) {
        return manager_.GetHeaders({NetworkContext::STATICGenerateForDomain(domain)});
    };
    const std::string article = "https://en.wikipedia.org/wiki/Fog";
    manager_.SetNetworkContextsToCustomHeaderDicts(
        {{GLOBAL_NETWORK_CONTEXT, {{"User-Agent", {"Mozilla/5.0", VALID_APPROVED, ""}}}},
         {NetworkContext::STATICGenerateForDomain("commons.wikimedia.org"),
          {{"user-agent", {"mine (me@example.org)", VALID_APPROVED, ""}}}}});
    AddContactHeaders(manager_, "");
    EXPECT_THAT(headers_of("wikipedia.org"), IsEmpty());
    EXPECT_THAT(AdviseContactHeader(manager_, article), HasSubstr("Tarvel/18 (YOUR"));
    EXPECT_EQ(AdviseContactHeader(manager_, "https://commons.wikimedia.org/"), "");
    EXPECT_EQ(AdviseContactHeader(manager_, "https://notwikipedia.org/"), "");

    AddContactHeaders(manager_, "https://tarvel.example/");
    EXPECT_EQ(headers_of("wikipedia.org")["User-Agent"], "Tarvel/18 (https://tarvel.example/)");
    EXPECT_THAT(headers_of("wikimedia.org"), IsEmpty()) << "it would replace the user's own";
    EXPECT_EQ(AdviseContactHeader(manager_, article), "");
}

TEST_F(DomainManager, GeneratesGalleryURLs) {
    const char* cases[][4] = {
        {"https://a.com/?q=%tags%", "+", "blue_eyes é", "https://a.com/?q=blue_eyes+é"},
        {"https://a.com/?q=%tags%", "+", "c++ c# a&b", "https://a.com/?q=c%2B%2B+c%23+a%26b"},
        {"https://a.com/?q=%tags%", "_", "c++ blue_eyes", "https://a.com/?q=c%2B%2B_blue_eyes"},
        {"https://a.com/%tags%?q=%tags%", "+", "a/é %tags%",
         "https://a.com/a%2F%C3%A9+%25tags%25?q=a%2F%C3%A9+%25tags%25"},
    };
    auto gug = std::make_shared<GalleryURLGenerator>("search");
    for (auto [url_template, separator, query, url] : cases) {
        gug->url_template = url_template;
        gug->search_terms_separator = separator;
        EXPECT_EQ(gug->GenerateGalleryURL(query), url);
    }

    auto nested = std::make_shared<NestedGalleryURLGenerator>("both");
    nested->gug_keys_and_names = {{GenerateKey(), "gone"}, {GenerateKey(), "search"}, nested->GetGUGKeyAndName()};
    manager_.SetGUGs({gug, nested});
    EXPECT_THAT(nested->GenerateGalleryURLs("x", *manager_.Duplicate()), ElementsAre("https://a.com/x?q=x"));
    EXPECT_FALSE(nested->IsFunctional(manager_));
    nested->RepairGUGs({gug});
    EXPECT_THAT(nested->gug_keys_and_names, ElementsAre(gug->GetGUGKeyAndName()));
}

TEST_F(DomainManager, ConvertsAnOldBooru) {
    auto [gug, gallery_parser, post_parser] = ConvertBooruToNewObjects(Booru(
        "old", "https://a.com/?p=%index%&t=%tags%", "_", false, "thumb", {}, "Original", {{"artist", "creator"}}));
    EXPECT_EQ(gug->GenerateGalleryURL("a b"), "https://a.com/?p=0&t=a_b");
    std::string page = R"(<p class="thumb"><a href="/post/1"></a></p><p class="artist"><a>ann</a></p>
                          <a href="/small.png">Small</a><a href="/file.png">Original</a>)";
    ParsingContext context{{"url", "https://a.com/"}};
    EXPECT_THAT(gallery_parser->ParsePretty(context, page), HasSubstr("https://a.com/post/1"));
    EXPECT_THAT(post_parser->ParsePretty(context, page),
                testing::AllOf(HasSubstr("creator:ann"), HasSubstr("/file.png"), testing::Not(HasSubstr("small"))));

    auto identifier = CreateFromString<GalleryIdentifier>(R"([5, 1, [3, "old"]])");
    EXPECT_EQ(ConvertGalleryIdentifierToGUGKeyAndName(*identifier).second, "old");
    EXPECT_EQ(ConvertGalleryIdentifierToGUGName(GalleryIdentifier(SITE_TYPE_GIPHY)), "unknown site");
}

}  // namespace
}  // namespace tarvel::client
