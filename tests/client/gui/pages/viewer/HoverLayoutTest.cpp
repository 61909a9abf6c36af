#include <gtest/gtest.h>

#include "client/gui/pages/viewer/HoverLayout.h"

namespace tarvel::client {
namespace {

constexpr int MAX_CANVAS = 2600;

// As large as they are with the usual text.
const HoverContents VIEWER{{740, 86}, {390, 120}, {190, 150}};
const HoverContents DUPLICATES{{740, 86}, {390, 120}, {190, 150}, {290, 560}};

TEST(HoverLayout, AWideCanvasHasTheButtonsBetweenTheSides) {
    const HoverLayout layout({1920, 1080}, DUPLICATES);
    EXPECT_FALSE(layout.top_has_two_rows);
    EXPECT_EQ(layout.top, wxRect(384, 0, 1152, 86));
    EXPECT_EQ(layout.tags, wxRect(0, 0, 384, 1080));
    EXPECT_EQ(layout.ratings, wxRect(1536, 0, 384, 150));
    EXPECT_EQ(layout.decisions, wxRect(1536, 324, 384, 560));
}

TEST(HoverLayout, NoneCoversAnotherOrLosesAButtonOnACanvasOfAnySize) {
    for (const double text_size : {1.0, 1.25, 2.0}) {
        for (HoverContents contents : {VIEWER, DUPLICATES}) {
            for (wxSize* size : {&contents.top, &contents.top_in_two_rows, &contents.ratings, &contents.decisions})
                *size *= text_size;
            for (wxSize canvas(40, 30); canvas.x < MAX_CANVAS; canvas += {20, 15}) {
                const HoverLayout layout(canvas, contents);
                const wxRect rects[] = {layout.top, layout.tags, layout.ratings, layout.decisions};
                for (const wxRect& a : rects) {
                    for (const wxRect& b : rects)
                        ASSERT_TRUE(&a == &b || !a.Intersects(b)) << canvas.x << "x" << canvas.y;
                }
                if (layout.top.IsEmpty()) continue;
                ASSERT_TRUE(wxRect(wxSize(canvas.x, MAX_CANVAS)).Contains(layout.top)) << canvas.x;
                ASSERT_GE(layout.top.width, (layout.top_has_two_rows ? contents.top_in_two_rows : contents.top).x);
            }
        }
    }
}

TEST(HoverLayout, ASmallCanvasGivesTheButtonsTheRoomOfTheSides) {
    const HoverLayout layout({600, 500}, VIEWER);
    EXPECT_EQ(layout.top, wxRect(105, 0, 390, 120));
    EXPECT_EQ(layout.tags, wxRect(0, 120, 120, 380));
    EXPECT_EQ(layout.ratings, wxRect(410, 120, 190, 150));
    EXPECT_TRUE(HoverLayout({600, 500}, DUPLICATES).top.IsEmpty());
}

}  // namespace
}  // namespace tarvel::client
