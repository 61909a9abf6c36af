#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/gui/widgets/tags/ListBoxTags.h"
#include "client/gui/widgets/tags/ListBoxTagsAC.h"
#include "client/gui/widgets/tags/ListBoxTagsActiveSearchPredicates.h"
#include "client/gui/widgets/tags/ListBoxTagsCensorship.h"
#include "client/gui/widgets/tags/ListBoxTagsColourOptions.h"
#include "client/gui/widgets/tags/ListBoxTagsSelection.h"
#include "client/gui/widgets/tags/ListBoxTagsStrings.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/gui/Pixels.h"
#include "tests/support/gui/Tagging.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using ListBoxTagsTest = WindowTest;

Predicate Tag(std::string tag, bool inclusive = true, int64_t count = 0) {
    return Predicate(PREDICATE_TYPE_TAG, std::move(tag), inclusive, {count, {}});
}

TEST_F(ListBoxTagsTest, TheActiveSearchTogglesPredicatesAndKeysKeepTheRowInView) {
    auto* list = new ListBoxTagsActiveSearchPredicates(NewFrame(), context(), Bytes("page"),
                                                       {Tag("sky"), SYSTEM_PREDICATE_INBOX, Tag("gone")});
    Show(list);
    list->EnterPredicates({Tag("sky", false, 5), SYSTEM_PREDICATE_ARCHIVE, Tag("gone")});
    EXPECT_THAT(list->GetRowTexts(), ElementsAre("-sky", "system:archive"));

    OnNextMenu([](wxMenu& menu) { ChooseMenuItem(menu, {"require \"sky\" for current search"}); });
    SendMouseEvent(*list, wxEVT_RIGHT_DOWN, {5, 5});
    EXPECT_THAT(list->GetRowTexts(), ElementsAre("sky", "system:archive"));

    for (int i = 10; i < 50; ++i) list->EnterPredicates({Tag(fmt::format("tag {}", i))});
    auto hit_row = [&](int key) {
        PressKey(*list, key);
        const size_t row = list->GetTermList().GetLastHitIndex().value();
        EXPECT_TRUE(wxRect(list->GetClientSize()).Contains(list->GetRowRect(row))) << row;
        return row;
    };
    EXPECT_EQ(hit_row(WXK_HOME), 0);
    EXPECT_EQ(hit_row(WXK_UP), 41);
    EXPECT_EQ(hit_row(WXK_PAGEDOWN), 41);
    EXPECT_EQ(hit_row(WXK_DOWN), 0);
    PressKey(*list, WXK_RETURN);
    EXPECT_EQ(list->GetRowText(0), "system:archive");
}

TEST_F(ListBoxTagsTest, KeysScrollThePanelAroundTheListToTheRow) {
    auto* panel = new wxScrolledWindow(NewFrame());
    panel->SetScrollRate(0, 20);
    auto* list = new ListBoxTagsCensorship(panel, context());
    list->SetTags({"a", "b", "c", "d", "e", "f", "g", "h"});
    panel->SetSizer(Column({Gap(60), Grow(list)}));
    Show(panel, {200, 120});
    auto shows_row = [&](size_t row) {
        const wxRect rect = list->GetRowRect(row);
        const wxPoint top_left = panel->ScreenToClient(list->ClientToScreen(rect.GetPosition()));
        return wxRect(panel->GetClientSize()).Contains(wxRect(top_left, wxSize(1, rect.height)));
    };
    PressKey(*list, WXK_END);
    EXPECT_TRUE(shows_row(7));
    EXPECT_FALSE(shows_row(0));
    PressKey(*list, WXK_HOME);
    EXPECT_TRUE(shows_row(0));
}

TEST_F(ListBoxTagsTest, ABlackTagIsVisibleInADarkList) {
    context().options().SetString("current_colourset", "darkmode");
    auto* list = new ListBoxTagsStrings(NewFrame(), context());
    list->SetTags({"meta:scan"});
    Show(list, {200, 100});
    list->Hit(false, false, 0);
    EXPECT_TRUE(WaitForPixel(*list, {150, 5}, 0x959595));
}

TEST_F(ListBoxTagsTest, AnAutocompleteListKeepsItsSelectionUntilACountChanges) {
    context().options().SetBoolean("ac_select_first_with_count", true);
    auto* list = new ListBoxTagsACRead(NewFrame(), context(), {}, COMBINED_TAG_SERVICE_KEY, 8);
    auto fill = [&](int64_t count) {
        list->SetPredicates({Predicate::Or({Tag("a"), Tag("b")}), Tag("c"), Tag("d", true, count), Tag("e", true, 1)});
        return list->GetSelectedTags();
    };
    EXPECT_THAT(fill(2), ElementsAre("d"));
    list->MoveSelectionDown();
    EXPECT_THAT(fill(2), ElementsAre("e"));
    EXPECT_THAT(fill(3), ElementsAre("d"));
}

TEST_F(ListBoxTagsTest, EditableListsReportWhatIsRemoved) {
    AddSibling(client(), "kitty", "species:cat");
    auto* panel = new wxPanel(NewFrame());
    std::vector<ListBoxTags::Tags> removed;
    auto on_removed = [&](const ListBoxTags::Tags& tags) { removed.push_back(tags); };
    auto* strings = new ListBoxTagsStringsAddRemove(panel, context(), COMBINED_TAG_SERVICE_KEY, on_removed);
    auto* slices = new ListBoxTagsCensorship(panel, context(), on_removed);
    auto* colours = new ListBoxTagsColourOptions(panel, context(), LegacyOptions().namespace_colours);
    strings->SetTags({"kitty", "dog", "series:a & b\t日本"});
    strings->EnterTags({"dog", "ant"});
    slices->SetTags({"", ":", "series:", "series:x"});
    panel->SetSizer(EvenRow({strings, slices, colours}));
    Show(panel, {800, 220});

    EXPECT_THAT(strings->GetRowTexts(),
                ElementsAre("ant", "kitty (will display as species:cat)", "series:a & b\t日本"));
    EXPECT_THAT(slices->GetRowTexts(),
                ElementsAre("unnamespaced tags", "namespaced tags", "'series' tags", "series:x"));
    strings->ProcessMenuCommand(TagListCommand::COPY_ALL_TAGS);
    Settle();
    EXPECT_EQ(GetClipboardText(), "ant\nkitty\nseries:a & b\t日本");
    slices->Hit(false, false, 2);
    PressKey(*colours, 'A', wxMOD_CMD);
    Screenshot(*panel, "tag lists");

    PressKey(*slices, WXK_RETURN);
    EXPECT_THAT(removed, ElementsAre(ElementsAre("dog"), ElementsAre("series:")));
    AnswerNextDialog("yes", "Delete all selected colours?");
    PressKey(*colours, WXK_RETURN);
    EXPECT_THAT(colours->GetRowTexts(), ElementsAre("default namespace:tag", "unnamespaced tag"));

    Activate(*strings);
    strings->SetFocus();
    ASSERT_TRUE(WaitFor([&] { return strings->HasFocus(); }));
    for (size_t left = 2; left != static_cast<size_t>(-1); --left) {
        PressKey(*strings, WXK_DOWN);
        PressKey(*strings, left == 1 ? WXK_RETURN : WXK_DELETE);
        EXPECT_EQ(strings->size(), left);
    }
}

TEST_F(ListBoxTagsTest, SelectionTagsFollowTheFilesAndTheirTags) {
    const Hash first = client().ImportPicture(1), second = client().ImportPicture(2);
    AddTag(client(), "kitty", {first});
    AddTag(client(), "cat", {second});
    AddTag(client(), "ant", {second});
    AddSibling(client(), "kitty", "cat");
    const auto results = context().db().Read(action::media_results, {first, second}, true);

    // So many items that a worker counts them.
    std::vector<MediaPtr> media;
    for (size_t i = 0; i < 1200; ++i) media.push_back(std::make_shared<MediaSingleton>(results[i < 1000 ? 0 : 1]));
    auto* list = new ListBoxTagsSelection(NewFrame(), context(), true, true);
    auto get_rows = [&] {
        EXPECT_TRUE(WaitFor([&] { return !list->IsCounting(); }));
        return list->GetRowTexts();
    };

    list->SetTagsByMedia(media);
    list->SetTagsByMedia({media.front()});
    EXPECT_THAT(get_rows(), ElementsAre("cat (1)")) << "the worker's late result must not show";

    list->IncrementTagsByMedia(media);
    list->SetSort(SORT_BY_INCIDENCE_DESC);
    EXPECT_THAT(get_rows(), ElementsAre("cat (1,200)", "ant (200)"));

    list->Hit(false, false, 1);
    AddTag(client(), "new", {second});
    list->SetTagsByMedia({media.begin(), media.end() - 50});
    EXPECT_THAT(get_rows(), ElementsAre("cat (1,150)", "ant (150)", "new (150)"));
    EXPECT_THAT(list->GetSelectedTags(), ElementsAre("ant"));

    list->SetTagsByMedia({media.begin(), media.begin() + 1000});
    EXPECT_THAT(get_rows(), ElementsAre("cat (1,000)"));

    auto* raw = new ListBoxTagsSelectionTagsDialog(NewFrame(), context(), {}, {});
    raw->ChangeTagService(DEFAULT_LOCAL_TAG_SERVICE_KEY);
    raw->SetTagsByMedia({media.front()});
    EXPECT_THAT(raw->GetRowTexts(), ElementsAre("kitty (1) (will display as cat)"));
    EXPECT_EQ(GetStatusCountsText({1, 2, 3, 4}, true), " (1) (+2) (-4) (X3)");
}

}  // namespace
}  // namespace tarvel::client
