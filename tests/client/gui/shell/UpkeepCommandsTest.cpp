#include <gmock/gmock.h>

#include "client/controller/Controller.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/MainMenuBar.h"
#include "client/media/store/ClientFilesManager.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Dialogs.h"
#include "tests/support/gui/LayoutCheck.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/Toolkit.h"
#include "tests/support/web/WebServer.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

using UpkeepCommands = PagesTest;

TEST_F(UpkeepCommands, APasswordIsAskedForUntilItIsRemoved) {
    const auto type = [](const char* text) {
        OnNextDialog([text](wxDialog& dialog) {
            Find<wxTextCtrl>(dialog).SetValue(text);
            Click(dialog, "ok");
        });
    };
    for (const auto& [first, second] : {std::pair("secret", "secret"), {"mistyped", "mistypde"}}) {
        type(first);
        type(second);
        ChooseFromMenuBar(MenuName::DATABASE, {"set a password"});
    }
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("nothing was changed")));
    client_.reset();
    type("wrong");
    type("secret");
    Restart();

    type("");
    ChooseFromMenuBar(MenuName::DATABASE, {"set a password"});
    Restart();
}

TEST_F(UpkeepCommands, EveryDatabaseJobRunsWithoutAnError) {
    context().options().SetBoolean("advanced_mode", true);
    frame().menu_bar().DirtyMenu(MenuName::DATABASE);
    const Hash hash = client().ImportPicture(1);

    // Some jobs show a modal popup, unless they are done before the event loop runs again.
    const std::pair<std::vector<std::string>, const char*> jobs[] = {
        {{"maintain", "clear orphan tables"}, "do it"},
        {{"maintain", "clear orphan file records"}, "do it"},
        {{"maintain", "vacuum"}, "full"},
        {{"maintain", "analyze"}, "soft"},
        {{"check", "database integrity"}, "do it"},
        {{"regenerate", "autocomplete cache"}, "do it"},
        {{"regenerate", "similar files search tree"}, "do it"},
    };
    for (const auto& [path, answer] : jobs) {
        AnswerNextDialog(answer);
        ChooseFromMenuBar(MenuName::DATABASE, path);
        context().db().Read(action::options);
        Settle();
    }

    for (const char* item :
         {"clear all file viewing statistics", "cull file viewing statistics based on current min/max values"}) {
        AnswerNextDialog("do it");
        ChooseFromMenuBar(MenuName::DATABASE, {"file viewing statistics", item});
        EXPECT_TRUE(WaitFor([] { return !TakeMessageBoxes().empty(); })) << item;
    }
    EXPECT_TRUE(std::filesystem::exists(context().files().GetFilePath(hash)));
}

TEST_F(UpkeepCommands, AVacuumThatIsSwitchedOffSaysSo) {
    context().options().SetNoneableInteger("maintenance_vacuum_period_days", std::nullopt);
    ChooseFromMenuBar(MenuName::DATABASE, {"maintain", "vacuum"});
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("switched off")));
}

TEST_F(UpkeepCommands, OrphansAreClearedOnlyWhenAFolderIsChosen) {
    const auto clear = [&](std::vector<std::filesystem::path> chosen) {
        AnswerNextDialog("do it");
        AnswerNextDialog("move them somewhere");
        AnswerNextChooser(chosen);
        ChooseFromMenuBar(MenuName::DATABASE, {"maintain", "clear orphan files"});
    };

    clear({});
    Settle();
    EXPECT_THAT(client().TakePopups(), testing::IsEmpty());
    clear({folder_.path()});
    std::vector<std::string> popups;
    ASSERT_TRUE(WaitFor([&] { return !(popups = client().TakePopups()).empty(); }));
    EXPECT_THAT(popups, ElementsAre(HasSubstr("clearing orphans")));
}

TEST_F(UpkeepCommands, DebugActionsWork) {
    for (const char* item : {"run fast memory maintenance", "run slow memory maintenance", "show scheduled jobs",
                             "flush log", "print garbage", "review threads", "clear image rendering cache",
                             "clear thumbnail cache", "load whole db in disk cache"}) {
        ChooseFromMenuBar(MenuName::HELP, {"debug", "data actions", item});
    }
    EXPECT_THAT(client().GetLog(), HasSubstr("garbage printing finished"));

    AnswerNextDialog("close", "parentless debug dialog");
    for (const char* item :
         {"make a parentless text ctrl dialog", "make some popups", "force a fit for all non-gui tlws now"})
        ChooseFromMenuBar(MenuName::HELP, {"debug", "gui actions", item});
    Settle();
    EXPECT_THAT(client().TakeErrors(), ElementsAre(HasSubstr("This is a test exception")));

    WebServer server;
    server.Serve("/page", {.body = "hello"});
    OnNextDialog([&](wxDialog& dialog) {
        Find<wxTextCtrl>(dialog).SetValue(server.GetURL("/page"));
        Click(dialog, "ok");
    });
    AnswerNextDialog("save to file", "Length of response is 5B.");
    AnswerNextChooser({folder_ / "result.html"});
    ChooseFromMenuBar(MenuName::HELP, {"debug", "network actions", "fetch a url"});
    ASSERT_TRUE(WaitFor([&] { return std::filesystem::exists(folder_ / "result.html"); }));
    EXPECT_EQ(std::filesystem::file_size(folder_ / "result.html"), 5u);
}

}  // namespace

}  // namespace tarvel::client
