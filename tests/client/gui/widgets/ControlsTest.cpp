#include <thread>

#include <gtk/gtk.h>
#include <wx/clipbrd.h>
#include <wx/uiaction.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/controls/BufferedWindow.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/ColourControls.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/controls/ListBook.h"
#include "client/gui/widgets/controls/ThreadToGUIUpdater.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/gui/RealKeys.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {

namespace {

using namespace test;
using testing::ElementsAre;

using Controls = WindowTest;

class EveryControlPanel : public ReviewPanel {
public:
    explicit EveryControlPanel(wxWindow* parent) : ReviewPanel(parent) {
        auto* box = new StaticBox(this, "limits & <sizes>");
        box->Add(WrapInGrid(
            box,
            {
                {"name: ", new TextCtrl(box, "holiday")},
                {"folder: ", new PathCtrl(box, PathRequest::Kind::FOLDER, "/pictures")},
                {"left out: ", nullptr},
                {"paused: ", new CheckBox(box, true)},
                {"files: ", new SpinCtrl(box, 1, 5000, 2000)},
                {"resolution: ", new NoneableSpinCtrl(box, {.max = 9999, .unit = "pixels", .num_dimensions = 2}, 640)},
                {"proxy: ", new NoneableTextCtrl(box, "", "none", std::nullopt)},
                {"colour: ", new AlphaColourControl(box, {200, 80, 120, 128})},
            }));
        auto* progress = new TextAndGauge(this);
        progress->SetValue(std::string(400, 'w'), 30, 100);
        auto* book = new ListBook(this);
        for (const char* name : {"speed and memory", "colours", "tags"}) {
            auto* notebook = new BetterNotebook(book);
            notebook->AppendPage(new SaneMultilineTextCtrl(notebook, "notes", 0, {20, 3}), "R&D");
            book->AddPage(name, name, notebook);
        }
        SetSizer(Column({
            Row({new BufferedWindowIcon(this, GlobalBMPs::help),
                 new BetterHyperLink(this, "a link", "http://localhost/"), Stretch(),
                 new MenuBitmapButton(this, GlobalBMPs::cog, {})}),
            box,
            progress,
            Grow(book),
            ButtonRow({new BetterButton(this, "add", {}), new ExportPatternButton(this),
                       new OnOffButton(this, {}, "include", "exclude", false),
                       new BetterBitmapButton(this, GlobalBMPs::paste, {})}),
        }));
    }
};

TEST_F(Controls, AllFitIntoADialog) {
    OnNextDialog([](wxDialog& dialog) {
        Screenshot(dialog, "kit_controls");
        EXPECT_THAT(GetTexts(dialog), testing::HasSubstr("limits & <sizes>"));
        const std::filesystem::path not_utf8("/chosen \xff");
        AnswerNextChooser({not_utf8});
        Click(dialog, "browse");
        auto& path = Find<PathCtrl>(dialog);
        EXPECT_EQ(path.GetValue(), not_utf8);
        Find<wxTextCtrl>(path).SetValue("~/typed");
        EXPECT_EQ(path.GetValue(), std::filesystem::path(getenv("HOME")) / "typed");
        Click(dialog, "close");
    });
    ReviewInDialog<EveryControlPanel>(main_frame(), "every control");
}

TEST(BetterBoxSizer, SharesOutOnlyWhatIsBeyondTheMinimums) {
    BetterBoxSizer column(wxVERTICAL);
    const wxSizerItem* fixed = column.Add(20, 10, FLAGS_BUTTON_SIZER);
    const wxSizerItem* large = column.Add(20, 100, wxSizerFlags(1).Expand());
    const wxSizerItem* small = column.Add(20, 10, wxSizerFlags(3).Center());
    EXPECT_EQ(column.GetMinSize(), wxSize(20, 120));
    column.SetDimension(0, 0, 100, 160);
    EXPECT_EQ(fixed->GetPosition(), wxPoint(80, 0));
    EXPECT_EQ(large->GetSize(), wxSize(100, 110));
    EXPECT_EQ(small->GetPosition(), wxPoint(40, 120));
}

TEST_F(Controls, AListBookSortsItsPagesAndMakesThemWhenNeeded) {
    auto* book = new ListBook(NewFrame());
    int made = 0;
    for (const char* name : {"b", "a", "c"}) {
        book->AddPageArgs(name, name, [&](wxWindow* parent) {
            ++made;
            return new wxPanel(parent);
        });
    }
    EXPECT_THROW(book->AddPageArgs("other", "a", {}), NameException);
    EXPECT_THROW(book->GetPage("d"), NameException);
    EXPECT_EQ(book->GetCurrentKey(), "b");
    EXPECT_EQ(made, 1);

    book->Bind(wxEVT_NOTEBOOK_PAGE_CHANGING, [](wxBookCtrlEvent& event) { event.Veto(); });
    book->Select("a");
    EXPECT_EQ(book->GetCurrentKey(), "b");
    book->SelectUp();
    book->SelectUp();
    std::vector<std::string> deleted;
    while (auto key = book->GetCurrentKey()) {
        EXPECT_EQ(Find<wxListBox>(*book).GetStringSelection(), *key);
        deleted.push_back(*key);
        book->DeleteCurrentPage();
    }
    EXPECT_THAT(deleted, ElementsAre("c", "b", "a"));
    EXPECT_EQ(book->GetCurrentPage(), nullptr);
}

TEST_F(Controls, ValuesAreScaledAndLimited) {
    wxFrame* frame = NewFrame();
    auto* size = new NoneableSpinCtrl(frame, {.multiplier = 1024}, 3000);
    EXPECT_EQ(size->GetValue(), 2048);
    size->SetValue(int64_t{1} << 60);
    EXPECT_EQ(size->GetValue(), 1024'000'000);
    int changes = 0;
    size->OnChange([&] { ++changes; });
    Click(*size, "no limit");
    EXPECT_EQ(size->GetValue(), std::nullopt);
    EXPECT_FALSE(Find<SpinCtrl>(*size).IsEnabled());
    EXPECT_EQ(changes, 1);

    auto* gauge = new Gauge(frame);
    struct Case {
        Gauge::Number value, range;
        int shown;
    };
    for (auto [value, range, shown] :
         {Case{2500, 5000, 500}, {9, 5, 5}, {0, 0, 0}, {-1, 5, 0}, {int64_t{1} << 60, int64_t{1} << 62, 250}}) {
        gauge->SetProgress(std::nullopt, 10);
        EXPECT_TRUE(gauge->IsPulsing());
        gauge->SetProgress(value, range);
        EXPECT_FALSE(gauge->IsPulsing());
        EXPECT_EQ(gauge->GetValue(), shown);
    }

    auto* colour = new BetterColourControl(frame);
    for (const char* text : {"#FF0001", "red"}) {
        ToClipboard(text);
        ChooseFromNextMenu({"import a hex colour from the clipboard"});
        PressKey(*colour->GetPickerCtrl(), WXK_F10, wxMOD_SHIFT);
        EXPECT_EQ(colour->GetValue(), (Colour{255, 0, 1}));
    }
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre("That did not appear to be a hex string!"));
}

TEST_F(Controls, FileManagersCanPasteCopiedFiles) {
    ToClipboard(std::vector<std::filesystem::path>{"/a b/é.jpg", "/c.png"});
    const wxClipboardLocker locker;
    for (const char* format : {"x-special/gnome-copied-files", "x-special/mate-copied-files"}) {
        wxCustomDataObject files{wxDataFormat(format)};
        ASSERT_TRUE(wxTheClipboard->GetData(files)) << format;
        EXPECT_EQ(std::string(static_cast<const char*>(files.GetData()), files.GetSize()),
                  "copy\nfile:///a%20b/%C3%A9.jpg\nfile:///c.png");
    }
}

TEST_F(Controls, ACheckItemFlipsItsOption) {
    auto* button = new MenuButton(main_frame(), "menu",
                                  {MenuItem::Check("advanced", "", CheckboxManagerOptions("advanced_mode"))});
    for (bool state : {false, true}) {
        OnNextMenu([&](wxMenu& menu) {
            EXPECT_EQ(FindMenuItem(menu, {"advanced"})->IsChecked(), state);
            ChooseMenuItem(menu, {"advanced"});
        });
        Click(*button);
        const auto stored = context().db().Read(action::serialisable, SERIALISABLE_TYPE_CLIENT_OPTIONS);
        EXPECT_EQ(ExpectSerialisable<ClientOptions>(stored)->GetBoolean("advanced_mode"), !state);
    }
}

TEST_F(Controls, ADropdownTakesOnlyTheEntryThatIsClicked) {
    auto* panel = new ReviewPanel(NewFrame());
    auto* choice = new BetterChoice<int>(panel, {{"newest first", 0}, {"oldest first", 1}, {"largest first", 2}}, 1);
    panel->SetSizer(Column({choice}));
    Show(panel, {300, 300});
    Activate(*panel);
    const auto is_open = [&] {
        gboolean open = false;
        g_object_get(choice->GetHandle(), "popup-shown", &open, nullptr);
        return open != 0;
    };
    const wxRect box = choice->GetScreenRect();
    wxUIActionSimulator hand;
    for (const int y : {box.GetTop() + 3, box.GetTop() + box.height / 2, box.GetBottom() - 3}) {
        SCOPED_TRACE(y - box.GetTop());
        choice->SetValue(1);
        hand.MouseMove(box.GetLeft() + 20, y);
        ClickMouse();
        Settle();
        ASSERT_TRUE(is_open());
        EXPECT_EQ(choice->GetValue(), 1);
        hand.MouseMove(box.GetLeft() + 20, box.GetBottom() + box.height * 2);
        ClickMouse();
        EXPECT_TRUE(WaitFor([&] { return !is_open(); }));
        EXPECT_EQ(choice->GetValue(), 2);
    }
}

TEST_F(Controls, ATextBoxIsHighEnoughForLargeText) {
    const auto set_dots_per_inch = [](int value) {
        g_object_set(gtk_settings_get_default(), "gtk-xft-dpi", value * 1024, nullptr);
    };
    const ScopeExit restore([&] { set_dots_per_inch(96); });
    for (const int dots_per_inch : {96, 120, 144, 192}) {
        set_dots_per_inch(dots_per_inch);
        auto* panel = new wxPanel(NewFrame());
        auto* text = new TextCtrl(panel, "a_name");
        panel->SetSizer(Column({text}));
        Show(panel, {300, 100});
        constexpr int borders = 2;
        EXPECT_GE(text->GetSize().y, text->GetCharHeight() + borders) << dots_per_inch;
    }
}

TEST_F(Controls, ADropdownThatTabReachesIsScrolledIntoView) {
    auto* panel = new ReviewPanel(NewFrame());
    auto* column = new wxBoxSizer(wxVERTICAL);
    std::vector<wxChoice*> choices;
    for (int i = 0; i < 12; ++i) {
        column->Add(choices.emplace_back(new wxChoice(panel, wxID_ANY)));
        choices.back()->Append("leave the file alone");
    }
    panel->SetSizer(column);
    Show(panel, {200, 150});
    Activate(*GetTLP(panel));
    choices[0]->SetFocus();
    Settle();
    wxUIActionSimulator input;
    for (size_t i = 1; i < choices.size(); ++i) input.Char(WXK_TAB);
    EXPECT_TRUE(WaitFor([&] { return panel->GetScreenRect().Contains(choices.back()->GetScreenRect()); }));
}

TEST_F(Controls, TheUpdaterDeliversTheLatestSurvivesAnErrorAndEndsWithItsWindow) {
    auto* window = new wxPanel(NewFrame());
    std::vector<int> seen;
    const ThreadToGUIUpdater<int> updater(window, [&](int number) {
        seen.push_back(number);
        if (number == 500) throw DataMissing("It broke.");
    });
    auto count_to = [updater](int last) {
        std::thread([&] {
            for (int number = 1; number <= last; ++number) updater.Update(number);
        }).join();
        RunPostedCalls();
    };
    count_to(500);
    count_to(7);
    window->Destroy();
    count_to(9);
    EXPECT_THAT(seen, ElementsAre(500, 7));
    Settle();
    EXPECT_EQ(client().TakeErrors().size(), 1u);
}

}  // namespace

}  // namespace tarvel::client
