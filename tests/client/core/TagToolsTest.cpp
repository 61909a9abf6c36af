#include <gmock/gmock.h>

#include "client/core/tag_rules/TagSearch.h"
#include "client/core/tags/TagDisplay.h"

namespace tarvel::client {
namespace {

using Tags = std::vector<std::string>;

TEST(TagDisplay, Render) {
    EXPECT_EQ(RenderTag("creator:a:b", true), "creator:a:b");
    EXPECT_EQ(RenderTag("::)", true), ":)");
    SetTagDisplay({true, " = "});
    EXPECT_EQ(RenderTag("creator:a", true), "creator = a");
    SetTagDisplay({false, ":"});
    EXPECT_EQ(RenderTag("creator:a", true), "a");
    EXPECT_EQ(RenderTag("creator:a", false), "creator:a");
    SetTagDisplay({});
}

TEST(TagDisplay, Sort) {
    std::map<std::string, int64_t> counts = {{"b", 3}, {"page:10", 1}, {"page:2", 1}, {"creator:z", 2}, {"a", 2}};
    struct Case {
        TagSortType type;
        Tags sorted;
    } cases[] = {
        {SORT_BY_LEXICOGRAPHIC_ASC, {"a", "b", "creator:z", "page:2", "page:10"}},
        {SORT_BY_LEXICOGRAPHIC_DESC, {"page:10", "page:2", "creator:z", "b", "a"}},
        {SORT_BY_LEXICOGRAPHIC_NAMESPACE_ASC, {"creator:z", "page:2", "page:10", "a", "b"}},
        {SORT_BY_LEXICOGRAPHIC_IGNORE_NAMESPACE_ASC, {"page:2", "page:10", "a", "b", "creator:z"}},
        {SORT_BY_INCIDENCE_DESC, {"b", "a", "creator:z", "page:2", "page:10"}},
        {SORT_BY_INCIDENCE_ASC, {"page:10", "page:2", "creator:z", "a", "b"}},
        {SORT_BY_INCIDENCE_NAMESPACE_DESC, {"creator:z", "page:2", "page:10", "b", "a"}},
        {SORT_BY_INCIDENCE_NAMESPACE_ASC, {"a", "b", "page:10", "page:2", "creator:z"}},
    };
    for (const Case& c : cases) {
        Tags tags = {"page:10", "b", "page:2", "creator:z", "a"};
        SortTags(c.type, tags, &counts);
        EXPECT_EQ(tags, c.sorted) << c.type;
    }
    Tags tags = {"page:10", "b", "page:2"};
    SortTags(SORT_BY_INCIDENCE_DESC, tags);
    EXPECT_EQ(tags, (Tags{"b", "page:2", "page:10"}));
}

TEST(TagSearch, Texts) {
    EXPECT_EQ(ConvertTagToSearchable("a **(b)"), "a *(b)");  // a complex wildcard keeps its brackets
    EXPECT_EQ(ConvertTagToSearchable("[a] 'b'**"), "a b*");
    auto texts = ConvertEntryTextToSearchText(" Blue (Eyes");
    EXPECT_EQ(texts.wildcard_text, "blue eyes");
    EXPECT_EQ(texts.search_text, "blue eyes*");
    EXPECT_EQ(ConvertEntryTextToSearchText("creator:").search_text, "creator:");
}

TEST(TagSearch, Filter) {
    const Tags tags = {"blue eyes",       "series:blue sky", "skyblue",
                       "bluebell",        "colour:sky blue", "creator:blue",
                       "creator of blue", "a (blue) b",      "title:star wars: a new hope"};
    struct Case {
        const char* search;
        Tags found;
    } cases[] = {
        {"blue", {"blue eyes", "series:blue sky", "colour:sky blue", "creator:blue", "creator of blue", "a (blue) b"}},
        {"bluebe*", {"bluebell"}},
        {"*blue", {"blue eyes", "series:blue sky", "skyblue", "colour:sky blue", "creator:blue", "creator of blue"}},
        {"creator:blue", {"creator:blue", "creator of blue"}},
        {"cr*r:b*", {"creator:blue", "creator of blue"}},
        {"b*e eyes", {"blue eyes"}},
        {"s*y", {"series:blue sky", "colour:sky blue"}},
        {"sky*lue", {"skyblue", "colour:sky blue"}},
        {"eye", {}},
        {"series:*", {"series:blue sky"}},
        {"star wars:a new*", {"title:star wars: a new hope"}},
        {"wars:a new*", {}},
    };
    for (const Case& c : cases) EXPECT_EQ(FilterTagsBySearchText({}, c.search, tags, nullptr), c.found) << c.search;
}

}  // namespace
}  // namespace tarvel::client
