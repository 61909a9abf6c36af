#include <gmock/gmock.h>
#include <wx/uiaction.h>

#include "client/controller/Controller.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/services/Service.h"
#include "client/gui/manage/options/OptionGroup.h"
#include "client/gui/manage/options/OptionTexts.h"
#include "client/gui/manage/options/editors/EditMediaViewOptionsPanel.h"
#include "client/gui/manage/options/editors/EditTagSummaryGeneratorPanel.h"
#include "client/gui/pages/notebook/PagesNotebook.h"
#include "client/gui/pages/viewer/CanvasPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/MainMenuBar.h"
#include "client/gui/widgets/controls/ColourControls.h"
#include "client/gui/widgets/controls/ListBook.h"
#include "client/gui/widgets/lists/ListCtrlBase.h"
#include "client/gui/widgets/tags/ListBoxTagsStrings.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Dialogs.h"
#include "tests/support/gui/LayoutCheck.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(OptionTexts, ReadsAndWritesDecimals) {
    EXPECT_EQ(FormatZooms({0.05, 1, 20}), "0.05,1.0,20.0");
    EXPECT_EQ(ParseZooms(" 2 , 0.5"), (std::vector{2.0, 0.5}));
    EXPECT_EQ(ParseZooms("0,-1"), std::vector<double>{});
    for (const char* bad : {"", "1,", "1,x", "1.5x", "inf", "nan", "1e999"}) EXPECT_FALSE(ParseZooms(bad)) << bad;

    EXPECT_EQ(ToWholePercentage(0.355), 35);
    for (int percent = 0; percent <= 100; ++percent) EXPECT_EQ(ToWholePercentage(percent / 100.0), percent);
}

class OptionsDialog : public PagesTest {
protected:
    // Opens the dialog from the menu, runs the steps, and presses the button.
    void Manage(std::function<void()> steps, const std::string& button = "apply") {
        OnNextDialog([&](wxDialog& dialog) {
            book_ = &Find<ListBook>(dialog);
            wxChoice& sessions = Find<wxChoice>(*book_->GetPage("gui pages"));
            ASSERT_TRUE(WaitFor([&] { return sessions.GetCount() > 1; }));
            steps();
            Click(dialog, button);
        });
        ChooseFromMenuBar(MenuName::FILE, {"options"});
        Settle();
    }

    wxWindow& Turn(const std::string& name) {
        book_->Select(name);
        return *book_->GetCurrentPage();
    }

    // Both stores, as they are in force and as the database has them.
    std::string DumpStores() {
        TarvelDB& db = context().db();
        std::string dump = DumpYaml(context().legacy_options().Load()->ToYaml()) + context().options().DumpToString() +
                           DumpYaml(db.Read(action::options)) +
                           db.Read(action::serialisable, SERIALISABLE_TYPE_CLIENT_OPTIONS)->DumpToString();
        std::ranges::replace(dump, ',', '\n');  // so that a failure shows the lines that differ
        return dump;
    }

    // Calls `visit` for each tick box and spin control of each page, and returns their values afterwards.
    std::vector<std::string> VisitControls(const std::function<void(wxWindow&)>& visit) {
        std::vector<std::string> values;
        const std::function<void(wxWindow&)> walk = [&](wxWindow& window) {
            visit(window);
            if (auto* tick = dynamic_cast<CheckBox*>(&window)) values.push_back(fmt::format("{}", tick->GetValue()));
            if (auto* spin = dynamic_cast<SpinCtrl*>(&window)) values.push_back(fmt::format("{}", spin->GetValue()));
            for (wxWindow* child : window.GetChildren()) walk(*child);
        };
        for (wxWindow* page : book_->GetActivePages()) {
            if (page != book_->GetPage("default system predicates")) walk(*page);
        }
        return values;
    }

    ListBook* book_ = nullptr;
};

TEST_F(OptionsDialog, ShowsEveryPageAndOKChangesNothing) {
    context().SaveOptions();
    context().SaveClientOptions();
    Settle();
    const auto before = DumpStores();
    Manage([&] {
        EXPECT_EQ(book_->GetCurrentKey(), "gui");
        ASSERT_EQ(book_->GetPageCount(), 21u);
        for (int i = 0; i < 21; ++i) {
            book_->SelectDown();
            CheckLayout(*wxGetTopLevelParent(book_));
            Screenshot(*wxGetTopLevelParent(book_), fmt::format("options_{:02}", i));
            auto& page = dynamic_cast<OptionsPage&>(*book_->GetCurrentPage());
            EXPECT_LE(page.GetContentSize().x, page.GetClientSize().x) << *book_->GetCurrentKey();
        }
    });
    context().options().SetFrameLocation("manage_options_dialog", {});  // every dialog notes its geometry on OK
    EXPECT_EQ(DumpStores(), before);
}

TEST_F(OptionsDialog, EveryTickAndNumberSurvivesARestartAndCancelDropsThem) {
    const auto change = [](wxWindow& window) {
        // The labelled tick box of a noneable control would hide its number.
        auto* tick = dynamic_cast<CheckBox*>(&window);
        if (tick && tick->GetLabel().empty()) tick->SetValue(!tick->GetValue());
        auto* spin = dynamic_cast<SpinCtrl*>(&window);
        if (spin && spin->IsThisEnabled()) spin->SetValue(spin->GetValue() + 1);
    };
    const auto before = DumpStores();
    Manage(
        [&] {
            VisitControls(change);
            AnswerNextDialog("yes", "You have uncommitted changes");
        },
        "cancel");
    EXPECT_EQ(DumpStores(), before);

    std::vector<std::string> changed;
    Manage([&] { changed = VisitControls(change); });
    EXPECT_GT(changed.size(), 110u);
    Restart();
    Manage([&] { EXPECT_EQ(VisitControls([](wxWindow&) {}), changed); }, "cancel");
}

// The smallest number would keep maintenance from ever running.
TEST_F(OptionsDialog, ALimitThatWasSwitchedOffOffersItsDefault) {
    context().legacy_options().Update([](const auto& old) {
        auto changed = std::make_shared<LegacyOptions>(*old);
        changed->idle_cpu_max = std::nullopt;
        return changed;
    });
    context().options().SetNoneableInteger("maintenance_vacuum_period_days", std::nullopt);
    Manage([&] {
        const std::vector<SpinCtrl*> spins = FindAll<SpinCtrl>(Turn("maintenance and processing"));
        EXPECT_EQ(spins.at(2)->GetValue(), 50);
        EXPECT_EQ(spins.back()->GetValue(), 30);
    });
    EXPECT_EQ(context().legacy_options().Load()->idle_cpu_max, std::nullopt);
}

TEST_F(OptionsDialog, EscapeAsksNothingIfNothingWasChanged) {
    context().options().SetNoneableString("http_proxy", "http://me:secret@localhost:3128");
    OnNextDialog([](wxDialog& dialog) {
        Activate(dialog);
        wxUIActionSimulator().Char(WXK_ESCAPE);
        EXPECT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
    });
    ChooseFromMenuBar(MenuName::FILE, {"options"});
}

TEST_F(OptionsDialog, ChangesShowAtOnceAndBadTextsAreDropped) {
    const auto zooms = context().options().GetMediaZooms();
    ASSERT_EQ(FindAll<CanvasPanel>(frame()).size(), 1u);
    Manage([&] {
        Find<TextCtrl>(Turn("gui")).SetValue("my library");
        Find<CheckBox>(Turn("gui"), 3).SetValue(true);
        Find<CheckBox>(Turn("gui pages"), 2).SetValue(true);
        Find<TextCtrl>(Turn("sound")).SetValue("");
        Find<TextCtrl>(Turn("media")).SetValue("1,nan");
        Find<TextCtrl>(Turn("thumbnails")).SetValue("-2");
        Find<TextCtrl>(Turn("files and trash")).SetValue((folder_ / "out").string());
        TextCtrl& scheme = Find<TextCtrl>(Turn("sort/collect"));
        scheme.SetValue("Creator--page");
        PressKey(scheme, WXK_RETURN);
        TextCtrl& coloured = *FindAll<TextCtrl>(Turn("tag presentation")).back();
        coloured.SetValue("Medium ");
        PressKey(coloured, WXK_RETURN);
        wxWindow& colours = Turn("colours");
        Find<wxNotebook>(colours).SetSelection(1);
        Find<BetterColourControl>(*Find<wxNotebook>(colours).GetPage(1)).SetValue({1, 2, 3});
    });

    const ClientOptions& options = context().options();
    const auto legacy = context().legacy_options().Load();
    EXPECT_THAT(FromWx(frame().GetTitle()), HasSubstr("my library"));
    EXPECT_TRUE(FindAll<CanvasPanel>(frame()).empty()) << "the preview is hidden";
    EXPECT_GT(frame().notebook().GetCurrentPage()->GetPosition().x, 0) << "the tabs are on the left";
    EXPECT_EQ(options.GetString("has_audio_label"), "\U0001F50A");
    EXPECT_EQ(options.GetMediaZooms(), zooms);
    EXPECT_THAT(client().TakePopups(), ElementsAre(HasSubstr("Could not parse those zooms")));
    EXPECT_EQ(options.GetString("thumbnail_scroll_rate"), "1.0");
    EXPECT_EQ(legacy->export_path, "out");
    EXPECT_THAT(legacy->sort_by.back().second, ElementsAre("creator", "", "page"));
    EXPECT_TRUE(legacy->namespace_colours.contains("medium"));
    EXPECT_EQ(options.GetColour(COLOUR_THUMB_BACKGROUND, "darkmode"), (Colour{1, 2, 3}));
    EXPECT_EQ(options.GetColour(COLOUR_THUMB_BACKGROUND, "default"), (Colour{255, 255, 255}));
}

TEST_F(OptionsDialog, ApplyDoesNotWaitForABusyDatabase) {
    std::optional<DatabaseHold> hold;
    OnNextDialog([&](wxDialog& dialog) {
        book_ = &Find<ListBook>(dialog);
        Find<CheckBox>(Turn("gui"), 3).SetValue(true);
        hold.emplace(context());
        Click(dialog, "apply");
    });
    ChooseFromMenuBar(MenuName::FILE, {"options"});
    EXPECT_TRUE(WaitFor([&] { return FindAll<CanvasPanel>(frame()).empty(); })) << "the preview is hidden";
    hold.reset();
    Restart();
    EXPECT_TRUE(context().legacy_options().Load()->hide_preview);
}

TEST_F(OptionsDialog, KeepsTheFavouritesOfEachServiceUntilOK) {
    const ServiceKey other("other tags");
    auto services = context().services().GetServices();
    services.push_back(GenerateService(other, LOCAL_TAG, "other tags"));
    client().controller().SetServices(services);

    Manage([&] {
        wxWindow& tab = *Find<wxNotebook>(Turn("tag suggestions")).GetPage(0);
        auto& list = Find<ListBoxTagsStringsAddRemove>(tab);
        list.AddTags({"mine"});
        Choose(Find<wxChoice>(tab), "other tags");
        list.AddTags({"theirs"});
        Choose(Find<wxChoice>(tab), "my tags");
    });
    EXPECT_THAT(context().options().GetSuggestedTagsFavourites(DEFAULT_LOCAL_TAG_SERVICE_KEY), ElementsAre("mine"));
    EXPECT_THAT(context().options().GetSuggestedTagsFavourites(other), ElementsAre("theirs"));
}

TEST_F(OptionsDialog, EditsRowsInSmallDialogs) {
    const auto edit_first_row = [](wxWindow& page) {
        Find<ListCtrlBase>(page).SetItemState(0, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
        RunPostedCalls();
        Click(page, "edit");
    };
    Manage([&] {
        OnNextDialog([](wxDialog& dialog) {
            Screenshot(dialog, "options_frame_location");
            Click(dialog, "start maximised");
            Click(dialog, "apply");
        });
        edit_first_row(Turn("gui"));

        OnNextDialog([](wxDialog& dialog) {
            Screenshot(dialog, "options_media_view");
            for (size_t i : {0, 1}) Choose(Find<wxChoice>(dialog, i), "show an 'open externally' button");
            EXPECT_FALSE(FindControl(dialog, "only permit half and double zooms").IsEnabled());
            Click(dialog, "apply");
        });
        edit_first_row(Turn("media"));

        AnswerNextDialog("ok", "Enter the new launch path");  // the suggestion is not stored
        edit_first_row(Turn("external programs"));

        OnNextDialog([](wxDialog& dialog) {
            Screenshot(dialog, "options_tag_summary");
            Click(Find<CheckBox>(dialog));
            EXPECT_EQ(FindAll<TextCtrl>(dialog).back()->GetText(), "not showing");
            Click(dialog, "apply");
        });
        Click(Find<TagSummaryGeneratorButton>(Turn("tag presentation")));
    });

    const ClientOptions& options = context().options();
    EXPECT_TRUE(options.GetFrameLocation("deeply_nested_dialog").maximised);
    EXPECT_EQ(options.GetMediaShowAction(IMAGE_JPEG), MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON);
    for (Mime mime : SEARCHABLE_MIMES) EXPECT_FALSE(options.GetMimeLaunch(mime));
    EXPECT_FALSE(options.GetTagSummaryGenerator("thumbnail_top")->show);
}

TEST_F(OptionsDialog, AnActionThatIsNotOfferedBecomesTheButton) {
    MediaViewOptions view = context().options().GetMediaViewOptions(APPLICATION_FLASH);
    view.media_action = MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED;
    view.preview_action = MEDIA_VIEWER_ACTION_DO_NOT_SHOW_ON_ACTIVATION_OPEN_EXTERNALLY;
    const MediaViewOptions shown = (new EditMediaViewOptionsPanel(NewFrame(), APPLICATION_FLASH, view))->GetValue();
    view.media_action = view.preview_action = MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON;
    EXPECT_EQ(shown, view);
}

}  // namespace

}  // namespace tarvel::client
