// Parses a gallery page of 1 MB that has 100 posts, with 10 content parsers for each. The floor is one run of the HTML
// library over the page.

#include <gumbo.h>

#include <fmt/format.h>

#include "bench/Stopwatch.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"

using namespace tarvel;
using namespace tarvel::client;

namespace {

// `run` makes every page and post new to the parsing cache.
std::string MakePage(int run) {
    std::string page = "<!DOCTYPE html><title>gallery</title><a class=next href='?page=2'>next</a>";
    for (int post = 0; post < 100; ++post) {
        page += fmt::format("<div class='post wide'><a class=file href='/file/{}/{}.png'><img src=t.png></a><ul>", run,
                            post);
        for (int tag = 0; tag < 108; ++tag) {
            page += fmt::format(
                "<li class='tag kind{}'><a href='/search?tags=tag{}'>tag {} of {}</a> <span>1234</span></li>\n",
                tag % 9, tag, tag, post);
        }
        page += "</ul></div>";
    }
    return page;
}

ParseRuleHTML Find(std::string tag, std::string css_class) {
    return ParseRuleHTML({.tag_name = std::move(tag), .tag_attributes = {{"class", std::move(css_class)}}});
}

PageParser MakeParser() {
    PageParser::Fields post;
    post.content_parsers.emplace_back("file", URLContent{},
                                      std::make_shared<ParseFormulaHTML>(std::vector{Find("a", "file")}));
    for (int kind = 0; kind < 9; ++kind) {
        const std::string name = fmt::format("kind{}", kind);
        post.content_parsers.emplace_back(
            name, TagContent{name},
            std::make_shared<ParseFormulaHTML>(std::vector{Find("li", name), ParseRuleHTML()}, HTML_CONTENT_STRING));
    }
    PageParser::Fields page;
    page.content_parsers.emplace_back("next", URLContent{URL_TYPE_NEXT, 50},
                                      std::make_shared<ParseFormulaHTML>(std::vector{Find("a", "next")}));
    page.sub_page_parsers.emplace_back(
        std::make_shared<ParseFormulaHTML>(std::vector{Find("div", "post")}, HTML_CONTENT_HTML),
        std::make_shared<PageParser>("post", std::move(post)));
    return PageParser("gallery", std::move(page));
}

}  // namespace

int main() {
    const PageParser parser = MakeParser();
    for (int run = 0; run < 3; ++run) {
        const std::string page = MakePage(run);
        const double floor =
            MeasureSeconds([&] { gumbo_destroy_output(&kGumboDefaultOptions, gumbo_parse(page.c_str())); });
        size_t num_posts = 0;
        const double seconds =
            MeasureSeconds([&] { num_posts = parser.Parse({{"url", "https://example.com/"}}, page).size(); });
        fmt::print("gallery page of {} KB, {} posts: {:.3f} s (aim: 0.3 s); the HTML library alone: {:.3f} s\n",
                   page.size() / 1000, num_posts, seconds, floor);
    }
}
