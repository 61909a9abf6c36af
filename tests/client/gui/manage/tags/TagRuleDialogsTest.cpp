// The dialogs for siblings, parents and censorship, as the main menu and the tag lists open them.

#include "client/gui/manage/tags/ServiceNotebook.h"
#include "client/gui/manage/tags/TagPairsPage.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/tags/ListBoxTagsAC.h"
#include "client/gui/widgets/tags/ListBoxTagsCensorship.h"
#include "foundation/runtime/system/FileCopies.h"
#include "tests/client/gui/manage/tags/TaggingTest.h"
#include "tests/support/gui/ReportLists.h"

namespace tarvel::client {
namespace {

using Pairs = std::set<TagPair>;

class TagRuleDialogsTest : public TaggingTest {
protected:
    static BetterListCtrl<TagPair>& WaitForList(wxWindow& dialog) {
        EXPECT_TRUE(WaitFor([&] { return Find<TagPairsPage>(dialog).IsLoaded(); }));
        return Find<BetterListCtrl<TagPair>>(dialog);
    }
    void OpenFromMenu(const std::string& label, std::function<void(wxDialog&)> steps) {
        OnNextDialog(std::move(steps));
        wxMenuBar& bar = *main_frame()->GetMenuBar();
        ChooseMenuItem(*bar.GetMenu(bar.FindMenu("services")), {label});
        WaitForDialogs();
        Settle();
    }
};

TEST_F(TagRuleDialogsTest, ReassignsASibling) {
    AddRepository("remote");
    AddSibling(client(), "a", "c");
    AddSibling(client(), "x", "y");
    OnNextDialog([&](wxDialog& dialog) {
        auto& list = WaitForList(dialog);
        EXPECT_THAT(GetTexts(dialog), HasSubstr("Starting with 2 pairs."));
        ASSERT_EQ(list.GetCount(), 1u);
        EXPECT_EQ(list.GetItemText(0, 3), "CONFLICT: Will be petitioned/deleted on add.");
        EXPECT_FALSE(FindControl(dialog, "add").IsEnabled());
        Type(dialog, "b", 1);
        CheckLayout(dialog);
        Screenshot(dialog, "manage_tag_siblings");

        AnswerNextDialog("no", "You have an uncommitted pair.");
        Click(dialog, "apply");
        Click(dialog, "add");
        EXPECT_THAT(list.GetData(), ElementsAre(TagPair("a", "b"), TagPair("a", "c")));
        Click(dialog, "show all pairs");
        Type(dialog, "x");
        EXPECT_THAT(list.GetItemText(2, 3).ToStdString(), HasSubstr("CONFLICT"));
        Type(dialog, "d", 1);
        Click(dialog, "add");
        EXPECT_EQ(list.GetItemText(3, 0) + list.GetItemText(3, 3), "(-) ");
        list.SelectDatas({{"x", "d"}, {"x", "y"}});
        AnswerNextDialog("rescind the pend");
        AnswerNextDialog("rescind the petition");
        list.ProcessDeleteAction();
        EXPECT_EQ(list.GetItemText(2, 0), "");
        list.SelectAll();
        ChooseFromNextMenu({"to clipboard"});
        Click(dialog, "export");
        EXPECT_EQ(GetClipboardText(), "a\nb\na\nc\nx\ny");
        Click(dialog, "apply");
    });
    client().main_window().ManageTagSiblings(main_frame(), {"a"});
    Settle();
    EXPECT_EQ(ReadPairs(CONTENT_TYPE_TAG_SIBLINGS)[CONTENT_STATUS_CURRENT], (Pairs{{"a", "b"}, {"x", "y"}}));
}

TEST_F(TagRuleDialogsTest, AnOldTagIsEnteredAsTyped) {
    AddSibling(client(), "a", "c");
    OpenFromMenu("manage tag siblings", [&](wxDialog& dialog) {
        WaitForList(dialog);
        auto& input = Find<AutoCompleteDropdownTagsWrite>(dialog);
        input.GetTextCtrl()->SetValue("a");
        EXPECT_TRUE(WaitFor([&] { return input.GetSearchResultsList()->GetRowTexts().size() == 2; }, 5));
        EXPECT_THAT(input.GetSearchResultsList()->GetRowTexts(), ElementsAre("a (will display as c)", "c"));
        PressKey(*input.GetTextCtrl(), WXK_RETURN);
        Type(dialog, "b", 1);
        Click(dialog, "add");
        Click(dialog, "apply");
    });
    EXPECT_EQ(ReadPairs(CONTENT_TYPE_TAG_SIBLINGS)[CONTENT_STATUS_CURRENT], (Pairs{{"a", "b"}}));
}

TEST_F(TagRuleDialogsTest, APairThatIsRefusedStaysToBeCorrected) {
    AddSibling(client(), "a", "b");
    OpenFromMenu("manage tag siblings", [&](wxDialog& dialog) {
        WaitForList(dialog);
        auto& page = Find<TagPairsPage>(dialog);
        Type(dialog, "b");
        Type(dialog, "a", 1);
        Click(dialog, "add");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre("Adding b->a would create a loop!"));
        EXPECT_TRUE(page.HasUncommittedPair());
        Type(dialog, "c", 1);
        Click(dialog, "add");
        EXPECT_FALSE(page.HasUncommittedPair());
        Click(dialog, "apply");
    });
    EXPECT_EQ(ReadPairs(CONTENT_TYPE_TAG_SIBLINGS)[CONTENT_STATUS_CURRENT], (Pairs{{"a", "b"}, {"b", "c"}}));
}

TEST_F(TagRuleDialogsTest, ListsManyPairsInStepsWhileTheyAreEdited) {
    std::vector<TagPair> expected{{"new", "first"}};
    std::vector<ContentUpdate> updates;
    for (int i = 0; i < 4500; ++i) {
        const auto& [child, parent] = expected.emplace_back(fmt::format("child {}", i), fmt::format("group {}", i / 3));
        updates.emplace_back(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_ADD, TagPairRow{child, parent});
    }
    Write(my_tags_.key, std::move(updates));
    OpenFromMenu("manage tag parents", [&](wxDialog& dialog) {
        auto& list = WaitForList(dialog);
        auto& page = Find<TagPairsPage>(dialog);
        Click(dialog, "show all pairs");
        Click(dialog, "show all pairs");
        EXPECT_TRUE(list.IsEnabled());
        EXPECT_EQ(list.GetCount(), 0u);

        Click(dialog, "show all pairs");
        page.EnterLeft({"new"});
        page.EnterRight({"first"});
        Click(dialog, "add");
        EXPECT_TRUE(WaitFor([&] { return list.IsEnabled(); }));
        EXPECT_EQ(list.GetData(), expected);

        // Without an edit, the order is the worker's.
        Click(dialog, "show all pairs");
        list.Sort(std::nullopt, false);
        Click(dialog, "show all pairs");
        EXPECT_TRUE(WaitFor([&] { return list.IsEnabled(); }));
        EXPECT_EQ(list.GetData(), std::vector(expected.rbegin(), expected.rend()));
        Click(dialog, "apply");
    });
}

TEST_F(TagRuleDialogsTest, ALongListKeepsNoNoteOfATagThatWasTakenBackWhileItWasFilled) {
    std::vector<ContentUpdate> updates;
    for (int i = 0; i < 4500; ++i) {
        updates.emplace_back(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD,
                             TagPairRow{fmt::format("bad {}", i), fmt::format("good {}", i)});
    }
    Write(my_tags_.key, std::move(updates));
    OpenFromMenu("manage tag siblings", [&](wxDialog& dialog) {
        auto& list = WaitForList(dialog);
        auto& page = Find<TagPairsPage>(dialog);
        Click(dialog, "show all pairs");
        page.EnterLeft({"bad 0"});
        ASSERT_TRUE(WaitFor([&] { return list.GetCount() > 0; }));
        ASSERT_FALSE(list.IsEnabled());
        page.EnterLeft({"bad 0"});
        ASSERT_TRUE(WaitFor([&] { return list.IsEnabled(); }));
        EXPECT_THAT(GetListColumn(dialog, 3), testing::Each(""));
        Click(dialog, "cancel");
    });
}

TEST_F(TagRuleDialogsTest, EntersImportsAndExportsParents) {
    const TemporaryFolder files;
    const std::filesystem::path path = files.path() / "pairs.txt";
    OpenFromMenu("manage tag parents", [&](wxDialog& dialog) {
        auto& list = WaitForList(dialog);
        Type(dialog, "sword");
        Type(dialog, "axe");
        Type(dialog, "weapon", 1);
        Screenshot(dialog, "manage_tag_parents");
        Click(dialog, "add");

        const auto import = [&](const std::string& text) {
            WriteFile(path, Bytes(text));
            AnswerNextChooser({path});
            ChooseFromNextMenu({"from .txt file"});
            Click(dialog, "import");
            EXPECT_TRUE(WaitFor([&] { return dialog.IsEnabled(); }));
        };
        import("a\nb\nc");
        import("caf\xe9\nb");
        import("\xef\xbb\xbfWeapon\r\nsword\r\n\r\nweapon\r\nThing\r\n");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre("Uneven number of tags found!", HasSubstr("not a text file"),
                                                    "Adding weapon->sword would create a loop!"));

        list.SelectDatas({{"axe", "weapon"}});
        AnswerNextChooser({files.path() / "out.txt"});
        ChooseFromNextMenu({"to .txt file"});
        Click(dialog, "export");
        EXPECT_TRUE(WaitFor([&] { return std::filesystem::exists(files.path() / "out.txt"); }));
        AnswerNextDialog("rescind the pend", "The pair axe->weapon is pending.");
        list.ProcessDeleteAction();
        Click(dialog, "apply");
    });
    EXPECT_EQ(ReadPairs(CONTENT_TYPE_TAG_PARENTS)[CONTENT_STATUS_CURRENT],
              (Pairs{{"sword", "weapon"}, {"weapon", "thing"}}));
}

TEST_F(TagRuleDialogsTest, TheTabsOfTheServicesStayInPlace) {
    for (const char* name : {"d", "b", "e", "a", "c"}) AddRepository(name);
    const std::pair<const char*, std::vector<std::string>> cases[] = {
        {"manage tag siblings", {"a", "b", "c", "d", "e", "my tags"}},
        {"manage tag parents", {"a", "b", "c", "d", "e", "my tags"}},
        {"manage tag censorship", {"a", "all known tags", "b", "c", "d", "e", "my tags"}},
    };
    for (const auto& [item, names] : cases) {
        OpenFromMenu(item, [&](wxDialog& dialog) {
            auto& notebook = Find<ServiceNotebook>(dialog);
            std::vector<std::string> shown;
            for (size_t i = 0; i < notebook.GetPageCount(); ++i) shown.push_back(FromWx(notebook.GetPageText(i)));
            EXPECT_EQ(shown, names);
            Click(dialog, "cancel");
        });
    }
}

TEST_F(TagRuleDialogsTest, Censorship) {
    const auto toggle = [&](std::vector<const char*> texts) {
        OpenFromMenu("manage tag censorship", [&](wxDialog& dialog) {
            auto& input = Find<wxTextCtrl>(dialog);
            ASSERT_TRUE(WaitFor([&] { return input.IsEnabled(); }));
            for (const char* text : texts) {
                input.SetValue(text);
                PressKey(input, WXK_RETURN);
            }
            if (texts.size() > 3) Screenshot(dialog, "manage_tag_censorship");
            Click(dialog, "apply");
        });
        return db().Read(action::tag_censorship, std::nullopt);
    };
    EXPECT_THAT(toggle({"Series:", "", ":", " Blue Eyes", ":"}),
                ElementsAre(TagCensorshipRule{COMBINED_TAG_SERVICE_KEY, true, {"", "blue eyes", "series:"}}));
    EXPECT_THAT(toggle({"series:\nblue eyes", ""}), IsEmpty());
}

}  // namespace
}  // namespace tarvel::client
