#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/parsing/ParseFormulaJSON.h"
#include "client/downloader/parsing/RegisterParsingObjects.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using testing::ThrowsMessage;

// The items of the list under a key.
ParseFormulaPtr Items(const std::string& key, JSONContent content = JSON_CONTENT_STRING,
                      StringConverter converter = {}) {
    return std::make_shared<ParseFormulaJSON>(std::vector{JSONParseRule::Key(key), JSONParseRule::AllItems()}, content,
                                              StringMatch(), std::move(converter));
}

PageParserPtr MakeParser(std::string name, std::vector<ContentParser> content, std::vector<SubPageParser> subs = {}) {
    return std::make_shared<PageParser>(std::move(name), PageParser::Fields{.sub_page_parsers = std::move(subs),
                                                                            .content_parsers = std::move(content)});
}

PageParserPtr MakeGalleryParser() {
    const ContentParser veto("deleted", VetoContent{true, StringMatch::Fixed("gone")}, Items("state"));
    return MakeParser("gallery", {veto, ContentParser("next", URLContent{URL_TYPE_NEXT, 50}, Items("next"))},
                      {{Items("posts", JSON_CONTENT_JSON),
                        MakeParser("b", {veto, ContentParser("file", URLContent{}, Items("files"))})},
                       {Items("pinned", JSON_CONTENT_JSON),
                        MakeParser("a", {ContentParser("tags", TagContent{"creator"}, Items("tags"))})}});
}

TEST(PageParser, GivesEachPostThePagesResults) {
    RegisterParsingObjects();
    const auto parser = MakeGalleryParser()->Duplicate();
    EXPECT_EQ(parser->ParsePretty({{"url", "https://example.com/a/list"}},
                                  R"({"next": ["?p=2"], "pinned": [{"tags": ["Someone", " "]}],
                                      "posts": [{"files": ["0.png"], "state": ["gone"]}, {}, {"files": ["/1.png"]}]})"),
              "*** 2 RESULTS BEGIN ***\n\n"
              "tag: creator:someone\ntag: unparsable tag, will likely be discarded\n"
              "next page url (priority 50): https://example.com/a/list?p=2\n\n"
              "*** SEPARATE FILE RESULTS BREAK ***\n\n"
              "downloadable/pursuable url (priority 50): https://example.com/1.png\n"
              "next page url (priority 50): https://example.com/a/list?p=2\n\n"
              "*** RESULTS END ***");
    EXPECT_THAT(parser->Parse({}, R"({"next": ["2"]})"), IsEmpty());
    EXPECT_THAT([&] { parser->Parse({}, R"({"state": ["gone"]})"); }, ThrowsMessage<VetoException>("deleted"));
    EXPECT_THAT([&] { parser->Parse({}, "<html>"); },
                ThrowsMessage<ParseException>(StartsWith("Page Parser gallery: Content Parser deleted: Unable to")));
    EXPECT_EQ(ConvertParsableContentToPrettyString(parser->GetParsableContent(), true),
              "downloadable/pursuable url, gallery next page url, tags: creator, veto: deleted");
}

TEST(PageParser, KnowsWhenItOnlyFindsFurtherPages) {
    const ContentParser next("", URLContent{URL_TYPE_NEXT, 50});
    EXPECT_TRUE(MakeParser("", {next, ContentParser()})->CanOnlyGenerateGalleryURLs());
    EXPECT_FALSE(MakeParser("", {ContentParser()})->CanOnlyGenerateGalleryURLs());
    EXPECT_FALSE(MakeGalleryParser()->CanOnlyGenerateGalleryURLs());
}

TEST(ContentParser, Sorts) {
    auto sort = [](ContentParserSortType type, bool ascending) {
        return GetURLsFromParseResults(ContentParser("", URLContent{}, Items("k"), type, ascending)
                                           .Parse({}, R"({"k": ["p9", "P100000000000000000000000", "p10"]})"),
                                       {URL_TYPE_DESIRED});
    };
    EXPECT_THAT(sort(CONTENT_PARSER_SORT_TYPE_LEXICOGRAPHIC, false), ElementsAre("p9", "p10", StartsWith("P")));
    EXPECT_THAT(sort(CONTENT_PARSER_SORT_TYPE_HUMAN_SORT, false), ElementsAre(StartsWith("P"), "p10", "p9"));
    EXPECT_THAT(sort(CONTENT_PARSER_SORT_TYPE_HUMAN_SORT, true), ElementsAre("p9", "p10", StartsWith("P")));
}

TEST(ParseResults, HelpersPickWhatImportersNeed) {
    test::TestClock clock(1000);
    const StringConverter from_hex({{STRING_TRANSFORMATION_DECODE, "hex"}});
    const AllParseResults all =
        MakeParser(
            "",
            {ContentParser("", URLContent{URL_TYPE_DESIRED, 50}, Items("low")),
             ContentParser("", URLContent{URL_TYPE_DESIRED, 75}, Items("high")),
             ContentParser("", URLContent{URL_TYPE_SOURCE, 99}, Items("hash")),
             ContentParser("", HashContent{"md5"}, Items("hash")),
             ContentParser("", HashContent{"sha1"}, Items("hash", JSON_CONTENT_STRING, from_hex)),
             ContentParser("", TagContent{}, Items("hash", JSON_CONTENT_STRING, from_hex)),
             ContentParser("", TimestampContent{}, Items("time")), ContentParser("", TitleContent{1}, Items("high")),
             ContentParser("", TitleContent{2}, Items("low")), ContentParser("", VariableContent{"v"}, Items("high"))})
            ->Parse({}, R"({"low": ["a", "b"], "high": ["c", "a", "c"], "hash": ["ff"],
                            "time": ["soon", 5000, -99999999999999999999999]})");
    ASSERT_EQ(all.size(), 1u);
    EXPECT_THAT(GetURLsFromParseResults(all[0], {URL_TYPE_DESIRED}), ElementsAre("a", "b", "c"));
    EXPECT_THAT(GetURLsFromParseResults(all[0], {URL_TYPE_DESIRED}, true), ElementsAre("c", "a"));
    EXPECT_THAT(GetHashesFromParseResults(all[0]), ElementsAre(testing::Pair("sha1", Bytes("\xff"))));
    EXPECT_THAT(GetTagsFromParseResults(all[0]), IsEmpty());
    EXPECT_EQ(GetTimestampFromParseResults(all[0], TIMESTAMP_TYPE_SOURCE), 970);
    EXPECT_EQ(GetTitleFromAllParseResults(all), "b");
    EXPECT_THAT(GetVariableFromParseResults(all[0]), testing::Optional(testing::Pair("v", "c")));
}

TEST(PageParser, LoadsOlderVersions) {
    RegisterParsingObjects();
    const std::string formula = Items("k")->DumpToString();
    const auto parser = CreateFromString<PageParser>(fmt::format(
        R"([58, "old", 1, ["old", "00", [55, 1, [[], ""]], [], [26, 1, [[30, 1, ["no", 8, {0}, [true, true, "ba+d"]]],
            [30, 2, ["file", 7, {0}, [2, 5]]], [30, 1, ["post", 7, {0}, [0, 6]]], [30, 3, ["next", 7, {0}, [6, 7]]]]],
            ["https://b.example.com/", "nonsense", "https://a.example.com/"]]])",
        formula));
    EXPECT_THROW(parser->Parse({}, R"({"k": ["so baad"]})"), VetoException);
    EXPECT_EQ(ConvertParsableContentToPrettyString(parser->GetParsableContent()),
              "associable/source url, downloadable/pursuable url, gallery next page url");
    EXPECT_EQ(parser->GetSafeSummary(), R"(Parser "old" - a.example.com, b.example.com)");
    EXPECT_TRUE(parser->GetExampleParsingContext().Find("url"));
}

}  // namespace
}  // namespace tarvel::client
