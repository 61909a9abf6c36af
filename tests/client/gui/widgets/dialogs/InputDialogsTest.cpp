#include <wx/dataview.h>
#include <wx/uiaction.h>

#include "client/core/ClientConstants.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/dialogs/DialogInputLocalBooruShare.h"
#include "client/gui/widgets/dialogs/DialogInputNamespaceRegex.h"
#include "client/gui/widgets/dialogs/DialogInputTags.h"
#include "client/gui/widgets/dialogs/DialogSelectFromURLTree.h"
#include "client/gui/widgets/tags/AutoCompleteDropdown.h"
#include "foundation/base/Clock.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/gui/RealKeys.h"
#include "tests/support/gui/Tagging.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::StartsWith;

using InputDialogsTest = WindowTest;

TEST_F(InputDialogsTest, ASharesExpiryOpensInAFittingUnit) {
    const std::tuple<int64_t, int, const char*> cases[] = {
        {7200, 120, "minutes"}, {3 * 86400, 72, "hours"}, {8 * 86400, 8, "days"}};
    for (const auto& [seconds, number, unit] : cases) {
        const int64_t timeout = GetNow() + seconds + 50;
        DialogInputLocalBooruShare dialog(main_frame(), context(), {Bytes("key"), "name", "text", timeout, {}}, true);
        EXPECT_EQ(Find<wxSpinCtrl>(dialog).GetValue(), number);
        EXPECT_EQ(Find<wxChoice>(dialog).GetStringSelection(), unit);
        EXPECT_EQ(dialog.GetInfo().timeout, timeout);  // not rounded down with each edit of the text
        Find<wxSpinCtrl>(dialog).SetValue(1);
        EXPECT_LT(dialog.GetInfo().timeout.value(), timeout - 3600);
    }

    OnNextDialog([](wxDialog& dialog) {
        EXPECT_FALSE(FindControl(dialog, "copy internal share link").IsEnabled());
        Screenshot(dialog, "booru share");
        Click(dialog, "ok");
    });
    const auto share = EditLocalBooruShare(main_frame(), context(), {Bytes("key"), "cats", "", std::nullopt, {}}, true);
    EXPECT_EQ(share.value().timeout, std::nullopt);
    EXPECT_THAT(context().db().Read(action::local_booru_share_keys), ElementsAre(Bytes("key")));
}

TEST_F(InputDialogsTest, AQuickNamespaceNeedsANameAndAValidRegex) {
    DialogInputNamespaceRegex input(main_frame(), "", "[");
    OnNextDialog([](wxDialog& dialog) {
        Click(dialog, "OK");
        Find<wxTextCtrl>(dialog).SetValue("page");
        Click(dialog, "OK");
        Find<wxTextCtrl>(dialog, 1).SetValue("(?<=p)\\d+");
        Screenshot(dialog, "quick namespace");
        PressKey(Find<wxTextCtrl>(dialog, 1), WXK_RETURN);
    });
    EXPECT_EQ(input.ShowModal(), wxID_OK);
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre("Please enter something for the namespace.",
                                                StartsWith("That regex would not compile!\n\n")));
}

TEST_F(InputDialogsTest, EnteredTagsToggleAndBringTheirParents) {
    AddParent(client(), "cat", "animal");
    DialogInputTags input(main_frame(), context(), DEFAULT_LOCAL_TAG_SERVICE_KEY, {"old", "kept"}, "A message.");
    OnNextDialog([&](wxDialog& dialog) {
        input.EnterTags({"old", "cat"});
        Screenshot(dialog, "input tags");
        AnswerNextDialog("no");
        Click(dialog, "Cancel");
        PressKey(*Find<AutoCompleteDropdown>(dialog).GetTextCtrl(), WXK_RETURN);
    });
    EXPECT_EQ(input.ShowModal(), wxID_OK);
    EXPECT_THAT(input.GetTags(), ElementsAre("animal", "cat", "kept"));
}

TEST_F(InputDialogsTest, ADirectorysTickGoesToItsFiles) {
    const URLTree folder{.name = "folder", .size = 20, .children = {{"b", 10, "url b"}, {"c", 10, "url c"}}};
    DialogSelectFromURLTree select(main_frame(), {.name = "root", .children = {{"a", 2048, "url a"}, folder}});
    OnNextDialog([&](wxDialog& dialog) {
        EXPECT_THAT(select.GetURLs(), ElementsAre("url a", "url b", "url c"));
        auto& tree = Find<wxTreeListCtrl>(dialog);
        const wxTreeListItem item = tree.GetNextSibling(tree.GetFirstChild(tree.GetFirstItem()));
        tree.Expand(item);
        const auto toggle = [&](wxTreeListItem toggled, size_t num_urls) {
            wxDataViewCtrl& view = *tree.GetDataView();
            const wxRect cell = view.GetItemRect(wxDataViewItem(toggled.GetID()), view.GetColumn(0));
            wxUIActionSimulator input;
            input.MouseMove(view.ClientToScreen(cell.GetPosition() + wxPoint(8, cell.height / 2)));
            ClickMouse();
            EXPECT_TRUE(WaitFor([&] { return select.GetURLs().size() == num_urls; }));
        };
        Activate(dialog);
        toggle(item, 1);
        toggle(tree.GetFirstChild(item), 2);
        Screenshot(dialog, "url tree");
        Click(dialog, "OK");
    });
    EXPECT_EQ(select.ShowModal(), wxID_OK);
    EXPECT_THAT(select.GetURLs(), ElementsAre("url a", "url b"));
}

}  // namespace
}  // namespace tarvel::client
