#include <cassert>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/downloader/parsing/ParseFormulaCompound.h"
#include "client/downloader/parsing/ParseFormulaContextVariable.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/downloader/parsing/ParseFormulaJSON.h"
#include "client/downloader/parsing/RegisterParsingObjects.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using testing::ThrowsMessage;
using Texts = std::vector<std::string>;
using Json = JSONParseRule;

ParseRuleHTML Down(std::optional<std::string> tag, TextMap attributes = {}, std::optional<int64_t> index = {}) {
    return ParseRuleHTML({.tag_name = std::move(tag), .tag_attributes = std::move(attributes), .tag_index = index});
}

ParseRuleHTML Up(std::optional<std::string> tag, int64_t depth) {
    return ParseRuleHTML({.rule_type = HTML_RULE_TYPE_ASCENDING, .tag_name = std::move(tag), .tag_depth = depth});
}

Texts Attributes(std::vector<ParseRuleHTML> rules, const std::string& attribute, const std::string& html) {
    return ParseFormulaHTML(std::move(rules), HTML_CONTENT_ATTRIBUTE, attribute).ParseTexts({}, html);
}

std::string Repeat(std::string_view text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

TEST(ParseFormulaHTML, WalksTheTree) {
    const std::string page = R"(<ul class=" big
        list"><li><a href=1>one</a><a href="2&amp;"><!--c--><b>two</b></a><li><a href="">empty</a><a>none</a><a href=3></a></ul>
        <div id=outer><div id=middle><p><My-Tag id="x y"><div id=inner><i>deep)";

    EXPECT_THAT(Attributes({Down("a")}, "href", page), ElementsAre("1", "2&", "3"));
    EXPECT_THAT(Attributes({Down("li"), Down("a", {}, 1)}, "href", page), ElementsAre("2&"));
    EXPECT_THAT(Attributes({Down({}, {{"class", "list"}})}, "class", page), ElementsAre("big list"));
    EXPECT_THAT(Attributes({Down({}, {{"class", "big list"}})}, "class", page), ElementsAre("big list"));
    EXPECT_THAT(Attributes({Down({}, {{"class", "lis"}})}, "class", page), IsEmpty());
    EXPECT_THAT(Attributes({Down({}, {{"id", "x"}})}, "id", page), IsEmpty());
    EXPECT_THAT(Attributes({Down("my-tag")}, "id", page), ElementsAre("x y"));
    EXPECT_THAT(Attributes({Down("i"), Up("div", 2)}, "id", page), ElementsAre("middle"));
    EXPECT_THAT(Attributes({Down("body"), Up({}, 2), Down("html"), Down("ul")}, "class", page),
                ElementsAre("big list"));
    EXPECT_THAT(Attributes({Down("body"), Up({}, 3), Down("ul")}, "class", page), IsEmpty());

    const ParseRuleHTML by_text({.should_test_tag_string = true, .tag_string_string_match = StringMatch::Fixed("two")});
    EXPECT_THAT(Attributes({by_text}, "href", page), ElementsAre("2&"));
    EXPECT_THAT(ParseFormulaHTML({Down("a")}, HTML_CONTENT_STRING).ParseTexts({}, page),
                ElementsAre("one", "two", "empty", "none"));
}

TEST(ParseFormulaHTML, CutsOutPostsThatAreParsedAsWholeDocuments) {
    const Texts posts = ParseFormulaHTML({Down("tr")}, HTML_CONTENT_HTML)
                            .ParseTexts({}, "<table><tr><td class='a\nb' title='\"<'>1 &lt; 2<br><script>a<b</script>");
    ASSERT_THAT(posts,
                ElementsAre(R"(<tr><td class="a b" title="&quot;&lt;">1 &lt; 2<br/><script>a<b</script></td></tr>)"));
    EXPECT_THAT(Attributes({Down("td")}, "class", posts[0]), IsEmpty());
}

TEST(ParseFormulaHTML, ReadsEmptyElementsAsThePageMeansThem) {
    const auto cut_out = [](const std::string& page) {
        return ParseFormulaHTML({Down("x")}, HTML_CONTENT_HTML).ParseTexts({}, page);
    };
    const std::string elements = R"(<x a="/>" b='"'/><title/><x>1<br/>2</x>)";
    const Texts read_as_html = cut_out("<!DOCTYPE html><html>" + elements);
    EXPECT_THAT(read_as_html, ElementsAre(StartsWith(R"(<x a="/&gt;" b="&quot;"><title>)")));
    EXPECT_EQ(cut_out("<?xml version='1.0'?>\n<!-- <a> --><!DOCTYPE html><html>" + elements), read_as_html);
    EXPECT_THAT(cut_out("\n<?xml version='1.0'?>\n<!-- <html> --><feed>" + elements),
                ElementsAre(R"(<x a="/&gt;" b="&quot;"></x>)", "<x>1<br/>2</x>"));
}

TEST(ParseFormulaHTML, SurvivesHostilePages) {
    const ParseFormulaHTML markup({Down("span", {}, 0)}, HTML_CONTENT_HTML);
    EXPECT_EQ(markup.ParseTexts({}, Repeat("<span>", 100'000)).at(0).size(), 1'300'000u);

    auto refused = ThrowsMessage<ParseException>(StartsWith("Unable to parse that HTML: "));
    EXPECT_THAT([&] { markup.Parse({}, Repeat("<div>", 200'000)); }, refused);
    EXPECT_THAT([&] { markup.Parse({}, Repeat("<span>", 500'000) + "<frameset>"); }, refused);
    // This fails an assertion in the HTML library.
    EXPECT_THAT([&] { markup.Parse({}, "<table><svg><title><![CDATA[y]]>x<td>"); }, refused);
    EXPECT_THROW(Attributes({Down("span"), Down("span"), Down("span")}, "id", Repeat("<span>", 400)), ParseException);
}

#ifndef NDEBUG
TEST(ParseFormulaHTMLDeathTest, LeavesOtherAssertionsFatal) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_THROW(ParseFormulaHTML().Parse({}, "<table><svg><title><![CDATA[z]]>x<td>"), ParseException);
    EXPECT_DEATH(assert(!"not the HTML library's"), "not the HTML library's");
}
#endif

TEST(ParseFormulaJSON, WalksInSortedOrderAndWritesInDocumentOrder) {
    const std::string document = R"({"b": [1.0, 100000.0, 1e16, 0.00001, -123456789012345678901234567890, true, null,
        "a\nb", "\ud83d", [], {}], "a": {"z": "é", "y": 123456789012345678901234567890}})";
    auto parse = [&](std::vector<Json> rules, JSONContent content) {
        return ParseFormulaJSON(std::move(rules), content).ParseTexts({}, document);
    };
    EXPECT_THAT(parse({Json::AllItems(), Json::AllItems()}, JSON_CONTENT_STRING),
                ElementsAre("123456789012345678901234567890", "é", "1.0", "100000.0", "1e+16", "1e-05",
                            "-123456789012345678901234567890", "True", "None", "ab", "\uFFFD"));
    EXPECT_THAT(parse({Json::Key("a")}, JSON_CONTENT_JSON),
                ElementsAre(R"({"z": "\u00e9", "y": 123456789012345678901234567890})"));
    EXPECT_THAT(parse({Json::AllItems()}, JSON_CONTENT_DICT_KEYS), ElementsAre("y", "z"));
    EXPECT_THAT(parse({Json::AllItems(), Json::Item(5)}, JSON_CONTENT_STRING), ElementsAre("True"));
    EXPECT_THAT(parse({Json::Key("b"), Json::Item(11)}, JSON_CONTENT_JSON), IsEmpty());
    EXPECT_THAT(parse({Json::Key("b"), Json::Item(-1)}, JSON_CONTENT_JSON), IsEmpty());

    EXPECT_THAT([] { ParseFormulaJSON().Parse({}, Repeat("[", 100'000)); },
                ThrowsMessage<ParseException>(StartsWith("Unable to parse that JSON: ")));
}

TEST(ParseFormula, DropsWhatFailsTheMatchOrTheConverter) {
    const ParseFormulaJSON formula({Json::AllItems()}, JSON_CONTENT_STRING, StringMatch::Pattern("^..$"),
                                   StringConverter({{STRING_TRANSFORMATION_DECODE, "hex"}}));
    EXPECT_EQ(formula.ParsePretty({}, R"(["0\r\n0", "zz", "abcd", 41])"),
              "*** 2 RESULTS BEGIN ***\nb'\\x00'\nb'A'\n*** RESULTS END ***");
}

TEST(ParseFormulaCompound, RepeatsTheLastResultOfAShorterFormula) {
    const ParseFormulaCompound formula({MakeDefaultParseFormula(), std::make_shared<ParseFormulaContextVariable>()},
                                       "\\1 by \\2");
    const std::string page = "<a href=x></a><a href=y></a>";
    EXPECT_THAT(formula.ParseTexts({{"url", "me"}}, page), ElementsAre("x by me", "y by me"));
    EXPECT_THAT(formula.ParseTexts({}, page), IsEmpty());
    EXPECT_EQ(
        formula.ToPrettyMultilineString(),
        "--COMPOUND--\n\n--HTML--\nsearch descendents for every <a> tag\nand then get the href attribute of those "
        "tags\n\n--CONTEXT VARIABLE--\n\nfetch the \"url\" variable from the parsing context\n\nand substitute "
        "into \\1 by \\2");
}

TEST(ParseFormula, LoadsOlderVersions) {
    RegisterParsingObjects();
    auto load = [](const std::string& text) { return CreateFromString<ParseFormula>(text); };
    const std::string page = "<p class=x><a href=abcdef>text</a>";
    EXPECT_THAT(load(R"([27, 1, [[["p", {"class": "x"}, 0], ["a", {}, null]], null]])")->ParseTexts({}, page),
                ElementsAre("text"));
    EXPECT_THAT(load(R"([27, 2, [[["a", {}, null]], "href", [4, -2, "<", ">"]]])")->ParseTexts({}, page),
                ElementsAre("<cd>"));
    EXPECT_THAT(load(R"([27, 2, [[["a", {}, null]], "href", [-3, 2, "", ""]]])")->ParseTexts({}, page),
                ElementsAre("bc"));
    EXPECT_THAT(load(R"([31, 1, [["k", null, 1], 0, [51, 1, [3, "", null, null, ""]], [55, 1, [[], ""]]]])")
                    ->ParseTexts({}, R"({"k": [[1, 2], [3, 4]]})"),
                ElementsAre("2", "4"));
    EXPECT_EQ(CreateFromString(R"([62, 1, [1, "div", null, null, 2]])")->DumpToString(),
              R"([62, 2, [1, "div", null, null, 2, false, [51, 1, [3, "", null, null, "example string"]]]])");
}

}  // namespace
}  // namespace tarvel::client
