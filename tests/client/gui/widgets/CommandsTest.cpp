#include <linux/input-event-codes.h>

#include <X11/Xlib.h>
#include <wx/uiaction.h>

#include "client/core/commands/ShortcutsManager.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/RegexButton.h"
#include "client/gui/widgets/windows/ShortcutsHandler.h"
#include "foundation/base/Clock.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"
#include "tests/support/gui/RealKeys.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {

namespace {

using namespace test;
using testing::ElementsAre;

using Commands = WindowTest;

TEST_F(Commands, OnlyTheFirstSetThatMapsAKeyCounts) {
    auto* panel = new wxPanel(NewFrame());
    auto* button = new BetterButton(panel, "archive", {});
    panel->SetSizer(Column({button}));
    Show(panel);
    Activate(*panel);
    button->SetFocus();
    button->SetToolTipWithShortcuts("archive it", "archive_file");
    std::vector<std::string> seen;
    ShortcutsHandler handler(panel, {"mine", "media", "media_viewer"}, [&](const ApplicationCommand& command) {
        seen.push_back(std::get<std::string>(command.GetData()));
        return seen.back() != "refused";
    });
    PressKey(*button, WXK_F7);
    PressKey(*button, 200);
    EXPECT_THAT(std::exchange(seen, {}), ElementsAre("archive_file"));

    ShortcutSet mine("mine");
    mine.SetCommand({}, ApplicationCommand("refused"));
    mine.SetCommand({SHORTCUT_TYPE_KEYBOARD, 'Q'}, ApplicationCommand("archive_file"));
    mine.SetCommand({SHORTCUT_TYPE_KEYBOARD, 'Z', {SHORTCUT_MODIFIER_ALT}}, ApplicationCommand("archive_file"));
    context().db().Write(action::write_serialisable, StoredObject::From(mine));
    context().publisher().pub(topic::notify_new_shortcuts_data);
    ASSERT_TRUE(WaitFor([&] { return button->GetToolTipText().Contains("mine"); }));
    EXPECT_EQ(FromWx(button->GetToolTipText()),
              "archive it\n\n----------\n\nf7\n(media->archive_file)\n\nalt+z, q\n(mine->archive_file)");
    PressKey(*button, WXK_F7);
    EXPECT_THAT(std::exchange(seen, {}), ElementsAre("refused"));

    // Real keys: the main keyboard's plus and minus have other codes than those in the default set.
    wxUIActionSimulator keyboard;
    keyboard.Char('-');
    keyboard.Char('=', wxMOD_SHIFT);
    keyboard.Char('e', wxMOD_CONTROL);
    EXPECT_TRUE(WaitFor([&] { return seen.size() == 3; }));
    EXPECT_THAT(seen, ElementsAre("zoom_out", "zoom_in", "open_file_in_external_program"));
}

TEST_F(Commands, ShortcutsWorkWithEveryKeyboardLayout) {
    auto* panel = new wxPanel(NewFrame());
    Show(panel, {300, 200});
    Activate(*panel);
    std::string seen;
    panel->Bind(wxEVT_CHAR_HOOK, [&](wxKeyEvent& event) {  // after the handler
        const auto shortcut = ConvertKeyEventToShortcut(event);
        if (event.GetKeyCode() < WXK_START) seen = shortcut ? shortcut->ToString() : "nothing";
    });
    ShortcutSet old("old");
    old.SetCommand({SHORTCUT_TYPE_KEYBOARD, '(', {SHORTCUT_MODIFIER_SHIFT}}, ApplicationCommand("refresh"));
    context().db().WriteSynchronous(action::write_serialisable, StoredObject::From(old));
    context().shortcuts().RefreshShortcuts();
    ShortcutsHandler handler(panel, {"main_gui", "media_viewer", "old"}, [&](const ApplicationCommand& command) {
        seen = std::get<std::string>(command.GetData());
        return true;
    });
    struct Case {
        const char* layouts;
        int active;
        std::vector<int> keys;
        const char* expected;
    };
    for (const auto& [layouts, active, keys, expected] : {
             Case{"us,ru", 1, {KEY_LEFTCTRL, KEY_T}, "new_page"},
             {"us,ru", 1, {KEY_Z}, "switch_between_100_percent_and_canvas_zoom"},
             {"us,ru", 1, {KEY_SLASH}, "."},
             {"us,gr", 1, {KEY_Q}, "q"},  // writes a semicolon
             {"us,il", 1, {KEY_LEFTCTRL, KEY_W}, "close_page"},
             {"us,fr", 0, {KEY_SEMICOLON}, ";"},
             {"us,fr", 1, {KEY_SEMICOLON}, "m"},
             {"us,fr", 1, {KEY_5}, "("},
             {"fr", 0, {KEY_2}, "2"},
             {"fr", 0, {KEY_LEFTSHIFT, KEY_2}, "shift+2"},
             {"fr", 0, {KEY_6}, "zoom_out"},
             {"de", 0, {KEY_LEFTCTRL, KEY_Y}, "undo"},
             {"de", 0, {KEY_RIGHTBRACE}, "zoom_in"},
             {"tr", 0, {KEY_LEFTSHIFT, KEY_4}, "zoom_in"},
             {"hu", 0, {KEY_LEFTSHIFT, KEY_3}, "zoom_in"},
             {"ch", 0, {KEY_LEFTSHIFT, KEY_1}, "zoom_in"},
             {"us", 0, {KEY_LEFTSHIFT, KEY_EQUAL}, "zoom_in"},
             {"us", 0, {KEY_LEFTSHIFT, KEY_8}, "shift+8"},
             {"us", 0, {KEY_LEFTSHIFT, KEY_9}, "refresh"},
         }) {
        SetKeyboardLayouts(layouts, active);
        seen.clear();
        PressKeysAt(keys);
        EXPECT_TRUE(WaitFor([&] { return !seen.empty(); }, 5));
        EXPECT_EQ(seen, expected) << layouts;
    }
}

TEST_F(Commands, ALetterInATextBoxIsNoShortcut) {
    auto* panel = new wxPanel(NewFrame());
    auto* box = new TextCtrl(panel);
    panel->SetSizer(Column({box}));
    Show(panel);
    Activate(*panel);
    box->SetFocus();
    ShortcutSet mine("mine");
    mine.SetCommand({SHORTCUT_TYPE_KEYBOARD, 'L', {SHORTCUT_MODIFIER_CTRL, SHORTCUT_MODIFIER_ALT}},
                    ApplicationCommand("refresh"));
    context().db().WriteSynchronous(action::write_serialisable, StoredObject::From(mine));
    context().shortcuts().RefreshShortcuts();
    int commands = 0;
    ShortcutsHandler handler(panel, {"media_viewer", "mine"},
                             [&](const ApplicationCommand&) { return ++commands > 0; });
    wxUIActionSimulator keyboard;
    keyboard.Text("fez");  // F and Z are shortcuts
    keyboard.Char(WXK_NUMPAD_ADD);
    SetKeyboardLayouts("pl");
    PressKeysAt({KEY_RIGHTALT, KEY_L});
    EXPECT_TRUE(WaitFor([&] { return box->GetText() == "fez+ł"; }, 5)) << box->GetText();
    SetKeyboardLayouts("us");
    keyboard.Char('n', wxMOD_CONTROL);
    EXPECT_TRUE(WaitFor([&] { return commands > 0; }));
    EXPECT_EQ(box->GetText(), "fez+ł");
    EXPECT_EQ(commands, 1);
}

TEST_F(Commands, AMenuShowsAnyLabelAndRunsItsChoiceAfterItHasClosed) {
    wxMenu* menu = CreateMenu();
    bool ran_while_open = true;
    AppendSeparator(menu);
    AppendMenuItem(menu, "this & that\tF1", "", [&] { ran_while_open = MenuIsOpen(); });
    AppendSeparator(menu);
    AppendSeparator(menu);
    AppendMenuLabel(menu, "");
    AppendSeparator(menu);
    OnNextMenu([](wxMenu& shown) {
        EXPECT_TRUE(MenuIsOpen());
        EXPECT_THAT(GetMenuLabels(shown), ElementsAre("this & that F1", "-", "-invalid label-"));
        ChooseMenuItem(shown, {"this & that F1"});
    });
    ShowPopupMenu(main_frame(), menu);
    EXPECT_FALSE(ran_while_open);
}

TEST_F(Commands, TheDesktopsOwnMenuRunsTheChosenItem) {
    auto* panel = new wxPanel(NewFrame());
    Show(panel, {300, 200});
    Activate(*panel);
    auto hook = std::exchange(GetDesktopHooks().show_popup_menu, nullptr);
    bool chosen = false;
    wxMenu* menu = CreateMenu();
    AppendMenuItem(menu, "only item", "", [&] { chosen = true; });
    wxTimer keys;
    keys.Bind(wxEVT_TIMER, [](wxTimerEvent&) {
        wxUIActionSimulator keyboard;
        keyboard.Char(WXK_DOWN);
        keyboard.Char(WXK_RETURN);
    });
    keys.Start(300);
    ShowPopupMenu(panel, menu);
    GetDesktopHooks().show_popup_menu = hook;
    EXPECT_TRUE(chosen);
}

TEST_F(Commands, TheClipboardTakesTextAndPathsFromAnyThread) {
    EXPECT_THROW(GetClipboardText(), DataMissing);
    ToClipboard("café");
    EXPECT_EQ(GetClipboardText(), "café");
    context().publisher().pub(topic::clipboard, std::vector<std::filesystem::path>{"/a b.png", "/é.png"});
    Settle();
    EXPECT_EQ(GetClipboardText(), "/a b.png\n/é.png");
}

TEST_F(Commands, AProgramThatHangsHoldsUpNoPaste) {
    Display* const program = XOpenDisplay(nullptr);
    const Window window = XCreateSimpleWindow(program, DefaultRootWindow(program), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(program, XInternAtom(program, "CLIPBOARD", false), window, CurrentTime);
    XSync(program, false);
    const double begin = GetNowPrecise();
    EXPECT_THROW(GetClipboardText(), DataMissing);
    EXPECT_LT(GetNowPrecise() - begin, 20);  // the toolkit's own way takes a minute
    XCloseDisplay(program);
    ToClipboard("café");
    EXPECT_EQ(GetClipboardText(), "café");
}

TEST_F(Commands, AFavouriteRegexIsStoredAndOffered) {
    auto enter = [](std::string text) {
        OnNextDialog([text](wxDialog& dialog) {
            Find<TextCtrl>(dialog).SetValue(text);
            Click(dialog, "ok");
        });
    };
    ChooseFromNextMenu({"favourites", "manage favourites"});
    OnNextDialog([&](wxDialog& dialog) {
        for (int i = 0; i < 2; ++i) {
            enter("\\d+");
            enter("a number");
            Click(dialog, "add");
        }
        Screenshot(dialog, "regex_favourites");
        Click(dialog, "apply");
    });
    Click(*new RegexButton(main_frame()));
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre("That regex and description are already in the list!"));

    Restart();
    ChooseFromNextMenu({"favourites", "a number"});
    Click(*new RegexButton(main_frame()));
    EXPECT_EQ(GetClipboardText(), "\\d+");
}

}  // namespace

}  // namespace tarvel::client
