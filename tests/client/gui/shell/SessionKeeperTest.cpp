#include <fstream>

#include <gtk/gtk.h>

#include "client/controller/Controller.h"
#include "client/controller/sessions/SessionStore.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/gui/pages/notebook/NotebookSessions.h"
#include "client/gui/shell/FrameSplash.h"
#include "client/gui/shell/SessionKeeper.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/database/Sqlite.h"
#include "tests/support/gui/PagesTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

class SessionKeeperTest : public PagesTest {
protected:
    void WaitForTabs(const std::string& tabs) {
        EXPECT_TRUE(WaitFor([&] { return DescribeTabs() == tabs; })) << DescribeTabs();
    }
    void Save(const std::string& name) {
        bool saved = false;
        SaveGUISession(notebook(), name, [&] { saved = true; });
        ASSERT_TRUE(WaitFor([&] { return saved; }));
    }
    // Exits, leaves the marker of a killed client behind, and starts again.
    void RestartAfterAKill() {
        client_.reset();
        std::ofstream(folder_ / "client_running") << "999999999\n1";
        client_.emplace(folder_.path(), TestClient::Wait::NO);
    }
    static void EnterName(std::string name) {
        OnNextDialog([name](wxDialog& dialog) {
            Find<wxTextCtrl>(dialog).SetValue(name);
            Click(dialog, "ok");
        });
    }
};

TEST_F(SessionKeeperTest, ThePagesAndOptionsAreAsTheUserLeftThem) {
    const Hash a = client().ImportPicture(1), b = client().ImportPicture(2);
    RunCommand("new_page_of_pages");
    const Bytes old_key = NewPage("mine", {b, a})->GetPageKey();
    RunCommand("flip_darkmode");
    WaitUntilPainted(frame());
    frame().GetCurrentPage()->SetSashPosition(450);

    for (int i = 0; i < 2; ++i) {  // the second time the page has not been shown
        Restart();
        EXPECT_EQ(DescribeTabs(), "files*, pages[files, mine]");
        Page* page = notebook().GetMediaPages().back();
        EXPECT_THAT(page->GetHashes(), ElementsAre(b, a));
        EXPECT_EQ(page->GetManagementController()->GetKey("page"), page->GetPageKey());
        EXPECT_NE(page->GetPageKey(), old_key);
        EXPECT_EQ(context().options().GetString("current_colourset"), "darkmode");
        WaitUntilPainted(frame());
        EXPECT_EQ(frame().GetCurrentPage()->GetSashPositions().first, 450);
    }
}

TEST_F(SessionKeeperTest, OnlyANewLibraryTakesTheColoursOfADarkDesktop) {
    const auto set_theme = [](const char* name) {
        g_object_set(gtk_settings_get_default(), "gtk-theme-name", name, nullptr);
    };
    const ScopeExit restore([&] { set_theme("Adwaita"); });
    set_theme("HighContrastInverse");
    Restart();
    EXPECT_EQ(context().options().GetString("current_colourset"), "default");
    client_.reset();
    const TemporaryFolder new_library;
    client_.emplace(new_library.path());
    EXPECT_EQ(context().options().GetString("current_colourset"), "darkmode");
    client_.reset();
}

TEST_F(SessionKeeperTest, AnExitBeforeTheSessionIsLoadedKeepsIt) {
    NewPage("precious");
    RestartAfterAKill();
    OnNextDialog([&](wxDialog& dialog) {
        EXPECT_THAT(GetTexts(dialog), HasSubstr("try to load \"last session\""));
        ASSERT_TRUE(WaitFor([&] { return client().controller().IsBooted(); }));
        frame().Close(true);
    });
    EXPECT_TRUE(WaitFor([&] { return client().HasEnded(); }));

    // A page that is asked for meanwhile waits for the session.
    RestartAfterAKill();
    OnNextDialog([&](wxDialog& dialog) {
        context().publisher().pub(topic::new_page_query, {LOCAL_FILE_SERVICE_KEY, {}, {}, "early"});
        Settle();
        Click(dialog, "try to load \"last session\"");
    });
    WaitForDialogs();
    WaitForTabs("files, precious, early*");
}

TEST_F(SessionKeeperTest, APageOpenedBeforeTheSessionIsLoadedStaysBesideIt) {
    NewPage("precious");
    RestartAfterAKill();
    OnNextDialog([&](wxDialog& dialog) {
        notebook().NewPageQuery({LOCAL_FILE_SERVICE_KEY, {}, {}, "early"});
        Click(dialog, "try to load \"last session\"");
    });
    WaitForDialogs();
    WaitForTabs("early, files*, precious");
    EXPECT_TRUE(frame().IsSessionLoaded());
}

TEST_F(SessionKeeperTest, ASessionThatCannotBeReadIsNotReplacedByTheBlankPage) {
    auto restart_after = [&](const char* sql) {
        client_.reset();
        Sqlite(folder_ / "client.db").Execute(sql);
        client_.emplace(folder_.path());
    };
    NewPage("precious");
    restart_after("UPDATE json_dumps_named SET dump = CAST('{\"x\":' || dump || '}' AS BLOB) WHERE dump_type = 13;");
    EXPECT_EQ(DescribeTabs(), "files*");
    Settle();
    EXPECT_EQ(client().TakeErrors().size(), 1u);

    restart_after(
        "UPDATE json_dumps_named SET dump = substr(dump, 6, length(dump) - 6) WHERE hex(substr(dump, 1, 1)) = '7B';");
    EXPECT_EQ(DescribeTabs(), "files*, precious");
}

TEST_F(SessionKeeperTest, AnUnchangedLastSessionIsWrittenOnce) {
    auto count_backups = [&] {
        auto backups = frame().sessions().GetCatalogue()->backup_timestamps;
        return backups[LAST_SESSION_NAME].size();
    };
    Save(LAST_SESSION_NAME);
    const auto catalogue = frame().sessions().GetCatalogue();
    Save(LAST_SESSION_NAME);
    EXPECT_EQ(frame().sessions().GetCatalogue(), catalogue);
    EXPECT_EQ(count_backups(), 0u);

    // A slow save must not replace a later one.
    const auto older = frame().sessions().PrepareSave(LAST_SESSION_NAME, std::make_shared<PageTuples>());
    NewPage("more");
    Save(LAST_SESSION_NAME);
    older();
    EXPECT_EQ(frame().sessions().Load(LAST_SESSION_NAME).size(), 2u);
}

TEST_F(SessionKeeperTest, PagesAreSavedAtIdleTimesOrRegularlyWhereThereAreNone) {
    context().options().SetBoolean("only_save_last_session_during_idle", true);
    frame().session_keeper().SaveLastSession();
    NewPage("later");
    ChangeLegacyOptions(context(), [](LegacyOptions& options) { options.idle_normal = false; });
    frame().session_keeper().SaveLastSession();
    ASSERT_TRUE(WaitFor([&] { return frame().sessions().GetCatalogue()->names.contains(LAST_SESSION_NAME); }));
    EXPECT_EQ(frame().sessions().Load(LAST_SESSION_NAME).size(), 2u);
}

TEST_F(SessionKeeperTest, PagesOutliveTheLossOfTheirLastSession) {
    NewPage("mine");
    Save(LAST_SESSION_NAME);
    frame().sessions().Delete(LAST_SESSION_NAME);
    Restart();
    EXPECT_TRUE(frame().sessions().GetCatalogue()->names.contains(LAST_SESSION_NAME));

    client_.reset();
    Sqlite(folder_ / "client.db").Execute("DELETE FROM json_dumps_named WHERE dump_name = ?;", LAST_SESSION_NAME);
    client_.emplace(folder_.path());
    EXPECT_EQ(DescribeTabs(), "files*, mine");
}

TEST_F(SessionKeeperTest, StartsAndExitsWithoutAChangeLeaveTheBackupsAlone) {
    NewPage("mine", {client().ImportPicture(1)});
    Restart();
    const auto backups = frame().sessions().GetCatalogue()->backup_timestamps;
    for (int i = 0; i < 2; ++i) Restart();
    EXPECT_EQ(frame().sessions().GetCatalogue()->backup_timestamps, backups);
    NewPage("another");
    Restart();
    EXPECT_NE(frame().sessions().GetCatalogue()->backup_timestamps, backups);
}

TEST_F(SessionKeeperTest, AStartOpensAllPagesHoweverMany) {
    const PageTuples tuples(PagesNotebook::MAX_TOTAL_PAGES + 1, notebook().GetPageTuple().pages.at(0));
    frame().sessions().PrepareSave("many", std::make_shared<const PageTuples>(tuples))();
    ChangeLegacyOptions(context(), [](LegacyOptions& options) { options.default_gui_session = "many"; });
    Restart();
    EXPECT_EQ(notebook().GetNumPages(), PagesNotebook::MAX_TOTAL_PAGES + 1);
}

TEST_F(SessionKeeperTest, PagesThatWereRefusedAfterACrashAreKept) {
    NewPage("precious");
    RestartAfterAKill();
    AnswerNextDialog("just load a blank page");
    WaitForDialogs();
    WaitForTabs("files*");
    std::vector<std::string> popups;
    EXPECT_TRUE(WaitFor([&] { return !(popups = client().TakePopups()).empty(); }));
    EXPECT_THAT(popups, ElementsAre(HasSubstr("Your earlier pages are kept")));
    EXPECT_EQ(frame().sessions().Load(EXIT_SESSION_NAME).size(), 2u);
}

TEST_F(SessionKeeperTest, TheUserSavesLoadsAndDeletesSessions) {
    NewPage("a");
    EnterName("exit session");
    EnterName("R&D");
    ChooseFromMenuBar(MenuName::PAGES, {"sessions", "save", "as new session"});
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("you cannot have that name")));

    ChooseFromMenuBar(MenuName::PAGES, {"sessions", "append", "R&D"});
    WaitForTabs("files, a, R&D[files*, a]");

    EnterName("R&D");
    AnswerNextDialog("no, choose another name", "already exists");
    CancelNextDialog();
    SaveGUISessionAs(notebook());

    AnswerNextDialog("yes", "Close the current pages");
    ChooseFromMenuBar(MenuName::PAGES, {"sessions", "clear and load", "R&D"});
    WaitForTabs("files*, a");

    // The pages that were closed can be had back, and then the others again.
    for (const char* tabs : {"files*, a, R&D[files, a]", "files*, a"}) {
        AnswerNextDialog("yes", "Close the current pages");
        LoadGUISession(notebook(), LAST_SESSION_NAME);
        WaitForTabs(tabs);
    }

    AnswerNextDialog("yes", "Delete session");
    ChooseFromMenuBar(MenuName::PAGES, {"sessions", "delete", "R&D"});
    ASSERT_TRUE(
        WaitFor([&] { return frame().sessions().GetCatalogue()->names == std::set<std::string>{LAST_SESSION_NAME}; }));

    bool done = false;
    AnswerNextDialog("yes");
    LoadGUISession(notebook(), "R&D", [&] { done = true; });
    ASSERT_TRUE(WaitFor([&] { return done; }));
    Settle();
    EXPECT_EQ(DescribeTabs(), "files*, a");
    EXPECT_EQ(client().TakeErrors().size(), 1u);
}

TEST_F(SessionKeeperTest, WithoutItsDefaultSessionTheClientOpensTheLastPages) {
    EnterName("work");
    SaveGUISessionAs(notebook());
    ASSERT_TRUE(WaitFor([&] { return frame().sessions().GetCatalogue()->names.contains("work"); }));
    auto options = std::make_shared<LegacyOptions>(*context().legacy_options().Load());
    options->default_gui_session = "work";
    context().legacy_options().Store(options);
    context().SaveOptions();
    NewPage("a");

    AnswerNextDialog("yes", "Delete session");
    DeleteGUISession(notebook(), "work");
    ASSERT_TRUE(WaitFor([&] { return !frame().sessions().GetCatalogue()->names.contains("work"); }));
    Restart();
    EXPECT_EQ(DescribeTabs(), "files*, a");
}

TEST_F(SessionKeeperTest, ExitAsksOnlyWhenSomethingObjects) {
    frame().AddExitObjection(&notebook(), [] { return "Something is unsaved."; });
    AnswerNextDialog("no", "restart the client?  Something is unsaved.");
    ChooseFromMenuBar(MenuName::FILE, {"restart"});
    CancelNextDialog("exit the client?");
    EXPECT_FALSE(frame().Close());
    EXPECT_FALSE(TG::restart);

    ChangeLegacyOptions(context(), [](LegacyOptions& options) {
        options.password = GetSHA256(Bytes("secret\n"));  // as once pasted
        options.idle_shutdown = IDLE_NOT_ON_SHUTDOWN;
    });
    AnswerNextDialog("yes");
    ChooseFromMenuBar(MenuName::FILE, {"restart"});
    ASSERT_TRUE(WaitFor([&] { return client().HasEnded(); }));
    EXPECT_TRUE(TG::restart);

    Restart(TestClient::Wait::NO);
    EnterName("wrong");
    OnNextDialog([&](wxDialog& dialog) {
        auto* splash = dynamic_cast<FrameSplash*>(FindTopLevelWindow("tarvel client"));
        ASSERT_NE(splash, nullptr);
        const std::array<std::string, 3> texts{"booting db…", "waiting for password", "that was not the password"};
        EXPECT_TRUE(WaitFor([&] { return splash->GetStatus().GetTexts() == texts; }));
        dialog.Move(50, 50);
        Screenshot("splash and password");
        Find<wxTextCtrl>(dialog).SetValue("secret");
        Click(dialog, "ok");
    });
    EXPECT_TRUE(WaitFor([&] { return client().controller().IsBooted(); }));
}

}  // namespace
}  // namespace tarvel::client
