#include <gmock/gmock.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Tags.h"

using namespace tarvel;
using testing::ElementsAre;
using testing::Pair;

TEST(Tags, CleaningGivesOneFormToEachTag) {
    const std::pair<std::string, std::string> cases[] = {
        {" Series: The  Thing\n", "series:the thing"},
        {"blue eyes", "blue eyes"},
        {"-system:inbox", "inbox"},
        {"system :inbox", "inbox"},
        {"- -system:a - b", "a - b"},
        {"series: -system:x", "series:x"},
        {"a\r\nb", "ab"},
        {"a \n b", "a b"},
        {":)", "::)"},
        {" :)", "::)"},
        {"\n:)", "::)"},
        {"::)", "::)"},
        {"::::)", "::)"},
        {":", "::"},
        {"title:a:b", "title:a:b"},
        {"emote::)", "emote::)"},
        {"series:", "series:"},
        {" - ", ""},
        {"", ""},
        // Beyond ASCII: white space, case by full rules, and what is no text at all.
        {"\u3000creator:\u00A0\u0085x\u2003y\u001f ", "creator:x y"},
        {"ΌΣΟΣ", "όσος"},
        {"İ", "i̇"},
        {"a\xFF", "a\uFFFD"},
    };
    for (const auto& [tag, clean] : cases) {
        EXPECT_EQ(CleanTag(tag), clean) << '"' << tag << '"';
        EXPECT_EQ(CleanTag(clean), clean);
    }
}

TEST(Tags, LengthCountsCodePoints) {
    std::string umlauts;
    for (int i = 0; i < 2000; ++i) umlauts += "Ä";
    EXPECT_EQ(CountCodePoints(CleanTag(umlauts)), 1024);
    EXPECT_EQ(CleanTag(std::string(2000, 'A')), std::string(1024, 'a'));
    // The cut comes before anything else.
    EXPECT_EQ(CleanTag(std::string(1020, ' ') + "abcdefgh"), "abcd");
}

TEST(Tags, SplittingAndCombining) {
    EXPECT_THAT(SplitTag("a:b:c"), Pair("a", "b:c"));
    EXPECT_THAT(SplitTag("::)"), Pair("", ":)"));
    EXPECT_EQ(CombineTag("", ":)"), "::)");
    EXPECT_EQ(CombineTag("", "x"), "x");
    EXPECT_EQ(CombineTag("a", ":)"), "a::)");
    EXPECT_THAT(CleanTags(std::vector<std::string>{"series:", ":)", " ", "B", "b"}), ElementsAre("::)", "b"));
    EXPECT_THROW(CheckTagNotEmpty("series:"), SizeException);
    EXPECT_NO_THROW(CheckTagNotEmpty("::)"));
}

TEST(Tags, CensorshipEntries) {
    struct {
        const char* entry;
        bool blue_eyes, hero, character_hero;
    } cases[] = {
        {"", true, true, false},           {":", false, false, true},      {"character:", false, false, true},
        {"hero", false, true, true},       {"char:", false, false, false}, {"character:hero", false, false, true},
        {"blue eyes", true, false, false},
    };
    for (const auto& [entry, blue_eyes, hero, character_hero] : cases) {
        EXPECT_EQ(CensorshipMatch("blue eyes", {entry}), blue_eyes) << entry;
        EXPECT_EQ(CensorshipMatch("hero", {entry}), hero) << entry;
        EXPECT_EQ(CensorshipMatch("character:hero", {entry}), character_hero) << entry;
    }
    EXPECT_FALSE(CensorshipMatch("hero", {}));
}

TEST(Tags, NumbersSortAndCollapse) {
    EXPECT_THAT(SortNumericTags({"page:10", "page:9", "page:1"}), ElementsAre("page:1", "page:9", "page:10"));
    EXPECT_THAT(CollapseMultipleSortedNumericTagsToMinMax({"1", "2", "10"}), ElementsAre("1", "10"));
    EXPECT_THAT(CollapseMultipleSortedNumericTagsToMinMax({"ann", "bob", "cid"}), ElementsAre("ann", "bob", "cid"));
    EXPECT_THAT(CollapseMultipleSortedNumericTagsToMinMax({"1", "2"}), ElementsAre("1", "2"));
}
