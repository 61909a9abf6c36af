#include <gmock/gmock.h>
#include <wx/statbmp.h>

#include "client/controller/Controller.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/manage/files/MigrateDatabasePanel.h"
#include "client/gui/manage/files/ReviewFileMaintenance.h"
#include "client/gui/manage/files/ReviewLibraryStatistics.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/MainMenuBar.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/ListBoxTagsActiveSearchPredicates.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "client/media/export/ExportFolder.h"
#include "client/media/store/ClientFilesManager.h"
#include "tests/support/NetworkDrives.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Dialogs.h"
#include "tests/support/gui/LayoutCheck.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/RealKeys.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

TEST(LocationPlanTest, FollowsTheRulesOfWeights) {
    LocationPlan plan{{{"f00", "/a"}, {"t00", "/a"}}, {{{"/a", 1}}, std::nullopt}};
    EXPECT_FALSE(plan.CanIncrease("/a") || plan.CanDecrease("/a"));
    EXPECT_THROW(plan.Decrease("/a"), VetoException);
    EXPECT_THROW(plan.Add("/a"), VetoException);
    EXPECT_THROW(plan.SetThumbnailOverride("/a"), VetoException);
    EXPECT_THROW(plan.Add("/a/f00"), VetoException);
    EXPECT_THROW(plan.SetThumbnailOverride("/a/t00/more"), VetoException);

    plan.Add("/b");
    plan.Increase("/b");
    plan.Increase("/b");
    EXPECT_EQ(DescribeUsage(plan.GetIdealShares("/b"), 800, 200), "750B - 75.0% everything");
    plan.SetThumbnailOverride("/t");
    EXPECT_THROW(plan.Add("/t"), VetoException);
    EXPECT_EQ(DescribeUsage(plan.GetIdealShares("/t"), 800, 200), "200B - 100.0% thumbnails");

    plan.Decrease("/a");
    EXPECT_EQ(DescribeUsage(plan.GetIdealShares("/a"), 800, 200), "nothing");
    EXPECT_TRUE(plan.CanIncrease("/a"));  // it still holds files
}

TEST(LibraryStatisticsTest, DescribesAnyLibrary) {
    EXPECT_THAT(GetLibraryGreeting(999, 0).value(), HasSubstr("Welcome."));
    EXPECT_FALSE(GetLibraryGreeting(10, 990));
    EXPECT_THAT(GetLibraryGreeting(9, 991).value(), HasSubstr("Well done"));

    const LibraryStats empty_files = {{"num_inbox", 1},
                                      {"num_archive", 2},
                                      {"size_inbox", 0},
                                      {"size_archive", 0},
                                      {"total_viewtime", JsonList{1200, 90, 0, 0}},
                                      {"total_alternate_files", 0},
                                      {"total_duplicate_files", 0},
                                      {"total_potential_pairs", 0}};
    const auto lines = DescribeLibrary(empty_files);
    EXPECT_EQ(lines.at(0), "Archive: 2 files (66.67%), totalling 0B (0%)");
    EXPECT_EQ(lines.at(2), "Total media views: 1,200, totalling 1 minute 30 seconds");
}

class FileStorage : public PagesTest {
protected:
    void AwaitEnabled(wxWindow& root, const std::string& label) {
        ASSERT_TRUE(WaitFor([&] { return FindControl(root, label).IsEnabled(); })) << label;
    }

    bool HasFile(const Hash& hash) {
        return !context().db().Read(action::is_an_orphan, ORPHAN_TEST_FILE, hash) &&
               fs::exists(context().files().GetFilePath(hash));
    }

    // Waits until the client has closed itself, then does what its boot code does next.
    bool Finish() {
        EXPECT_TRUE(WaitFor([&] { return client().HasEnded(); }, 120));
        client().controller().FinishRun();
        return client().controller().DoWorkAfterShutdown(client().controller().JoinThreads(60));
    }

    void SetExitQuestion(bool confirm_exit) {
        auto legacy = std::make_shared<LegacyOptions>(*context().legacy_options().Load());
        legacy->idle_shutdown = IDLE_NOT_ON_SHUTDOWN;
        legacy->confirm_client_exit = confirm_exit;
        context().legacy_options().Store(legacy);
    }

    void ExpectMoveDialogs() {
        OnNextDialog([this](wxDialog& dialog) {
            AwaitEnabled(dialog, "move entire database and all portable paths");
            AnswerNextChooser({other_.path()});
            Click(dialog, "move entire database and all portable paths");
            EXPECT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
        });
        AnswerNextDialog("do it");
        AnswerNextDialog("ok", "best guess at your new launch command");
    }

    TemporaryFolder other_;
};

TEST_F(FileStorage, MovesFilesToAnotherLocation) {
    const Hash hash = client().ImportPicture(1);
    const TemporaryFolder phone;
    context().db().WriteSynchronous(
        action::write_serialisable,
        StoredObject::From(ExportFolder(
            "phone", {.path = phone.path(), .export_type = EXPORT_FOLDER_TYPE_SYNCHRONISE, .run_regularly = false})));
    OnNextDialog([&](wxDialog& dialog) {
        AwaitEnabled(dialog, "add new location for files");
        EXPECT_THAT(GetTexts(dialog), HasSubstr("all files are in their ideal locations"));
        AnswerNextChooser({phone.path()});
        Click(dialog, "add new location for files");
        AwaitEnabled(dialog, "add new location for files");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("of the export folder \"phone\"")));
        fs::create_directories(other_ / "home/fab/photos");
        AnswerNextChooser({other_ / "home"});
        Click(dialog, "add new location for files");
        AwaitEnabled(dialog, "add new location for files");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("There is already a folder")));
        AnswerNextChooser({other_.path() / ""});
        Click(dialog, "add new location for files");
        AwaitEnabled(dialog, "move files now");
        CheckLayout(dialog);
        Screenshot(dialog, "migrate_database");

        Find<BetterListCtrl<fs::path>>(dialog).SelectDatas({folder_ / "client_files"});
        AnswerNextDialog("yes", "to be moved elsewhere");
        AwaitEnabled(dialog, "decrease file weight");
        Click(dialog, "decrease file weight");
        AwaitEnabled(dialog, "move files now");

        AnswerNextDialog("run indefinitely");
        OnNextDialog([&](wxDialog& job) { EXPECT_TRUE(WaitFor([&] { return !job.IsModal(); }, 200)); });
        Click(dialog, "move files now");
        WaitForText(dialog, "all files are in");
        Click(dialog, "close");
    });
    ChooseFromMenuBar(MenuName::DATABASE, {"migrate database"});

    EXPECT_EQ(context().files().GetFilePath(hash).parent_path().parent_path(), other_.path());
    EXPECT_TRUE(WaitFor([&] {
        return !FindMenuItem(*frame().menu_bar().GetMenu(MenuName::DATABASE), {"restore from a database backup"});
    }));
}

TEST_F(FileStorage, WarnsOfAMissingLocation) {
    const fs::path unplugged = other_ / "unplugged";
    context().db().WriteSynchronous(action::write_ideal_client_files_locations,
                                    IdealLocations{{{folder_ / "client_files", 1}, {unplugged, 1}}, {}});
    OnNextDialog([&](wxDialog& dialog) {
        AwaitEnabled(dialog, "move files now");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("free space for \"" + unplugged.string())));
        Click(dialog, "close");
    });
    ChooseFromMenuBar(MenuName::DATABASE, {"migrate database"});
}

TEST_F(FileStorage, MovesTheDatabaseOnlyIfTheClientExits) {
    const Hash hash = client().ImportPicture(1);
    SetExitQuestion(true);
    ExpectMoveDialogs();
    AnswerNextDialog("no", "exit the client");
    ChooseFromMenuBar(MenuName::DATABASE, {"migrate database"});
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("was not moved")));

    ExpectMoveDialogs();
    AnswerNextDialog("yes", "exit the client");
    ChooseFromMenuBar(MenuName::DATABASE, {"migrate database"});
    EXPECT_TRUE(Finish());
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("done!")));

    // The old shortcut does not start an empty library.
    Restart(TestClient::Wait::NO);
    ASSERT_TRUE(WaitFor([&] { return client().HasEnded(); }));
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr(other_.path().string())));
    EXPECT_FALSE(fs::exists(folder_ / "client.db"));

    client_.emplace(other_.path());
    EXPECT_TRUE(HasFile(hash));
    client_.reset();
}

TEST_F(FileStorage, RepairsMissingFoldersAtBoot) {
    const Hash hash = client().ImportPicture(1);
    client_.reset();
    fs::rename(folder_ / "client_files", other_ / "found");
    fs::remove(other_ / "found/t00");

    OnNextDialog([&](wxDialog& dialog) {
        Click(dialog, "apply");
        EXPECT_THAT(TakeMessageBoxes(), testing::Contains("You did not correct all the file locations!"));
        for (const fs::path& folder : {other_.path(), other_ / "found"}) {
            AnswerNextChooser({folder});
            Click(dialog, "add a possibly correct location (let the client figure out what it contains)");
        }
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("holds none of the missing subdirectories")));
        Screenshot(dialog, "repair_file_system");
        AnswerNextDialog("yes", "they are all thumbnail paths");
        Click(dialog, "apply");
    });
    client_.emplace(folder_.path());
    EXPECT_TRUE(HasFile(hash));
    EXPECT_TRUE(fs::exists(folder_ / "client_files/t00"));
    client_.reset();
}

TEST_F(FileStorage, BacksUpAndRestores) {
    const Hash old_file = client().ImportPicture(1);
    NewPage("kept", {old_file});
    SetExitQuestion(false);
    const auto is_working = [&](const char* job) {
        return std::ranges::any_of(context().controller().GetThreadsSnapshot().workers,
                                   [&](const ThreadSummary& worker) { return worker.job == job; });
    };
    const auto choose = [&](const char* item) {
        ChooseFromMenuBar(MenuName::DATABASE, {item});
        WaitForDialogs();
        EXPECT_TRUE(WaitFor([&] { return !is_working("look at the backup"); }));
    };
    const char* set_up = "set up a database backup location";
    const char* update = "update database backup";

    fs::create_directory_symlink(folder_.path(), other_ / "link");
    for (const fs::path& refused : {other_ / "link", folder_ / "", other_ / "link/client_files/f00"}) {
        AnswerNextChooser({refused});
        choose(set_up);
        std::vector<std::string> boxes;  // the first explains backups
        EXPECT_TRUE(WaitFor([&] {
            for (const std::string& text : TakeMessageBoxes()) boxes.push_back(text);
            return boxes.size() == 2;
        }));
        EXPECT_THAT(boxes.back(), HasSubstr("You cannot backup")) << refused;
    }
    EXPECT_FALSE(context().options().GetNoneableString("backup_path"));

    const fs::path precious = other_ / "backup/client_files/precious";
    fs::create_directories(precious);
    AnswerNextChooser({other_ / "backup"});
    AnswerNextDialog("yes", "some files already");
    AnswerNextDialog("yes", "create your backup now");
    AnswerNextDialog("no", fmt::format("ALL THAT IS IN \"{}\" NOW WILL BE DELETED", precious.parent_path().string()));
    choose(set_up);
    EXPECT_TRUE(fs::exists(precious));
    fs::remove_all(precious.parent_path());
    PressEnterInNextDialog("no", "its drive may be away");  // which leaves an empty mount point
    choose(update);
    fs::remove(other_ / "backup");

    AnswerNextDialog("no", "its drive may be away");
    choose(update);
    EXPECT_FALSE(fs::exists(other_ / "backup"));
    const test::NetworkDrives drives;  // where nothing but the database itself can look at its files
    AnswerNextChooser({other_ / "backup"});
    AnswerNextDialog("yes", "does not exist yet");
    AnswerNextDialog("yes", "create your backup now");
    choose("change database backup location");
    TakeMessageBoxes();
    EXPECT_TRUE(WaitFor([&] { return is_working("back up the database"); }));
    // The event loop does not run until the job is done, so its modal popup never opens.
    for (int i = 0; i < 1200 && !fs::exists(other_ / "backup/client.db"); ++i) Sleep(0.05);
    context().db().Read(action::options);
    Settle();
    EXPECT_THAT(client().TakePopups(), testing::Contains(HasSubstr("backup complete!")));

    const fs::path master = other_ / "backup/client.master.db";
    fs::copy_file(master, other_ / "own");
    Sqlite(master).Execute("UPDATE hashes SET hash = randomblob(32);");  // as in another library
    PressEnterInNextDialog("no", "NOW WILL BE DELETED, UNLESS IT BELONGS TO THIS CLIENT");
    choose(update);
    fs::rename(other_ / "own", master);
    AnswerNextDialog("no", "may lock up your gui as well.\nyes");
    choose(update);

    const fs::path new_path = context().files().GetFilePath(client().ImportPicture(2));
    AnswerNextChooser({other_ / "backup"});
    PressEnterInNextDialog("no", "files that you imported after the backup");
    ChooseFromMenuBar(MenuName::DATABASE, {"restore from a database backup"});
    AnswerNextChooser({other_ / "backup"});
    AnswerNextDialog("yes", "files that you imported after the backup");
    ChooseFromMenuBar(MenuName::DATABASE, {"restore from a database backup"});
    EXPECT_TRUE(Finish());
    EXPECT_TRUE(TG::restart);
    Restart();
    EXPECT_TRUE(HasFile(old_file));
    EXPECT_FALSE(fs::exists(new_path));
    EXPECT_THAT(DescribeTabs(), HasSubstr("kept"));
}

TEST_F(FileStorage, QueuesRunsAndClearsMaintenance) {
    context().options().SetBoolean("file_maintenance_during_active", false);
    client().ImportPicture(1);
    ChooseFromMenuBar(MenuName::DATABASE, {"maintain", "file maintenance", "review scheduled jobs"});
    wxWindow& window = *FindTopLevelWindow("file maintenance");
    auto& notebook = Find<BetterNotebook>(window);
    wxWindow &scheduled = *notebook.GetPage(0), &new_work = *notebook.GetPage(1);
    auto& jobs = Find<ListCtrlBase>(scheduled);
    EXPECT_FALSE(FindControl(scheduled, "do all work").IsEnabled());

    notebook.SetSelection(1);
    CheckLayout(window);
    Find<ListBoxTagsActiveSearchPredicates>(new_work).EnterPredicates({Predicate(PREDICATE_TYPE_SYSTEM_INBOX)});
    Click(new_work, "run this search");
    auto& add = *FindAll<BetterButton>(new_work).back();
    const auto add_job = [&] {
        ASSERT_TRUE(WaitFor([&] { return add.IsEnabled(); }));
        Choose(Find<wxChoice>(new_work), "regenerate thumbnail");
        Click(add);
        ASSERT_TRUE(WaitFor([&] { return jobs.GetCount() == 1 && FindControl(scheduled, "do all work").IsEnabled(); }));
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre("Jobs added!"));
    };
    add_job();
    Screenshot(window, "file_maintenance");
    Click(scheduled, "do all work");
    EXPECT_TRUE(WaitFor([&] { return jobs.GetCount() == 0; }));

    add_job();
    jobs.SelectAll();
    AnswerNextDialog("yes", "Clear all the selected");
    Click(scheduled, "clear");
    EXPECT_TRUE(WaitFor([&] { return jobs.GetCount() == 0; }));
}

TEST_F(FileStorage, ShowsLibraryStatistics) {
    client().ImportPicture(1);
    ChooseFromMenuBar(MenuName::HELP, {"library statistics"});
    ASSERT_TRUE(WaitFor([] { return FindTopLevelWindow("library statistics"); }));
    EXPECT_THAT(GetTexts(*FindTopLevelWindow("library statistics")), HasSubstr("Inbox: 1 file (100%)"));

    LibraryStats stats = context().db().Read(action::library_stats);
    stats["num_inbox"] = 5000;
    auto* panel = new ReviewLibraryStatistics(NewFrame(), stats);
    Show(panel);
    Screenshot(*panel, "library_statistics");
    EXPECT_EQ(Find<wxStaticBitmap>(*panel).GetBitmap().GetWidth(), 360);
}

}  // namespace

}  // namespace tarvel::client
