#include "tests/support/downloader/TestSiteDefinitions.h"

#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/downloader/parsing/SimpleDownloaderParsingFormula.h"

namespace tarvel::test {

using namespace client;

namespace {

ParseFormulaPtr Select(const char* tag, TextMap attributes, HTMLContent content, const char* attribute = "",
                       StringConverter converter = {}) {
    std::vector rules{ParseRuleHTML({.tag_name = tag, .tag_attributes = std::move(attributes)})};
    return std::make_shared<ParseFormulaHTML>(rules, content, attribute, StringMatch(), std::move(converter));
}

ContentParser FindLinks(const char* link_class, URLType type) {
    return ContentParser(link_class, URLContent{type},
                         Select("a", {{"class", link_class}}, HTML_CONTENT_ATTRIBUTE, "href"));
}

std::vector<ContentParser> MakePostContentParsers() {
    const StringConverter from_hex({{STRING_TRANSFORMATION_DECODE, "hex"}});
    return {FindLinks("file", URL_TYPE_DESIRED), FindLinks("source", URL_TYPE_SOURCE),
            ContentParser("tags", TagContent{}, Select("li", {{"class", "tag"}}, HTML_CONTENT_STRING)),
            ContentParser("time", TimestampContent{}, Select("time", {}, HTML_CONTENT_ATTRIBUTE, "data-timestamp")),
            ContentParser("hash", HashContent{"sha256"},
                          Select("span", {{"class", "sha256"}}, HTML_CONTENT_STRING, "", from_hex))};
}

std::shared_ptr<URLClass> MakeURLClass(const TestSite& site, const std::string& name, URLType type,
                                       std::string example_url, int num_variable_components) {
    auto url_class = std::make_shared<URLClass>(fmt::format("test site {}", name));
    url_class->url_type = type;
    url_class->preferred_scheme = "http";
    url_class->netloc = site.GetDomain();
    url_class->path_components = {{StringMatch::Fixed(name), std::nullopt}};
    url_class->path_components.resize(1 + num_variable_components);
    url_class->parameters = {};
    url_class->should_be_associated_with_files = type == URL_TYPE_POST || type == URL_TYPE_FILE;
    url_class->example_url = std::move(example_url);
    return url_class;
}

}  // namespace

GUGKeyAndName AddTestSiteDefinitions(NetworkDomainManager& domains, const TestSite& site) {
    auto gallery = MakeURLClass(site, "gallery", URL_TYPE_GALLERY, site.GetGalleryURL("cat"), 0);
    auto file_list = MakeURLClass(site, "files", URL_TYPE_GALLERY, site.GetFileListURL("cat"), 0);
    for (auto& search : {gallery, file_list}) {
        search->parameters = {{"tags", {}}, {"page", {StringMatch::Flexible(NUMERIC, "1"), "1"}}};
    }
    domains.AddURLClasses({gallery, file_list, MakeURLClass(site, "post", URL_TYPE_POST, site.GetPostURL(1), 1),
                           MakeURLClass(site, "thread", URL_TYPE_WATCHABLE, site.GetThreadURL(1), 1),
                           MakeURLClass(site, "file", URL_TYPE_FILE, site.GetFileURL(1), 2)});

    auto make_parser = [](const char* name, PageParser::Fields fields) {
        return std::make_shared<const PageParser>(name, std::move(fields));
    };
    const PageParserPtr post = make_parser(
        "test site post", {.content_parsers = MakePostContentParsers(), .example_urls = {site.GetPostURL(1)}});
    const ParseFormulaPtr each_post = Select("div", {{"class", "post"}}, HTML_CONTENT_HTML);
    domains.AddParsers(
        {post,
         make_parser("test site files", {.sub_page_parsers = {{each_post, post}},
                                         .content_parsers = {FindLinks("next", URL_TYPE_NEXT)},
                                         .example_urls = {file_list->example_url}}),
         make_parser("test site gallery",
                     {.content_parsers = {FindLinks("post", URL_TYPE_DESIRED), FindLinks("next", URL_TYPE_NEXT)},
                      .example_urls = {gallery->example_url}}),
         make_parser("test site thread", {.sub_page_parsers = {{each_post, post}},
                                          .content_parsers = {ContentParser("title", TitleContent{},
                                                                            Select("title", {}, HTML_CONTENT_STRING))},
                                          .example_urls = {site.GetThreadURL(1)}})});
    domains.TryToLinkURLClassesAndParsers();

    auto gug = std::make_shared<GalleryURLGenerator>("test site search");
    gug->url_template = site.GetURL("/gallery?page=1&tags=%tags%");
    domains.AddGUGs({gug});
    return gug->GetGUGKeyAndName();
}

std::shared_ptr<const SimpleDownloaderParsingFormula> MakeAllLinksFormula() {
    return std::make_shared<SimpleDownloaderParsingFormula>("all links");
}

void RemoveWaits(ClientOptions& options, NetworkBandwidthManager& bandwidth) {
    for (const NetworkContext& limited : {GLOBAL_NETWORK_CONTEXT, NetworkContext(NETWORK_CONTEXT_DOMAIN)}) {
        bandwidth.SetRules(limited, BandwidthRules());
    }
    options.SetInteger("gallery_page_wait_period_pages", 0);
    options.SetInteger("gallery_page_wait_period_subscriptions", 0);
    options.SetInteger("watcher_page_wait_period", 0);
}

}  // namespace tarvel::test
