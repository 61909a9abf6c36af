// The small records that options and lists are made of.

#include <gmock/gmock.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/display/Ratings.h"
#include "client/core/options/DuplicateActionOptions.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/options/MediaSort.h"
#include "client/core/services/KnownServices.h"
#include "client/core/tags/ServiceKeysToTags.h"
#include "client/core/tags/TagFilter.h"
#include "client/core/tags/TagSummaryGenerator.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {
namespace {

const ServiceKey TAGS{"tags"};
const ServiceKey STARS{"stars"};

struct Services : test::FakeServices {
    Services() : FakeServices({{TAGS, LOCAL_TAG, "my tags"}, {STARS, LOCAL_RATING_NUMERICAL, "my stars", 5, true}}) {}
};

template <class T>
void ExpectStoredWhole(const T& object) {
    RegisterCoreObjects();
    EXPECT_EQ(*CreateFromString<T>(object.DumpToString()), object);
}

TEST(TagFilter, Rules) {
    struct Case {
        TagFilter::Rules rules;
        std::set<std::string> passed;  // of "a", "creator:a", "creator:b", "::)"
        const char* blacklist;
        const char* permitted;
    } cases[] = {
        {{}, {"a", "creator:a", "creator:b", "::)"}, "no blacklist set", "all tags"},
        {{{"", FILTER_BLACKLIST}},
         {"creator:a", "creator:b"},
         "blacklisting on unnamespaced tags",
         "all namespaced tags"},
        {{{":", FILTER_BLACKLIST}, {"creator:a", FILTER_WHITELIST}},
         {"a", "creator:a", "::)"},
         "blacklisting on namespaced tags except creator:a",
         "all unnamespaced tags and creator:a"},
        {{{"", FILTER_BLACKLIST}, {":", FILTER_BLACKLIST}, {"a", FILTER_WHITELIST}},
         {"a"},
         "blacklisting on any tags except a",
         "only a"},
        {{{"creator:a", FILTER_BLACKLIST}, {"creator:", FILTER_WHITELIST}},
         {"a", "creator:a", "creator:b", "::)"},
         "blacklisting on creator:a except 'creator' tags",
         "all tags except creator:a (except 'creator' tags)"},
    };
    for (const Case& c : cases) {
        TagFilter filter(c.rules);
        EXPECT_EQ(filter.Filter({"a", "creator:a", "creator:b", "::)"}), c.passed);
        EXPECT_EQ(filter.ToBlacklistString(), c.blacklist);
        EXPECT_EQ(filter.ToPermittedString(), c.permitted);
        EXPECT_EQ(filter.AllowsEverything(), c.rules.empty());
        ExpectStoredWhole(filter);
    }
    EXPECT_EQ(ConvertTagSliceToString("a:b:"), "a:b:");
}

TEST(ServiceKeysToTags, StoredWhole) {
    ServiceKeysToTags tags;
    EXPECT_TRUE(tags.Get(TAGS).empty());
    tags[TAGS] = {"b", "a"};
    ExpectStoredWhole(tags);
}

TEST(MediaSort, TextsAndStoredForm) {
    RegisterCoreObjects();
    const std::pair<MediaSort, const char*> cases[] = {
        {MediaSort(SORT_FILES_BY_RATIO), "sort by dimensions: resolution ratio"},
        {MediaSort(MediaSort::Namespaces{"series", "page"}), "sort by tags: series-page"},
        {MediaSort(STARS, SORT_DESC), "sort by rating: my stars"},
    };
    for (const auto& [sort, text] : cases) {
        EXPECT_EQ(sort.GetSortTypeString(Services()), text);
        ExpectStoredWhole(sort);
    }
    EXPECT_EQ(MediaSort(STARS, SORT_DESC).DumpToString(), R"([49, 1, ["rating", "7374617273", 1]])");
    EXPECT_THROW(CreateFromString(R"([49, 1, ["weather", 1, 1]])"), SerialisationException);
}

TEST(MediaCollect, StoredWhole) {
    MediaCollect collect;
    EXPECT_FALSE(collect.DoesACollect());
    collect.rating_service_keys = {STARS};
    EXPECT_TRUE(collect.DoesACollect());
    ExpectStoredWhole(collect);
}

TEST(TagSummaryGenerator, Summaries) {
    TagSummaryGenerator generator;
    const TagSet tags = {"title:t", "creator:b", "creator:a", "blue eyes", "page:10", "page:9", "page:1"};
    EXPECT_EQ(generator.GenerateSummary(tags), "a, b - t");
    EXPECT_EQ(generator.GenerateSummary(tags, 4), "a, b");
    generator.rows.push_back({"page", "p", "-"});
    EXPECT_EQ(generator.GenerateSummary(tags), "a, b - t - p1-10");
    generator.example_tags = {"title:example"};
    EXPECT_EQ(generator.GenerateExampleSummary(), "example");
    ExpectStoredWhole(generator);
    generator.show = false;
    EXPECT_EQ(generator.GenerateSummary(tags), "");
    EXPECT_EQ(generator.GenerateExampleSummary(), "not showing");

    auto old = CreateFromString<TagSummaryGenerator>(R"([61, 1, [[["title", "t", "-"]], "/", ["title:x"]]])");
    EXPECT_EQ(old->GenerateExampleSummary(), "tx");
}

TEST(DuplicateActionOptions, StoredForms) {
    DuplicateActionOptions options;
    auto filter = std::make_shared<const TagFilter>(TagFilter::Rules{{":", FILTER_BLACKLIST}});
    options.tag_actions = {{TAGS, CONTENT_MERGE_ACTION_MOVE, filter}, {STARS, CONTENT_MERGE_ACTION_COPY, filter}};
    options.rating_actions = {{STARS, CONTENT_MERGE_ACTION_COPY}, {ServiceKey("gone"), CONTENT_MERGE_ACTION_COPY}};
    options.sync_urls_action = CONTENT_MERGE_ACTION_TWO_WAY_MERGE;
    ExpectStoredWhole(options);
    options.DropInvalidActions(Services());
    EXPECT_EQ(options.tag_actions.size(), 1u);
    EXPECT_EQ(options.rating_actions.size(), 1u);

    auto old = CreateFromString<DuplicateActionOptions>(R"([43, 1, [[["74616773", 1]], true]])");
    EXPECT_EQ(old->tag_actions, (std::vector<DuplicateActionOptions::TagAction>{
                                    {TAGS, CONTENT_MERGE_ACTION_MOVE, std::make_shared<const TagFilter>()}}));
    EXPECT_EQ(old->rating_actions.size(), 1u);
    EXPECT_TRUE(old->sync_archive);
    EXPECT_FALSE(old->sync_urls_action);
}

TEST(Ratings, StarsAndStates) {
    EXPECT_EQ(GetNumStarsOn(0, 5, false), 1);
    EXPECT_EQ(GetNumStarsOn(1, 5, false), 5);
    EXPECT_EQ(GetNumStarsOn(0, 5, true), 0);
    EXPECT_EQ(GetNumStarsOn(0.5, 5, true), 2);  // halves to the even neighbour
    EXPECT_EQ(GetLikeStateFromRatings({1.0, 1.0}), RATING_STATE_LIKE);
    EXPECT_EQ(GetLikeStateFromRatings({1.0, std::nullopt}), RATING_STATE_MIXED);
    EXPECT_EQ(GetLikeStateFromRatings({std::nullopt}), RATING_STATE_NULL);
    EXPECT_EQ(GetNumericalStateFromRatings({0.5, 0.5}), std::pair(RATING_STATE_SET, std::optional(0.5)));
}

}  // namespace
}  // namespace tarvel::client
