#include <gmock/gmock.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/pages/notebook/TabRules.h"

namespace tarvel::client {
namespace {

TEST(TabRules, Texts) {
    ClientOptions options;
    EXPECT_EQ(GetTabText("x", {1234, 5, 10}, true, options), "x (1,234, 5/10)");
    EXPECT_EQ(GetTabText("ééééé\néééééééééééééééééééé", {}, false, options), "éééééééééééééééééééé… (0)");
    options.SetInteger("page_file_count_display", PAGE_FILE_COUNT_DISPLAY_ONLY_IMPORTERS);
    EXPECT_EQ(GetTabText("x", {3, 10, 10}, true, options), "x (3)");
    EXPECT_EQ(GetTabText("x", {3, 5, 10}, false, options), "x (5/10)");
    EXPECT_EQ(GetNotebookStatus(2, {1234, 5, 10}), "2 pages, 1,234, 5/10 files");
    EXPECT_EQ(GetCloseStatement({"busy", "other", "busy"}), "2 pages say: busy\n1 page says: other\n");
}

TEST(TabRules, MostFilesFirstReversesTies) {
    EXPECT_THAT(SortByFileCount({{5}, {1}, {5}}, true), testing::ElementsAre(2, 0, 1));
    EXPECT_THAT(SortByFileCount({{5}, {1}, {5}}, false), testing::ElementsAre(1, 0, 2));
}

TEST(TabRules, WhereADroppedTabLands) {
    using enum TabDrop::Spot;
    const std::pair<TabDrop, std::optional<TabMove>> cases[] = {
        {{4, 0, 2, LEFT_EDGE}, TabMove{1}},
        {{4, 0, 2, RIGHT_EDGE}, TabMove{2}},
        {{4, 0, 2, MIDDLE}, TabMove{2}},
        {{4, 3, 1, RIGHT_EDGE}, TabMove{2}},
        {{4, 3, 1, LEFT_EDGE}, TabMove{1}},
        {{4, 2, 1, RIGHT_EDGE}, std::nullopt},  // beside itself
        {{4, 2, 3, LEFT_EDGE}, std::nullopt},
        {{4, 2, 2, RIGHT_EDGE}, TabMove{3}},  // on itself
        {{4, 3, 3, RIGHT_EDGE}, std::nullopt},
        {{4, 2, 2, MIDDLE, true}, std::nullopt},
        {{4, 0, 2, MIDDLE, true}, TabMove{2, true}},
        {{4, 0}, TabMove{3}},  // on the empty strip
        {{4, 3}, std::nullopt},
        {{4}, TabMove{4}},  // from another notebook
        {{4, std::nullopt, 1, RIGHT_EDGE}, TabMove{2}},
    };
    for (const auto& test : cases) EXPECT_EQ(GetTabMove(test.first), test.second) << &test - cases;
}

}  // namespace
}  // namespace tarvel::client
