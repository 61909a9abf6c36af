// The input is a web page.

#include <cstdint>
#include <string>

#include "client/downloader/parsing/HtmlDocument.h"
#include "client/downloader/parsing/ParseRuleHTML.h"
#include "client/downloader/parsing/ResolveURL.h"

using namespace tarvel;
using namespace tarvel::client;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const ParseRuleHTML every_tag({.tag_name = std::nullopt});
    static const ParseRuleHTML by_class(
        {.tag_name = std::nullopt, .tag_attributes = {{"class", "a b"}}, .tag_index = 1});
    static const ParseRuleHTML upwards({.rule_type = HTML_RULE_TYPE_ASCENDING, .tag_name = "div", .tag_depth = 2});
    try {
        const HtmlDocument document({reinterpret_cast<const char*>(data), size});
        const auto tags = every_tag.GetNodes(document, {HtmlDocument::ROOT});
        upwards.GetNodes(document, by_class.GetNodes(document, tags));
        for (HtmlDocument::Node tag : tags) {
            document.GetFirstText(tag);
            ResolveURL(document.GetAttribute(tag, "src").value_or("http://a/b/c"),
                       document.GetAttribute(tag, "href").value_or(""));
        }
        const HtmlDocument again(document.GetOuterHtml(HtmlDocument::ROOT));
    } catch (const ParseException&) {
    }
    return 0;
}
