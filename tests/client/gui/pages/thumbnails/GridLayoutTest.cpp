#include <gtest/gtest.h>

#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/gui/pages/thumbnails/GridLayout.h"

namespace tarvel::client {
namespace {

// A cell has 156x131 pixels.
GridLayout MakeLayout(wxSize client_size, const char* scroll_rate = "1.0") {
    ClientOptions options;
    options.SetString("thumbnail_scroll_rate", scroll_rate);
    return {options, LegacyOptions(), client_size};
}

TEST(GridLayout, Sizes) {
    EXPECT_EQ(MakeLayout({100, 200}).GetNumColumns(), 1);
    EXPECT_EQ(MakeLayout({100, 200}).GetRowsPerPage(), 1);
    const GridLayout layout = MakeLayout({800, 600});
    EXPECT_EQ(layout.GetTileRect(6), wxRect(158, 133, 152, 127));
    EXPECT_EQ(layout.GetVirtualHeight(0), 600);
    EXPECT_EQ(layout.GetVirtualHeight(51), 11 * 131);
    EXPECT_EQ(layout.ClampViewStart(100, 51), 7);
    for (const char* rate : {"0", "-1", "nan", "inf", "fast"})
        EXPECT_EQ(MakeLayout({800, 600}, rate).GetScrollUnit(), 131);
    EXPECT_EQ(MakeLayout({800, 600}, "0.0001").GetScrollUnit(), 1);
}

TEST(GridLayout, MarginsAndEmptyCellsHitNothing) {
    const GridLayout layout = MakeLayout({800, 600});
    EXPECT_EQ(layout.HitTest({159, 134}, 7), 6u);
    for (const wxPoint point : {wxPoint(158, 140), {155, 10}, {10, 130}, {790, 10}, {320, 140}, {-20, 10}}) {
        EXPECT_EQ(layout.HitTest(point, 7), std::nullopt) << point.x;
    }
}

TEST(GridLayout, ScrollingBringsTheTileIntoView) {
    EXPECT_EQ(MakeLayout({800, 600}).GetViewStartShowing(15, 0), 0);
    EXPECT_EQ(MakeLayout({800, 600}).GetViewStartShowing(20, 0), 1);
    EXPECT_EQ(MakeLayout({800, 600}).GetViewStartShowing(5, 4), 1);
    for (const char* rate : {"0.1", "1.0", "3"}) {
        const GridLayout layout = MakeLayout({800, 600}, rate);
        const int top = layout.GetViewStartShowing(200, 0) * layout.GetScrollUnit();
        EXPECT_TRUE(wxRect(0, top, 800, 600).Contains(layout.GetTileRect(200))) << rate;
    }
}

}  // namespace
}  // namespace tarvel::client
