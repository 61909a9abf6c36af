#include "client/downloader/domains/URLClass.h"
#include "foundation/base/model/Keys.h"
#include "tests/client/downloader/domains/Registered.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::ThrowsMessage;
using URLClasses = Registered;

TEST(URLTools, NormalisingKeepsWhatAURLMeans) {
    const std::pair<const char*, const char*> cases[] = {
        {"https://a.com/p;x?b=2&a=1#top", "https://a.com/p;x?a=1&b=2#top"},
        {"https://a.com/?q=blue%20sky&r=%C3%A9", "https://a.com/?q=blue sky&r=é"},
        {"https://a.com/?e=%26&d=%0A&c=%25&b=%2B&a=%23", "https://a.com/?a=%23&b=%2B&c=%25&d=%0A&e=%26"},
        {"https://a.com/?lower=%c3%a9&not_utf8=%FF", "https://a.com/?lower=%c3%a9&not_utf8=%FF"},
        {"https://a.com/image.php?abc123", "https://a.com/image.php?abc123"},
        {"https://a.com/?id[]=2&id[]=1", "https://a.com/?id[]=2&id[]=1"},
        {"HTTP://me:secret@A.com:8080", "http://me:secret@a.com:8080"},
    };
    for (auto [url, normal] : cases) EXPECT_EQ(NormaliseUnclassifiedURL(url), normal);
    EXPECT_EQ(ConvertURLIntoDomain("http://me:sec@ret@A.com:8080/x@y"), "A.com:8080");
}

TEST(URLTools, ALineMayHoldSeveralURLs) {
    EXPECT_THAT(SplitPastedURLs({"http://a.com/1 \thttps://a.com/2  HTTP://a.com/3", "https://a.com/a b.png",
                                 "see http://a.com/", "https://a.com/?u=http://b.com/"}),
                ElementsAre("http://a.com/1", "https://a.com/2", "HTTP://a.com/3", "https://a.com/a b.png",
                            "see http://a.com/", "https://a.com/?u=http://b.com/"));
}

TEST(URLTools, TheLogGetsNoSecrets) {
    EXPECT_EQ(GetLoggableURL("https://me:pw@a.com/posts?api_key=1#key"), "https://a.com/posts");
    EXPECT_EQ(GetLoggableURL("/home/me/what?.png"), "/home/me/what?.png");
}

TEST(URLTools, AddressesHaveNoParentDomain) {
    EXPECT_EQ(ConvertDomainIntoSecondLevelDomain("www.site.example.com:80"), "example.com:80");
    for (const char* address : {"localhost:80", "127.0.0.1:80", "[::1]:80", "[::ffff:127.0.0.1]:80"}) {
        EXPECT_EQ(ConvertDomainIntoSecondLevelDomain(address), address);
    }
}

TEST(URLTools, SearchURLsKeepTheQueryAndDropOnlyTheWWWLabel) {
    auto urls = GetSearchURLs({"https://www.example.co.uk/post;p?id=1#top"});
    EXPECT_THAT(urls, testing::IsSupersetOf({"https://example.co.uk/post?id=1", "http://example.co.uk/post?id=1"}));
    EXPECT_THAT(urls, testing::Each(HasSubstr("?id=1")));
}

TEST_F(URLClasses, SayWhyAURLDoesNotFit) {
    URLClass url_class("post");
    EXPECT_TRUE(url_class.Matches("http://www2.example.com//post/page.php/extra?id=1&s=view&more=1"));
    const std::pair<const char*, const char*> cases[] = {
        {"https://img.example.com/post/page.php?id=1&s=view", "img.example.com did not match example.com"},
        {"https://example.com/post", "post did not have enough of the required path components!"},
        {"https://example.com/blog/page.php", "\"blog\" did not exactly match \"post\""},
        {"https://example.com/post/page.php?s=view", "id not found in s=view"},
        {"https://example.com/post/page.php?s=view&id=x", "\"x\" had non-numeric characters"},
    };
    for (auto [url, reason] : cases) {
        EXPECT_FALSE(url_class.Matches(url)) << url;
        EXPECT_THAT([&] { url_class.Test(url); }, ThrowsMessage<URLClassException>(testing::StrEq(reason)));
    }
    EXPECT_TRUE(url_class.Matches("https://Example.COM/post/page.php?id=1&s=view"));
    url_class.netloc = "Example.com";
    url_class.match_subdomains = true;
    EXPECT_TRUE(url_class.Matches(cases[0].first));
    EXPECT_FALSE(url_class.Matches("https://badexample.com/post/page.php?id=1&s=view"));
}

TEST_F(URLClasses, ClipOnlyWhenAppropriate) {
    const char* url = "http://img.example.com/post/page.php/extra;p?s=view&more=1&id=5#top";
    URLClass url_class("post");
    EXPECT_EQ(url_class.Normalise(url), "https://example.com/post/page.php?id=5&page=1&s=view");
    url_class.keep_matched_subdomains = true;
    EXPECT_EQ(url_class.Normalise(url), "https://img.example.com/post/page.php?id=5&page=1&s=view");
    url_class.should_be_associated_with_files = false;
    EXPECT_EQ(url_class.Normalise(url), "https://img.example.com/post/page.php/extra?id=5&more=1&page=1&s=view");
}

TEST_F(URLClasses, FindTheNextGalleryPage) {
    URLClass gallery("gallery");
    gallery.url_type = URL_TYPE_GALLERY;
    gallery.gallery_index_type = GALLERY_INDEX_TYPE_PARAMETER;
    gallery.gallery_index_identifier = "page";
    EXPECT_EQ(gallery.GetNextGalleryPage(gallery.example_url),
              "https://example.com/post/page.php?id=123456&page=2&s=view");

    gallery.parameters.clear();
    gallery.path_components.push_back({StringMatch(), "0"});
    gallery.gallery_index_type = GALLERY_INDEX_TYPE_PATH_COMPONENT;
    gallery.gallery_index_identifier = 2;
    gallery.gallery_index_delta = 20;
    auto stored = gallery.Duplicate();
    EXPECT_EQ(stored->GetNextGalleryPage("https://example.com/post/page.php"), "https://example.com/post/page.php/20");
    EXPECT_THAT([&] { stored->GetNextGalleryPage("https://example.com/post/page.php/x"); },
                ThrowsMessage<URLClassException>(HasSubstr("not an integer")));
}

TEST_F(URLClasses, ReadTheirFirstVersion) {
    auto url_class = CreateFromString<URLClass>(R"([50, "old", 1, [3, "http", "a.com", true, false,
        [[51, 1, [0, "list", null, null, "list"]]], [["q", [51, 1, [3, "", null, null, "x"]]]], "http://a.com/list?q=x"]])");
    EXPECT_TRUE(url_class->Matches("http://b.a.com/list?q=y"));
    EXPECT_FALSE(url_class->Matches("http://b.a.com/list"));
    EXPECT_FALSE(url_class->ClippingIsAppropriate());
    EXPECT_EQ(url_class->GetMatchKey().size(), 32);
    EXPECT_EQ(url_class->gallery_index_delta, 1);
    EXPECT_EQ(url_class->Duplicate()->DumpToString(), url_class->DumpToString());
}

}  // namespace
}  // namespace tarvel::client
