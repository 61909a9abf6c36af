#include <fstream>
#include <sys/stat.h>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <wx/listbox.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/jobs/DaemonHold.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/tags/ServiceKeysToTags.h"
#include "client/gui/manage/files/EditImportFolderPanel.h"
#include "client/gui/manage/files/FilenameTaggingOptionsPanel.h"
#include "client/gui/manage/files/LocalFileScanner.h"
#include "client/gui/manage/files/ReviewExportFilesPanel.h"
#include "client/gui/pages/sidebars/ManagementPanelImporter.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/MainMenuBar.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/TextAndPasteCtrl.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/tags/ListBoxTagsActiveSearchPredicates.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/export/ExportFolder.h"
#include "client/media/places/KnownPlace.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/Globals.h"
#include "foundation/files/reading/FileHashes.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/system/Paths.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/Tagging.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;
using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

// A base class, so that the folder outlives the client that watches it.
struct UserFolder {
    TemporaryFolder dir_;
};

class FilesInAndOut : protected UserFolder, public PagesTest {
protected:
    FilesInAndOut() {
        SetDatabaseFolder(folder_.path());
        ChangeLegacyOptions(context(), [this](LegacyOptions& options) {
            options.delete_to_recycle_bin = false;
            options.export_path = dir_.path().string();
        });
    }

    void Put(const std::string& name, const std::string& content) {
        fs::create_directories((dir_ / name).parent_path());
        std::ofstream(dir_ / name) << content;
    }

    wxWindow& OpenImportWindow(const std::string& final_text) {
        frame().ImportFiles({dir_.path()});
        wxWindow& window = *FindTopLevelWindow("importing files");
        EXPECT_TRUE(WaitFor([&] { return FindControl(window, "import now").IsEnabled(); }));
        EXPECT_THAT(GetTexts(window), HasSubstr(final_text));
        CheckLayout(window);
        return window;
    }

    MediaResultPtr GetMedia(const Hash& hash) { return context().db().Read(action::media_results, {hash}, true).at(0); }
    static void Select(wxListCtrl& list, long row) {
        list.SetItemState(row, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
    }

    // Its folders are looked at on a worker.
    static void ExpectMessageOnApply(wxDialog& dialog, const std::string& message) {
        Click(dialog, "apply");
        std::vector<std::string> boxes;
        EXPECT_TRUE(WaitFor([&] { return !(boxes = TakeMessageBoxes()).empty(); }));
        EXPECT_THAT(boxes, ElementsAre(HasSubstr(message)));
    }

    void Manage(const std::string& item) {
        ChooseFromMenuBar(MenuName::FILE, {"import and export folders", item});
        WaitForDialogs();
    }
};

TEST_F(FilesInAndOut, ADroppedFolderArrivesAndOnlyItsImportsAreDeleted) {
    Put("page 10.png", MakeTestPicture(1));
    Put("page 9.png", MakeTestPicture(2));
    Put("sub/\xff\xfe.png", MakeTestPicture(3));
    Put("sub/" + std::string(255, 'x'), MakeTestPicture(4));
    Put("empty.png", "");
    Put("page 9.json", "{}");
    Put("page 10.json", "{}");
    Put("Thumbs.db", "x");
    Put(".thumbnails/page 9.png", MakeTestPicture(6));
    Put("page 9.png.txt", "a tag");  // belongs to its picture and does not count
    Put("partial.png", MakeTestPicture(5));
    const std::ofstream still_writing(dir_ / "partial.png", std::ios::app);
    const std::ifstream only_reading(dir_ / "page 9.png");
    mkfifo((dir_ / "pipe").c_str(), 0600);
    fs::create_directory_symlink(dir_.path(), dir_ / "sub/loop");

    wxWindow& window = OpenImportWindow(
        "4/11 files parsed successfully, but 1 was empty and 1 was hidden and 3 had unsupported file types and 2 were "
        "inaccessible");
    EXPECT_THAT(GetTexts(window), HasSubstr("left out, for example: empty.png, page 9.json, partial.png"));
    auto& list = Find<ListCtrlBase>(window);
    EXPECT_TRUE(list.GetCellText(0, 1).EndsWith("page 9.png"));
    Select(list, 1);
    RunPostedCalls();
    AnswerNextDialog("yes", "Remove ");
    Click(window, "remove files");
    EXPECT_EQ("3", list.GetCellText(2, 0));

    Click(window, "delete original files after successful import");
    CheckLayout(window);
    Screenshot(window, "import_window");
    AnswerNextDialog("no", "The import window has 3 files that have not been imported.");
    EXPECT_FALSE(frame().Close());
    Click(window, "import now");
    WaitForText(frame(), "3 successful");
    ASSERT_TRUE(WaitFor([&] { return std::distance(fs::directory_iterator(dir_ / "sub"), {}) == 1; }));
    EXPECT_FALSE(fs::exists(dir_ / "page 9.png"));
    EXPECT_TRUE(fs::exists(dir_ / "page 10.png") && fs::exists(dir_ / "partial.png"));
    EXPECT_EQ(nullptr, FindTopLevelWindow("importing files"));
    Settle();
    CheckLayout(*frame().GetCurrentPage()->GetManagementPanel());
    Screenshot(frame(), "import_page");
}

TEST_F(FilesInAndOut, TheScannerPausesAndCancels) {
    Put("a.png", MakeTestPicture(1));
    auto scanner = std::make_shared<LocalFileScanner>(context().workers(), context().options());
    scanner->PausePlay();
    ASSERT_TRUE(scanner->AddPaths({dir_.path()}));
    auto update = scanner->TakeUpdate();
    EXPECT_TRUE(update.work_to_do && update.paused && !update.working);

    scanner->Cancel();
    fs::create_directory(dir_ / "nothing");
    ASSERT_TRUE(scanner->AddPaths({dir_ / "nothing"}));
    ASSERT_TRUE(WaitFor([&] { return !(update = scanner->TakeUpdate()).work_to_do; }));
    EXPECT_EQ("no files were found there.", update.counts.GetText());

    Put("b.txt", "text");
    Put("c.thumbnail", MakeTestPicture(1));
    ASSERT_TRUE(scanner->AddPaths({dir_ / "b.txt", dir_ / "c.thumbnail"}));
    ASSERT_TRUE(WaitFor([&] { return !(update = scanner->TakeUpdate()).work_to_do; }));
    EXPECT_EQ("none of the 2 files parsed successfully: 2 had unsupported file types.", update.counts.GetText());

    // What the user chose through a link is theirs to delete, so an import must not take it for a link that it found.
    const TemporaryFolder other;
    fs::create_directory_symlink(dir_.path(), other / "link");
    ASSERT_TRUE(scanner->AddPaths({other / "link/a.png"}));
    ASSERT_TRUE(WaitFor([&] { return !(update = scanner->TakeUpdate()).new_files.empty(); }));
    EXPECT_EQ(dir_ / "a.png", update.new_files.front().path);
}

TEST_F(FilesInAndOut, FileNamesBecomeTags) {
    AddParent(client(), "cat", "animal");
    Put("pets/tom.png", MakeTestPicture(1));
    Put("pets/tom.png.txt", "grey, wild\n");
    Put("pets/zed.png", MakeTestPicture(2));
    Put("pets/zed.png.txt", "caf\xe9");
    wxWindow& window = OpenImportWindow("2/2 files");

    OnNextDialog([&](wxDialog& dialog) {
        auto& list = Find<ListCtrlBase>(dialog);
        auto& simple = Find<FilenameTaggingSimplePage>(dialog);
        Click(simple, "try to load tags from neighbouring .txt files");
        Click(simple, "add filename? [namespace]");
        Click(simple, "add last directory? [namespace]");
        Select(list, 0);
        ASSERT_TRUE(WaitFor([&] { return FindAll<BetterButton>(simple).back()->IsEnabled(); }));
        simple.EnterSingleTags({"cat"});
        ASSERT_TRUE(WaitFor([&] { return list.GetCellText(0, 2) == "animal, cat, \"grey, wild\", pets, tom"; }));
        Screenshot(dialog, "filename_tagging");
        wxTextCtrl* tag_box = Find<AutoCompleteDropdownTagsWrite>(dialog).GetTextCtrl();
        tag_box->ChangeValue("mouse");
        AnswerNextDialog("no", "You have typed \"mouse\" but not entered it.");
        Click(dialog, "apply");
        tag_box->ChangeValue("");

        Find<FilenameTaggingOptionsPanel>(dialog).SetSelection(1);
        auto& advanced = Find<FilenameTaggingAdvancedPage>(dialog);
        auto& regex = Find<TextCtrl>(advanced);
        regex.SetValue("(");
        PressKey(regex, WXK_RETURN);
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("That regex would not compile!")));
        regex.SetValue("\\.(png)$");
        PressKey(regex, WXK_RETURN);
        FindAll<TextCtrl>(advanced).back()->SetValue("page");
        CheckLayout(dialog);
        Screenshot(dialog, "filename_tagging_advanced");
        AnswerNextDialog("no", "zed.png.txt is not UTF-8!");
        Click(dialog, "apply");
        WaitForDialogs();
        EXPECT_TRUE(dialog.IsModal());
        AnswerNextDialog("yes", "zed.png.txt is not UTF-8!");
        Click(dialog, "apply");
    });
    Click(window, "add tags based on filename");
    WaitForText(frame(), "2 successful");
    const Hash hash = GetSHA256(Bytes(MakeTestPicture(2)));
    EXPECT_TRUE(WaitFor(
        [&] { return GetMedia(hash)->GetTagsManager()->GetCurrent() == TagSet{"page:2", "pets", "png", "zed"}; }));
}

TEST_F(FilesInAndOut, TheURLPageDownloadsOnlyWebURLs) {
    TestSite site;
    const int post = site.AddPost({});
    RunCommand("new_url_downloader_page");
    WaitForText(frame(), "url downloader");
    auto& panel = Find<ManagementPanelImporter>(frame());
    panel.PendURL("/etc/passwd", {});
    panel.PendURL(site.GetFileURL(post), {});
    WaitForText(frame(), "1 successful");
    WaitForText(frame(), "1/1");
    Screenshot(frame(), "url_page");
}

TEST_F(FilesInAndOut, TheSimpleDownloaderOrdersItsJobs) {
    RunCommand("new_simple_downloader_page");
    WaitForText(frame(), "simple parsing urls");
    auto& panel = Find<ManagementPanelImporter>(frame());
    Click(panel, "pause/play queue");
    auto& input = Find<TextAndPasteCtrl>(panel);
    for (const char* url : {"http://127.0.0.1/a", "/a/path", "http://127.0.0.1/b"}) {
        input.SetValue(url);
        input.EnterText();
    }
    auto& jobs = Find<wxListBox>(panel);
    ASSERT_EQ(2u, jobs.GetCount());
    jobs.SetSelection(1);
    Click(panel, "↑");
    EXPECT_EQ(0, jobs.GetSelection());
    WaitUntilPainted(panel);
    Screenshot(frame(), "simple_downloader_page");
    Click(panel, "X");
    EXPECT_EQ("all files linked by images in page: http://127.0.0.1/a", jobs.GetString(0));

    auto add = [&](int page) {
        input.SetValue(fmt::format("http://127.0.0.1/{}", page));
        input.EnterText();
        WaitUntilPainted(panel);
    };
    for (int page = 1; page < 20; ++page) add(page);
    jobs.EnsureVisible(19);
    WaitUntilPainted(panel);
    const int top = jobs.GetTopItem();
    EXPECT_GT(top, 0);
    add(20);
    EXPECT_EQ(21u, jobs.GetCount());
    EXPECT_EQ(top, jobs.GetTopItem()) << "the list scrolls away from what its user looks at";
}

TEST_F(FilesInAndOut, TheSimpleDownloaderOffersANewFormula) {
    RunCommand("new_simple_downloader_page");
    WaitForText(frame(), "simple parsing urls");
    auto& panel = Find<ManagementPanelImporter>(frame());
    ChooseFromNextMenu({"edit formulae"});
    OnNextDialog([](wxDialog& list) {
        OnNextDialog([](wxDialog& entry) {
            Find<wxTextCtrl>(entry).SetValue("mine");
            Click(entry, "ok");
        });
        AnswerNextDialog("apply", "edit formula");
        Click(list, "add");
        Screenshot(list, "simple_downloader_formulae");
        Click(list, "apply");
    });
    Click(*FindAll<MenuBitmapButton>(panel).back());
    Choose(*FindAll<wxChoice>(*Find<wxListBox>(panel).GetParent()).back(), "mine");
    EXPECT_EQ("mine", context().options().GetString("favourite_simple_downloader_formula"));
}

TEST_F(FilesInAndOut, AnImportFolderIsCheckedAndStoredOnceTheDaemonRests) {
    TG::import_folders_running = true;
    ChooseFromMenuBar(MenuName::FILE, {"import and export folders", "manage import folders"});
    ASSERT_TRUE(WaitFor([&] { return Contains(client().TakePopups(), "Waiting for import folders to finish."); }));

    OnNextDialog([&](wxDialog& list) {
        OnNextDialog([&](wxDialog& dialog) {
            Screenshot(dialog, "import_folder");
            auto expect_message = [&](const fs::path& path, const std::string& message) {
                Find<PathCtrl>(dialog).SetValue(path);
                ExpectMessageOnApply(dialog, message);
            };
            expect_message({}, "You must enter a path to import from!");
            expect_message(folder_.path(), "includes your install or database directory!");
            expect_message(folder_ / "client_files/f00", "file storage");
            context().options().SetNoneableString("backup_path", (dir_ / "backup").string());
            fs::create_directory(dir_ / "backup");
            expect_message(dir_.path(), "your backup!");
            context().options().SetNoneableString("backup_path", std::nullopt);
            Choose(Find<wxChoice>(dialog, 3), "move the file");
            expect_message(dir_.path(), "your failed file move location!");

            OnNextDialog([](wxDialog& tagging) {
                Screenshot(tagging, "import_folder_tagging");
                Click(tagging, "apply");
            });
            Click(dialog, "add");
            Click(dialog, "add");
            EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("You already have an entry")));

            Find<PathCtrl>(dialog, 4).SetValue(dir_ / "failed");
            expect_message(dir_.path(), "--does not exist!");
        });
        Click(list, "add");
        Screenshot(list, "import_folders");
        Click(list, "apply");
    });
    TG::import_folders_running = false;
    WaitForDialogs();

    ChooseFromMenuBar(MenuName::FILE, {"import and export folders", "check import folder now", "import folder"});
    ImportFolder::Settings stored;
    ASSERT_TRUE(WaitFor([&] {
        auto folders = context().db().Read(action::serialisable_named, SERIALISABLE_TYPE_IMPORT_FOLDER, std::nullopt,
                                           std::nullopt);
        stored = ExpectSerialisable<ImportFolder>(folders.at(0))->ToTuple();
        return !stored.path.empty();
    }));
    EXPECT_EQ(dir_ / "failed", stored.action_locations[STATUS_ERROR]);
    EXPECT_EQ(1u, stored.tag_service_keys_to_filename_tagging_options.size());
}

TEST_F(FilesInAndOut, ACheckThatIsWantedWhileTheFolderRunsIsNotLost) {
    ImportFolder folder("watched", dir_.path());
    ImportFolder::Settings settings = folder.ToTuple();
    settings.check_regularly = false;
    folder.SetTuple(settings);
    TG::import_folders_running = true;
    RunCommand("check_all_import_folders");
    ASSERT_TRUE(WaitFor([&] { return Contains(client().TakePopups(), "Waiting for import folders to finish."); }));
    context().db().WriteSynchronous(action::write_serialisable,
                                    StoredObject::From(folder));  // as a run does at its end
    Put("a.png", MakeTestPicture(1));
    TG::import_folders_running = false;
    const Hash hash = GetSHA256(Bytes(MakeTestPicture(1)));
    EXPECT_TRUE(
        WaitFor([&] { return !context().db().Read(action::filter_hashes, {hash}, LOCAL_FILE_SERVICE_KEY).empty(); }));
}

TEST_F(FilesInAndOut, OnlyWhoNamesAPausedFolderLetsItGoOn) {
    for (const char* name : {"asleep", "awake"}) {
        Put(std::string(name) + "/a.png", MakeTestPicture(name == std::string("awake")));
        ImportFolder folder(name, dir_ / name);
        ImportFolder::Settings settings = folder.ToTuple();
        settings.paused = name == std::string("asleep");
        settings.check_regularly = false;
        folder.SetTuple(settings);
        context().db().WriteSynchronous(action::write_serialisable, StoredObject::From(folder));
    }
    const auto has_picture = [&](int number) {
        const Hash hash = GetSHA256(Bytes(MakeTestPicture(number)));
        return !context().db().Read(action::filter_hashes, {hash}, LOCAL_FILE_SERVICE_KEY).empty();
    };
    // The folders take their turn by name, so the paused one would be first.
    RunCommand("check_all_import_folders");
    EXPECT_TRUE(WaitFor([&] { return has_picture(1); }));
    EXPECT_FALSE(has_picture(0));
    EXPECT_THAT(client().TakePopups(), testing::Contains(HasSubstr("by its name in the 'file' menu.\nasleep")));

    ChooseFromMenuBar(MenuName::FILE, {"import and export folders", "check import folder now", "asleep"});
    EXPECT_TRUE(WaitFor([&] { return has_picture(0); }));
}

TEST_F(FilesInAndOut, ANewExportFolderFillsItself) {
    const Hash hash = client().ImportPicture(1);
    AddTag(client(), "cat", {hash});
    Put("mine", "x");
    Put("holiday/mine", "x");
    OnNextDialog([&](wxDialog& list) {
        OnNextDialog([&](wxDialog& dialog) {
            Choose(Find<wxChoice>(dialog), "synchronise");
            Find<PathCtrl>(dialog).SetValue(folder_.path());
            ExpectMessageOnApply(dialog, "cannot synchronise");
            Find<PathCtrl>(dialog).SetValue(dir_.path());
            Find<ListBoxTagsActiveSearchPredicates>(dialog).EnterPredicates({Predicate(PREDICATE_TYPE_TAG, "cat")});
            WaitUntilPainted(dialog);
            Screenshot(dialog, "export_folder");
            for (const char* answer : {"go back", "delete or replace"}) {
                OnNextDialog([&](wxDialog& question) {
                    EXPECT_THAT(GetTexts(question), HasSubstr("delete or replace 2 files that are there now"));
                    Screenshot(question, "export_folder_question");
                    Click(question, answer);
                });
                EXPECT_TRUE(WaitFor([&] { return Find<PathCtrl>(dialog).IsEnabled(); }));
                Click(dialog, "apply");
                WaitForDialogs();
            }
            EXPECT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
        });
        Click(list, "add");
        OnNextDialog([&](wxDialog& dialog) {
            Choose(Find<wxChoice>(dialog), "synchronise");
            Find<PathCtrl>(dialog).SetValue(dir_ / "holiday");
            ExpectMessageOnApply(dialog, "of the export folder \"export folder\"");
            AnswerNextDialog("yes", "You have uncommitted changes");
            Click(dialog, "cancel");
        });
        Click(list, "add");
        EXPECT_EQ("cat", Find<ListCtrlBase>(list).GetCellText(0, 3));
        EXPECT_EQ("15 minutes", Find<ListCtrlBase>(list).GetCellText(0, 5));
        Screenshot(list, "export_folders");
        Click(list, "apply");
    });
    Manage("manage export folders");
    const fs::path exported = dir_ / context().files().GetFilePath(hash).filename();
    EXPECT_TRUE(WaitFor([&] { return fs::exists(exported) && !fs::exists(dir_ / "mine"); }));
}

TEST_F(FilesInAndOut, NoImportFolderLiesInASynchronisedFolder) {
    const auto expect_message = [&](const char* item, const char* button, const fs::path& path, const char* message) {
        OnNextDialog([&](wxDialog& list) {
            OnNextDialog([&](wxDialog& dialog) {
                if (item == std::string("manage export folders")) Choose(Find<wxChoice>(dialog), "synchronise");
                Find<PathCtrl>(dialog).SetValue(path);
                ExpectMessageOnApply(dialog, message);
                AnswerNextDialog("yes", "You have uncommitted changes");
                Click(dialog, "cancel");
            });
            if (button == std::string("edit")) {
                Find<ListCtrlBase>(list).SetItemState(0, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
            }
            Click(list, button);
            Click(list, "cancel");
        });
        Manage(item);
    };
    fs::create_directories(dir_ / "new");
    fs::create_directories(dir_ / "out");
    ImportFolder import("watched", dir_ / "new");
    ImportFolder::Settings settings = import.ToTuple();
    settings.paused = true;  // as an error does
    import.SetTuple(settings);
    context().db().WriteSynchronous(action::write_serialisable, StoredObject::From(import));
    expect_message("manage export folders", "add", dir_.path(), "of the import folder \"watched\"");

    const ExportFolder mirror(
        "mirror", {.path = dir_ / "out", .export_type = EXPORT_FOLDER_TYPE_SYNCHRONISE, .run_regularly = false});
    context().db().WriteSynchronous(action::write_serialisable, StoredObject::From(mirror));
    expect_message("manage import folders", "edit", dir_ / "out", "of the export folder \"mirror\"");
}

TEST_F(FilesInAndOut, AnExportFolderOnADriveThatWasAwayAsksAboutWhatIsThere) {
    const Hash hash = client().ImportPicture(1);
    OnNextDialog([&](wxDialog& list) {
        OnNextDialog([&](wxDialog& dialog) {
            Choose(Find<wxChoice>(dialog), "synchronise");
            Find<PathCtrl>(dialog).SetValue(dir_ / "drive");
            Find<CheckBox>(dialog, 2).SetValue(true);   // paused
            Find<CheckBox>(dialog, 3).SetValue(false);  // run on dialog ok
            Click(dialog, "apply");
            EXPECT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
        });
        Click(list, "add");
        Click(list, "apply");
    });
    Manage("manage export folders");
    Put("drive/mine", "x");
    const auto run = [&] {
        EXPECT_TRUE(WaitFor([] { return !DaemonHold::IsHeld(DaemonHold::EXPORT_FOLDERS); }));
        auto folders = context().db().Read(action::serialisable_named, SERIALISABLE_TYPE_EXPORT_FOLDER, std::nullopt,
                                           std::nullopt);
        const auto folder = ExpectSerialisable<ExportFolder>(folders.at(0));
        folder->RunNow();
        folder->DoWork({context().db(), context().files(), context().options(), context().legacy_options()});
        Settle();
        return !folder->ToTuple().run_now;  // it waits
    };
    EXPECT_FALSE(run());
    EXPECT_THAT(client().TakePopups(), testing::Contains(HasSubstr("or another in its place?")));

    for (const char* button : {"cancel", "apply"}) {
        const bool is_applied = button == std::string("apply");
        OnNextDialog([&](wxDialog& list) {
            OnNextDialog([&](wxDialog& dialog) {
                Find<CheckBox>(dialog, 2).SetValue(false);
                AnswerNextDialog("delete or replace", "drive/mine");
                Click(dialog, "apply");
                EXPECT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
            });
            Find<ListCtrlBase>(list).SetItemState(0, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
            Click(list, "edit");
            if (!is_applied) AnswerNextDialog("yes", "You have uncommitted changes");
            Click(list, button);
        });
        Manage("manage export folders");
        EXPECT_EQ(is_applied, run()) << button;
        EXPECT_EQ(!is_applied, fs::exists(dir_ / "drive/mine")) << button;
        EXPECT_EQ(is_applied, fs::exists(dir_ / "drive" / context().files().GetFilePath(hash).filename())) << button;
        client().TakeErrors();
    }
}

TEST_F(FilesInAndOut, AnExportFolderThatDeletesFromTheClientIsMarked) {
    const fs::path out = dir_ / "new/out";
    for (const bool is_new : {true, false}) {
        OnNextDialog([&](wxDialog& list) {
            OnNextDialog([&](wxDialog& dialog) {
                Find<PathCtrl>(dialog).SetValue(out);
                Find<CheckBox>(dialog, 0).SetValue(true);
                if (is_new) AnswerNextDialog("create it", "does not exist");
                AnswerNextDialog("yes", "absolutely sure this is what you want?  The query to export is empty");
                Click(dialog, "apply");
                EXPECT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
            });
            if (!is_new) Find<ListCtrlBase>(list).SetItemState(0, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
            Click(list, is_new ? "add" : "edit");
            Click(list, "apply");
        });
        Manage("manage export folders");
        EXPECT_TRUE(fs::remove(out / KnownPlace::MARKER_NAME)) << is_new;
    }
}

TEST_F(FilesInAndOut, TheExportWindowAsksBeforeItReplacesFiles) {
    const Hash hash = client().ImportPicture(1);
    auto& panel =
        *ShowInFrame<ReviewExportFilesPanel>(main_frame(), "export files", context(), std::vector{GetMedia(hash)});
    const fs::path path = FromWx(Find<ListCtrlBase>(panel).GetCellText(0, 2));
    const fs::path second = dir_ / (path.stem().string() + " (1)" + path.extension().string());
    Put(path.filename(), "mine");
    // "done!" stands on the button for a moment only.
    const auto wait_for_end = [&export_button = FindControl(panel, "export")] {
        EXPECT_TRUE(WaitFor([&] { return export_button.IsEnabled(); }));
    };

    CancelNextDialog("already exists");
    Click(panel, "export");
    wait_for_end();
    EXPECT_FALSE(fs::exists(second));

    OnNextDialog([](wxDialog& question) {
        CheckLayout(question);
        Screenshot(question, "export_question");
        Click(question, "keep both");
    });
    Click(panel, "export");
    wait_for_end();
    EXPECT_EQ(4u, fs::file_size(path));
    EXPECT_EQ(hash, GetHashFromPath(second));

    AnswerNextDialog("replace");
    Click(panel, "export");
    wait_for_end();
    EXPECT_EQ(hash, GetHashFromPath(path));
}

TEST_F(FilesInAndOut, TheExportWindowWritesWhatItShows) {
    const std::vector files = {GetMedia(client().ImportPicture(1)), GetMedia(client().ImportPicture(2))};
    AddTag(client(), "title:name", {files[0]->GetHash(), files[1]->GetHash()});
    auto& panel = *ShowInFrame<ReviewExportFilesPanel>(main_frame(), "export files", context(), files);
    const auto get_shown = [&] { return fs::path(FromWx(Find<ListCtrlBase>(panel).GetCellText(0, 2))); };
    const fs::path first_shown = get_shown();
    auto& folder = Find<TextCtrl>(panel);
    folder.SetValue((dir_ / "typed").string());
    EXPECT_EQ(get_shown(), first_shown) << "the names of many files take too long for each letter";
    EXPECT_TRUE(WaitFor([&] { return get_shown().parent_path() == dir_ / "typed"; }));
    folder.SetValue(first_shown.parent_path().string());

    auto& phrase = Find<TextCtrl>(panel, 1);
    phrase.SetValue("[title");
    Click(panel, "export");
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("Could not parse that phrase")));

    phrase.SetValue("[title]");
    Click(panel, "update");
    const fs::path second = FromWx(Find<ListCtrlBase>(panel).GetCellText(1, 2));
    EXPECT_EQ("name (1)", second.stem());
    OnNextDialog([](wxDialog& dialog) {
        Find<wxCheckListBox>(dialog).Check(0);
        Click(dialog, "apply");
    });
    Click(panel, "export tags to .txt files?");
    Click(panel, "delete files from client after export?");
    CheckLayout(*GetTLP(&panel));
    Screenshot(*GetTLP(&panel), "export_window");

    wxControl& export_button = FindControl(panel, "export");
    AnswerNextDialog("yes", "THE FILES WILL BE DELETED FROM THE CLIENT AFTERWARDS");
    Click(export_button);
    EXPECT_TRUE(WaitFor([&] { return export_button.IsEnabled(); }));
    EXPECT_TRUE(fs::exists(second) && fs::exists(second.string() + ".txt"));
    EXPECT_TRUE(context().db().Read(action::filter_hashes, {files[1]->GetHash()}, LOCAL_FILE_SERVICE_KEY).empty());
    EXPECT_EQ("[title]", context().options().GetString("export_phrase"));
}

TEST_F(FilesInAndOut, TheExportWindowNamesFilesByTheirLatestTags) {
    std::vector<MediaResultPtr> files;
    for (int picture = 1; picture <= 3; ++picture) files.push_back(GetMedia(client().ImportPicture(picture)));
    AddTag(client(), "title:name", {files[0]->GetHash(), files[1]->GetHash()});
    auto& panel = *ShowInFrame<ReviewExportFilesPanel>(main_frame(), "export files", context(), files);
    auto& list = Find<ListCtrlBase>(panel);
    const auto get_name = [&](long row) { return fs::path(FromWx(list.GetCellText(row, 2))).stem().string(); };
    Find<TextCtrl>(panel, 1).SetValue("[title]");
    Click(panel, "update");
    EXPECT_EQ(files[2]->GetHash().ToHex(), get_name(2));

    Select(list, 0);
    AnswerNextDialog("yes", "Remove ");
    PressKey(list, WXK_DELETE);
    WaitForDialogs();
    AddTag(client(), "title:late", {files[2]->GetHash()});
    Click(panel, "update");
    EXPECT_EQ("name (1)", get_name(0)) << "it may have been exported already";
    EXPECT_EQ("late", get_name(1));
}

}  // namespace
}  // namespace tarvel::client
