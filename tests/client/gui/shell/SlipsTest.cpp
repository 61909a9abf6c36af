// What a tired hand does by accident can be taken back, or asks first. All keys are real ones.

#include <gtk/gtk.h>
#include <wx/uiaction.h>

#include "client/core/commands/ShortcutsManager.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/db_actions/TagActions.h"
#include "client/gui/manage/tags/TagPairsPage.h"
#include "client/gui/pages/notebook/NotebookSessions.h"
#include "client/gui/pages/thumbnails/MediaPanelThumbnails.h"
#include "client/gui/pages/viewer/Canvas.h"
#include "client/gui/pages/viewer/CanvasFrame.h"
#include "client/gui/widgets/controls/Inputs.h"
#include "client/gui/widgets/controls/ListBook.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsRead.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/tags/ListBoxTagsSelection.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/RealKeys.h"
#include "tests/support/gui/Tagging.h"

namespace tarvel::client {
namespace {

using namespace test;

// A page with four files, of which the first two have the tag "cat" and the first one its parent "animal".
class SlipsTest : public PagesTest {
protected:
    SlipsTest() {
        for (int seed = 0; seed < 4; ++seed) hashes_.push_back(client().ImportPicture(seed));
        AddTag(client(), "cat", {hashes_[0], hashes_[1]});
        AddTag(client(), "animal", {hashes_[0]});
        AddParent(client(), "cat", "animal");

        ShortcutSet media = GetDefaultMediaShortcuts();
        media.SetCommand({SHORTCUT_TYPE_KEYBOARD, 'B'},
                         ApplicationCommand(ApplicationCommand::Content{
                             DEFAULT_LOCAL_TAG_SERVICE_KEY, CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_SET, "cat"}));
        media.SetCommand({SHORTCUT_TYPE_KEYBOARD, 'D'}, ApplicationCommand("duplicate_media_set_same_quality"));
        context().db().WriteSynchronous(action::write_serialisable, StoredObject::From(media));
        context().shortcuts().RefreshShortcuts();

        NewPage("slips", hashes_);
        Activate(frame());
        before_ = DescribeLibrary();
        SelectAll();
    }

    static ShortcutSet GetDefaultMediaShortcuts() {
        for (ShortcutSet& set : GetDefaultShortcuts()) {
            if (set.GetName() == "media") return set;
        }
        throw std::runtime_error("There is no such set.");
    }

    static void Press(int key, int modifiers = wxMOD_NONE) { wxUIActionSimulator().Char(key, modifiers); }
    static void Type(const char* text) { wxUIActionSimulator().Text(text); }

    MediaPanel& grid() { return Find<MediaPanel>(*frame().GetCurrentPage()); }
    void SelectAll() {
        Press('M', wxMOD_CONTROL);
        ASSERT_TRUE(WaitFor([&] { return grid().HasFocus(); }));
        Press('A', wxMOD_CONTROL);
    }

    // A line for each file, and the pairs of tags.
    std::string DescribeLibrary() {
        Settle();
        std::string text;
        for (const MediaResultPtr& file : context().db().Read(action::media_results, hashes_, true)) {
            text += file->GetInbox() ? "inbox" : "archive";
            if (file->GetLocationsManager()->IsTrashed()) text += " trash";
            for (const TagText& tag : file->GetTagsManager()->GetCurrent(DEFAULT_LOCAL_TAG_SERVICE_KEY))
                text += " " + tag.str();
            text += "\n";
        }
        for (const auto& [key, statuses] : context().db().Read(action::tag_siblings, std::nullopt)) {
            for (const auto& [status, pairs] : statuses) {
                for (const TagPair& pair : pairs) text += fmt::format("{} -> {}\n", pair.first, pair.second);
            }
        }
        return text;
    }
    void ExpectLibraryToChange() {
        EXPECT_TRUE(WaitFor([&] { return DescribeLibrary() != before_; }, 20));
    }
    void ExpectLibraryAsItWas() {
        EXPECT_TRUE(WaitFor([&] { return DescribeLibrary() == before_; }, 20)) << DescribeLibrary();
    }

    std::vector<Hash> hashes_;
    std::string before_;
};

TEST_F(SlipsTest, UndoTakesATagOnlyFromTheFilesThatGotIt) {
    Press('B');
    ExpectLibraryToChange();
    Press('Z', wxMOD_CONTROL);
    ExpectLibraryAsItWas();
}

TEST_F(SlipsTest, EnterDoesOnlyWhatCanBeTakenBack) {
    PressEnterInNextDialog("no", "The 4 files will get each other's tags.");
    Press('D');
    WaitForDialogs();
    ExpectLibraryAsItWas();

    PressEnterInNextDialog("no", "Delete session \"mine\"?");
    DeleteGUISession(notebook(), "mine");
}

TEST_F(SlipsTest, NoDialogDropsATextThatWasNotEntered) {
    const auto get_tag_box = [](wxWindow& window, size_t index = 0) {
        return Find<AutoCompleteDropdownTagsWrite>(window, index).GetTextCtrl();
    };
    const auto turn_options = [](wxDialog& dialog, const char* page) -> wxWindow& {
        auto& book = Find<ListBook>(dialog);
        book.Select(page);
        return *book.GetCurrentPage();
    };
    const struct {
        MenuName menu;
        const char* item;
        std::function<wxTextCtrl*(wxDialog&)> get_box;
    } cases[] = {
        {MenuName::SERVICES, "manage tag siblings", [&](wxDialog& dialog) { return get_tag_box(dialog, 1); }},
        {MenuName::SERVICES, "manage tag censorship", [](wxDialog& dialog) { return &Find<wxTextCtrl>(dialog); }},
        {MenuName::FILE, "options",
         [&](wxDialog& dialog) { return &Find<TextCtrl>(turn_options(dialog, "sort/collect")); }},
        {MenuName::FILE, "options",
         [&](wxDialog& dialog) { return FindAll<TextCtrl>(turn_options(dialog, "tag presentation")).back(); }},
        {MenuName::FILE, "options", [&](wxDialog& dialog) { return get_tag_box(turn_options(dialog, "tags")); }},
    };
    for (const auto& [menu, item, get_box] : cases) {
        SCOPED_TRACE(item);
        OnNextDialog([&](wxDialog& dialog) {
            Activate(dialog);
            wxTextCtrl& box = *get_box(dialog);
            ASSERT_TRUE(WaitFor([&] { return box.IsEnabled(); }));
            box.SetFocus();
            ASSERT_TRUE(WaitFor([&] { return box.HasFocus(); }));
            Type("dog");
            ASSERT_TRUE(WaitFor([&] { return box.GetValue() == "dog"; }));
            PressEnterInNextDialog("no", "You have typed \"dog\" but not entered it.");
            Click(dialog, "apply");
            WaitForDialogs();
            ASSERT_TRUE(dialog.IsModal());
            Activate(dialog);
            EXPECT_TRUE(WaitFor([&] { return box.HasFocus(); }));
            AnswerNextDialog("yes", "uncommitted changes");
            Press(WXK_ESCAPE);
        });
        ChooseFromMenuBar(menu, {item});
        WaitForDialogs();
        Activate(frame());
    }
}

TEST_F(SlipsTest, LeavingTheProgramDoesNotDropTheDecisionsOfAFilter) {
    Press(WXK_F12);
    const auto get_viewer = [] { return dynamic_cast<CanvasFrame*>(FindTopLevelWindow("tarvel client media viewer")); };
    ASSERT_TRUE(WaitFor([&] { return get_viewer() && get_viewer()->GetCanvas()->GetCurrentMedia(); }));
    Activate(*get_viewer());
    const MediaPtr first = get_viewer()->GetCanvas()->GetCurrentMedia();
    Press(WXK_DELETE);
    ASSERT_TRUE(WaitFor([&] { return get_viewer()->GetCanvas()->GetCurrentMedia() != first; }));
    PressEnterInNextDialog("no", "An archive/delete filter has 1 uncommitted decision");
    ChooseFromMenuBar(MenuName::FILE, {"exit"});
    WaitForDialogs();
    EXPECT_TRUE(get_viewer());
}

TEST_F(SlipsTest, UndoInATextBoxIsNotForTheFiles) {
    AnswerNextDialog("yes", "Archive 4 files?");
    Press(WXK_F7);
    ExpectLibraryToChange();
    Activate(frame());
    const std::string archived = DescribeLibrary();
    const auto undo_in = [&](wxWindow& box) {
        box.SetFocus();
        ASSERT_TRUE(WaitFor([&] { return box.HasFocus(); }));
        Type("1");
        Press('Z', wxMOD_CONTROL);
        Press('M', wxMOD_CONTROL);
        ASSERT_TRUE(WaitFor([&] { return grid().HasFocus(); }));
        EXPECT_EQ(DescribeLibrary(), archived) << typeid(box).name();
    };
    undo_in(*Find<AutoCompleteDropdownTagsRead>(*NewPage("search")).GetTextCtrl());
    RunCommand("new_duplicate_filter_page");
    Settle();
    Find<BetterNotebook>(*frame().GetCurrentPage()).SetSelection(0);
    undo_in(Find<SpinCtrl>(*frame().GetCurrentPage()));
    Press('Z', wxMOD_CONTROL);
    ExpectLibraryAsItWas();
}

TEST_F(SlipsTest, TagsOfTheDialogAreUndoneAndNoneIsDroppedThatWasNotEntered) {
    OnNextDialog([&](wxDialog& dialog) {
        Activate(dialog);
        auto& input = Find<AutoCompleteDropdownTagsWrite>(dialog);
        ASSERT_TRUE(WaitFor([&] { return input.GetTextCtrl()->HasFocus(); }));
        AnswerNextDialog("add \"cat\" for 2 files");
        Type("cat");
        Press(WXK_RETURN);
        WaitForDialogs();
        Activate(dialog);
        input.SetFocus();
        Type("dog");
        for (const int key : {WXK_F3, WXK_ESCAPE}) {
            OnNextDialog([](wxDialog& question) {
                Screenshot(question, "question_unentered");
                Click(question, "no");
            });
            Press(key);
            WaitForDialogs();
            ASSERT_TRUE(dialog.IsModal());
            Activate(dialog);
            input.SetFocus();
        }
        Press(WXK_RETURN);
        auto& tags = Find<ListBoxTagsSelectionTagsDialog>(dialog);
        ASSERT_TRUE(WaitFor([&] { return tags.size() == 3; }));
        for (const size_t num_tags : {4, 3}) {  // a typo, and its removal
            Type("dgo");
            Press(WXK_RETURN);
            ASSERT_TRUE(WaitFor([&] { return tags.size() == num_tags; }));
        }
        Press(WXK_F3);
    });
    Press(WXK_F3);
    WaitForDialogs();
    ExpectLibraryToChange();
    Activate(frame());
    SelectAll();
    Press('Z', wxMOD_CONTROL);
    ExpectLibraryAsItWas();
}

TEST_F(SlipsTest, ADoubleClickOnApplyLeavesTheFilesBehindItSelected) {
    g_object_set(gtk_settings_get_default(), "gtk-double-click-time", 60'000, nullptr);  // of a slow machine
    wxUIActionSimulator hand;
    OnNextDialog([&](wxDialog& dialog) {
        Activate(dialog);
        const wxPoint position = FindControl(dialog, "apply").GetScreenRect().GetPosition() + wxPoint(9, 9);
        ASSERT_TRUE(grid().GetScreenRect().Contains(position));
        hand.MouseMove(position);
        hand.MouseClick();
        ASSERT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
    });
    Press(WXK_F3);
    WaitForDialogs();
    hand.MouseClick();
    Activate(frame());
    Press('B');
    ExpectLibraryToChange();
}

TEST_F(SlipsTest, TheKeysOfAFilterDoNotAnswerItsLastQuestion) {
    Press(WXK_F12);
    const auto get_viewer = [] { return dynamic_cast<CanvasFrame*>(FindTopLevelWindow("tarvel client media viewer")); };
    ASSERT_TRUE(WaitFor([&] { return get_viewer() && get_viewer()->GetCanvas()->GetCurrentMedia(); }));
    Activate(*get_viewer());
    OnNextDialog([](wxDialog& question) {
        Activate(question);
        wxUIActionSimulator hand;
        for (const int key : {WXK_SPACE, WXK_RETURN, WXK_ESCAPE}) hand.Char(key);
        Screenshot(question, "question_filter_waits");
        hand.KeyDown(WXK_SPACE);  // and stays down
        EXPECT_FALSE(WaitFor([&] { return !question.IsModal(); }, 1.5));
        hand.KeyUp(WXK_SPACE);
        ASSERT_TRUE(WaitFor([&] { return FindControl(question, "commit").HasFocus(); }));
        Click(question, "forget");
    });
    for (int i = 0; i < 4; ++i) Press(WXK_DELETE);
    WaitForDialogs();
    ASSERT_TRUE(WaitFor([&] { return !get_viewer(); }));
    ExpectLibraryAsItWas();
}

TEST_F(SlipsTest, EscapeAsksBeforeItDropsPairsOfTags) {
    OnNextDialog([&](wxDialog& dialog) {
        Activate(dialog);
        auto& page = Find<TagPairsPage>(dialog);
        ASSERT_TRUE(WaitFor([&] { return page.IsLoaded(); }));
        const auto enter = [&](size_t side, const char* tag) {
            auto& input = Find<AutoCompleteDropdownTagsWrite>(dialog, side);
            input.SetFocus();
            ASSERT_TRUE(WaitFor([&] { return input.GetTextCtrl()->HasFocus(); }));
            Type(tag);
            ASSERT_TRUE(WaitFor([&] { return input.GetTextCtrl()->GetValue() == tag; }));
            Press(WXK_RETURN);
            ASSERT_TRUE(WaitFor([&] { return input.GetTextCtrl()->IsEmpty(); }));
        };
        enter(0, "kitty");
        enter(1, "cat");
        ASSERT_TRUE(WaitFor([&] { return page.HasUncommittedPair(); }));
        for (const int key : {WXK_RETURN, WXK_ESCAPE}) {  // neither of them drops the pair
            OnNextDialog([&](wxDialog& question) {
                Activate(question);
                ASSERT_TRUE(WaitFor([&] { return FindControl(question, "no").HasFocus(); }));
                Screenshot(question, "question_uncommitted");
                Press(key);
            });
            Press(WXK_ESCAPE);
            WaitForDialogs();
            ASSERT_TRUE(dialog.IsModal());
            Activate(dialog);
        }
        AnswerNextDialog("yes", "uncommitted changes");
        Press(WXK_ESCAPE);
    });
    ChooseFromMenuBar(MenuName::SERVICES, {"manage tag siblings"});
    WaitForDialogs();
    ExpectLibraryAsItWas();
}

}  // namespace
}  // namespace tarvel::client
