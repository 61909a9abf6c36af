#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include "client/controller/Controller.h"
#include "client/controller/sessions/CreateManagementController.h"
#include "client/controller/sessions/SessionStore.h"
#include "client/core/Topics.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/jobs/JobKey.h"
#include "client/downloader/importers/FilesOfRun.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "client/gui/pages/viewer/CanvasFrame.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/SessionKeeper.h"
#include "client/gui/widgets/dialogs/PopupMessageManager.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "client/gui/widgets/windows/Frames.h"
#include "client/media/UndoManager.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/runtime/database/Sqlite.h"
#include "tests/support/gui/PagesTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

struct : Clock {
    double Uptime() const override { return Clock::Uptime() + 500; }
} later;  // static, as another thread may be asking it for the time when a test ends

class FrameGUITest : public PagesTest {
protected:
    void BecomeIdleSoon() {
        client().controller().legacy_options().Update([](const auto& old) {
            auto changed = std::make_shared<LegacyOptions>(*old);
            changed->idle_period = 300;
            changed->idle_mouse_period = std::nullopt;
            changed->idle_cpu_max = -1;  // always busy, so that no other maintenance begins
            return changed;
        });
    }
    PopupMessageManager& popups() { return frame().message_manager(); }
    JobKeyPtr Publish(const std::string& text, JobKeyOptions options = {}) {
        auto job_key = std::make_shared<JobKey>(options);
        job_key->SetVariable(popup_text_1, text);
        context().publisher().pub(topic::message, job_key);
        return job_key;
    }
    PopupMessage& WaitForPopup(const JobKeyPtr& job_key) {
        PopupMessage* found = nullptr;
        auto find = [&] {
            for (PopupMessage* popup : FindAll<PopupMessage>(popups())) {
                if (popup->GetJobKey() == job_key) found = popup;
            }
            return found != nullptr;
        };
        if (!WaitFor(find)) throw std::runtime_error("The popup did not appear.");
        return *found;
    }
    void PublishImport() {
        context().publisher().pub(topic::new_hdd_import,
                                  std::make_shared<const HDDImportRequest>(HDDImportRequest{
                                      {folder_ / "a.png"}, std::make_shared<const FileImportOptions>()}));
    }
    std::string GetBarLabels() {
        std::string labels;
        for (size_t i = 0; i < frame().GetMenuBar()->GetMenuCount(); ++i) {
            labels += frame().GetMenuBar()->GetMenuLabelText(i).utf8_string() + ";";
        }
        return labels;
    }
    void WaitForBar(const std::string& part) {
        EXPECT_TRUE(WaitFor([&] { return GetBarLabels().find(part) != std::string::npos; })) << GetBarLabels();
    }
};

TEST_F(FrameGUITest, TenPopupsShowAndTheRestWait) {
    Activate(frame());
    std::vector<JobKeyPtr> job_keys;
    for (int i = 0; i < 11; ++i) job_keys.push_back(Publish(fmt::format("message {}\nof\nfour\nlines", i)));
    const JobKeyPtr job = Publish("a job", {.cancellable = true});
    WaitForText(popups(), "12 messages");
    EXPECT_EQ(FindAll<PopupMessage>(popups()).size(), 10u);
    ASSERT_TRUE(WaitFor([&] { return popups().IsShown(); }));
    CheckLayout(popups());
    EXPECT_TRUE(frame().GetScreenRect().Contains(popups().GetScreenRect()));
    // They do not all fit, but the newest is in view.
    const auto is_in_view = [&](const JobKeyPtr& job_key) {
        const PopupMessage& popup = WaitForPopup(job_key);
        return wxRect(popup.GetParent()->GetClientSize()).Contains(popup.GetRect());
    };
    EXPECT_TRUE(is_in_view(job_keys[9]));
    EXPECT_FALSE(is_in_view(job_keys[0]));
    Screenshot("many popups");

    job_keys[0]->Delete();
    SendMouseEvent(WaitForPopup(job_keys[10]), wxEVT_RIGHT_DOWN);
    SendMouseEvent(WaitForPopup(job), wxEVT_RIGHT_DOWN);
    WaitForText(popups(), "10 messages");
    Click(popups(), "dismiss all");
    WaitForText(popups(), "1 message\n");

    Click(WaitForPopup(job), "stop");
    EXPECT_TRUE(job->IsCancelled());
    job->Delete();
    EXPECT_TRUE(WaitFor([&] { return !popups().IsShown(); }));
}

TEST_F(FrameGUITest, DismissingAllKeepsTheTextsThatWait) {
    Activate(frame());
    for (int i = 0; i < 10; ++i) Publish(fmt::format("message {}", i));
    const auto files = std::make_shared<JobKey>();
    files->SetVariable(popup_files_mergable, true);
    files->SetVariable(popup_files, {{}, "new files"});
    context().publisher().pub(topic::message, files);
    const JobKeyPtr unseen = Publish("The query appears to be dead!");
    WaitForText(popups(), "12 messages");
    Click(popups(), "dismiss all");
    WaitForText(popups(), "1 message\n");
    WaitForPopup(unseen);
}

TEST_F(FrameGUITest, ShowsWhatTheDatabaseReportedBeforeItExisted) {
    client_.reset();
    Sqlite database((folder_ / "client.db").string());
    database.Execute("UPDATE services SET dictionary_string = 'damaged' WHERE name = 'my tags';");
    database.Execute("DELETE FROM client_files_locations WHERE prefix = 'f00';");
    client_.emplace(folder_.path());
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("some entries were missing")));
    Activate(frame());
    WaitForText(popups(), "The settings of the service \"my tags\" were damaged!");
}

// As when the client has much to do at its start, and hears late that its first popup has appeared.
TEST_F(FrameGUITest, PopupsThatWereHiddenAtOnceCanShowAgain) {
    Settle();
    popups().DismissAll();  // or they show when the main window becomes active
    ASSERT_TRUE(WaitFor([&] { return FindAll<PopupMessage>(popups()).empty() && !popups().IsShown(); }));
    popups().ShowWithoutActivating();
    GdkWindow* window = gtk_widget_get_window(popups().GetHandle());
    const auto has_appeared = [&] {
        XWindowAttributes state;
        XGetWindowAttributes(GDK_WINDOW_XDISPLAY(window), GDK_WINDOW_XID(window), &state);
        return state.map_state == IsViewable;
    };
    for (int i = 0; i < 30'000 && !has_appeared(); ++i) wxMilliSleep(1);  // handles no events, unlike WaitFor
    popups().Hide();
    while (gtk_events_pending()) gtk_main_iteration();
    // A message of the client's start may only come now, and shows them rightly.
    EXPECT_TRUE(!popups().IsShown() || !FindAll<PopupMessage>(popups()).empty());
}

TEST_F(FrameGUITest, APopupFollowsItsJobKey) {
    const JobKeyPtr job = Publish("working", {.pausable = true});
    std::string long_text;
    for (int i = 0; i < 1000; ++i) long_text += "é ";
    job->SetVariable(popup_text_2, long_text + "end");
    job->SetVariable(popup_gauge_1, {5, 8});
    job->SetVariable(popup_clipboard, {"copy it", "copied"});
    job->SetVariable(popup_yes_no_question, "Go on?");
    PopupMessage& popup = WaitForPopup(job);
    EXPECT_THAT(GetTexts(popup),
                testing::AllOf(HasSubstr("too long to display"), HasSubstr("é é"), Not(HasSubstr("end"))));

    Click(popup, "pause/play");
    EXPECT_EQ(GetTexts(popup), "paused\ncopy it\n");
    EXPECT_TRUE(FindAll<wxGauge>(popup).empty());
    Click(popup, "copy it");
    Settle();
    EXPECT_EQ(GetClipboardText(), "copied");

    Click(popup, "pause/play");
    Click(popup, "no");
    EXPECT_EQ(job->GetIfHasVariable(popup_yes_no_answer), false);
    EXPECT_TRUE(job->IsDeleted());
}

TEST_F(FrameGUITest, WhoeverAsksLearnsThatAQuestionWasDismissed) {
    const auto ask = [&](const char* text) {
        const JobKeyPtr job = Publish(text);
        job->SetVariable(popup_yes_no_question, "Go on?");
        return job;
    };
    const JobKeyPtr first = ask("one"), second = ask("two");
    SendMouseEvent(WaitForPopup(first), wxEVT_RIGHT_DOWN);
    EXPECT_TRUE(first->IsDeleted());
    WaitForPopup(second);
    Click(popups(), "dismiss all");
    EXPECT_TRUE(second->IsDeleted());
}

TEST_F(FrameGUITest, APopupNeverTakesTheKeysOfAWindowThatCloses) {
    Activate(frame());
    popups().DismissAll();
    ASSERT_TRUE(WaitFor([&] { return !popups().IsShown(); }));
    auto* window = new Frame(&frame(), "above the main window", true);
    auto* text = new wxTextCtrl(window, wxID_ANY);
    window->Show();
    Activate(*window);
    text->SetFocus();
    WaitForPopup(Publish("news"));
    WaitUntilPainted(popups());
    window->Close();
    EXPECT_TRUE(WaitFor([&] { return frame().IsActive() && wxWindow::FindFocus(); }, 5));
}

TEST_F(FrameGUITest, FilePopupsOfOneNameMerge) {
    const Hash a = client().ImportPicture(1), b = client().ImportPicture(2);
    for (const FilesButton& files : {FilesButton{{a}, "cats"}, {{a}, "dogs"}, {{a, b}, "cats"}}) {
        auto job_key = std::make_shared<JobKey>();
        job_key->SetVariable(popup_files, files);
        job_key->SetVariable(popup_files_mergable, true);
        context().publisher().pub(topic::message, job_key);
    }
    WaitForText(popups(), "cats - show 2 files\ndogs - show 1 file\n");
    Click(popups(), "cats - show 2 files");
    EXPECT_TRUE(WaitFor([&] { return DescribeTabs() == "files, cats*"; }));
}

TEST_F(FrameGUITest, AMessageThatComesAgainIsShownOnce) {
    for (const char* error : {"the disk is read-only", "the disk is full", "the disk is read-only"}) {
        ShowText("A daemon encountered an exception:");
        ShowException(std::make_exception_ptr(TarvelException(error)));
    }
    WaitForText(popups(), "the disk is full");
    EXPECT_EQ(client().TakeErrors().size(), 3u);
    const std::string texts = GetTexts(popups());
    for (const char* text : {"daemon", "read-only"}) EXPECT_EQ(texts.find(text), texts.rfind(text)) << texts;
}

TEST_F(FrameGUITest, AModalMessageStaysUntilItsJobIsOver) {
    auto job = std::make_shared<JobKey>();
    job->SetVariable(popup_text_1, "vacuuming");
    OnNextDialog([&](wxDialog& dialog) {
        EXPECT_EQ(GetTexts(dialog), "important job\nvacuuming\n");
        dialog.Close();
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("this job cannot be cancelled")));
        WaitForPopup(Publish("topics still flow"));
        job->Finish();
    });
    context().publisher().pub(topic::modal_message, job);
    WaitForPopup(job);

    job = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job->SetVariable(popup_text_1, "analysing");
    OnNextDialog([&](wxDialog& dialog) {
        AnswerNextDialog("no", "Cancel/stop job?");
        Click(dialog, "close");
        EXPECT_FALSE(job->IsCancelled());
        AnswerNextDialog("yes");
        Click(dialog, "close");
    });
    frame().AddModalMessage(job);
    EXPECT_TRUE(job->IsCancelled());
}

TEST_F(FrameGUITest, TheWindowOfMaintenanceNeitherBringsTheUserBackNorHidesAFilm) {
    Controller& controller = client().controller();
    BecomeIdleSoon();
    auto* viewer = new CanvasFrame(&frame(), context());
    const ScopedClock scoped(later);
    EXPECT_TRUE(controller.CurrentlyIdle());

    auto job = std::make_shared<JobKey>();
    OnNextDialog([&](wxDialog&) {
        EXPECT_TRUE(controller.CurrentlyIdle());
        job->Finish();
    });
    frame().AddModalMessage(job);

    viewer->Show();
    job = std::make_shared<JobKey>();
    OnNextDialog([&](wxDialog&) {
        EXPECT_FALSE(viewer->IsShown());
        job->Finish();
    });
    frame().AddModalMessage(job);
    EXPECT_FALSE(job->IsDone());
    EXPECT_TRUE(viewer->IsShown());
    viewer->Hide();
    EXPECT_TRUE(WaitFor([&] { return job->IsDone(); }));
    viewer->Destroy();

    AnswerNextDialog("yes");
    EXPECT_TRUE(Confirm(&frame(), "Go on?"));
    EXPECT_FALSE(controller.CurrentlyIdle());
}

TEST_F(FrameGUITest, IdleMaintenanceDoesNotHoldUpTheExit) {
    BecomeIdleSoon();
    const ScopedClock scoped(later);
    EXPECT_TRUE(client().controller().CurrentlyIdle());
    EXPECT_TRUE(frame().PrepareToClose());
    EXPECT_FALSE(client().controller().CurrentlyIdle());
}

// The toolkit may give such a popup GTK's grab for good, and then no other window gets clicks or keys.
TEST_F(FrameGUITest, APopupThatFirstComesUnderADialogGrabsNothing) {
    auto* manager = new PopupMessageManager(&frame(), context());
    OnNextDialog([&](wxDialog& dialog) {
        const auto job = std::make_shared<JobKey>();
        job->SetVariable(popup_traceback, "an error");
        manager->AddMessage(job);
        ASSERT_TRUE(WaitFor([&] { return manager->IsShown(); }));
        EXPECT_EQ(gtk_grab_get_current(), dialog.GetHandle());
        Click(dialog, "yes");
    });
    EXPECT_TRUE(Confirm(&frame(), "Go on?"));
    EXPECT_EQ(gtk_grab_get_current(), nullptr);
    manager->CleanBeforeDestroy();
    manager->Destroy();
}

TEST_F(FrameGUITest, UndoAndPendingAreInTheBarOnlyWithContent) {
    WaitForBar("file;pages;database;network;services;help;");
    const ServiceKey key("repository");
    auto services = context().services().GetServices();
    services.push_back(GenerateService(key, TAG_REPOSITORY, "shared & tags"));
    client().controller().SetServices(services);
    const Hash hash = client().ImportPicture(1);
    auto pend = [&](const char* tag) {
        context().WriteContentUpdates(
            {{key, {ContentUpdate(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_PEND, MappingRow{tag, {hash}})}}});
    };
    pend("blue");
    WaitForBar("file;undo;pages;database;pending (1);network;");
    {
        TG::currently_uploading_pending = true;
        ScopeExit done([] { TG::currently_uploading_pending = false; });
        pend("red");
        WaitForBar("pending (2)");
        EXPECT_FALSE(frame().GetMenuBar()->IsEnabledTop(4));
    }
    RunCommand("undo");
    AnswerNextDialog("yes", "delete the pending data for shared & tags?");
    ChooseFromMenuBar(MenuName::PENDING, {"shared & tags: 1 tag data to upload", "forget"});
    WaitForBar("database;network;");
}

TEST_F(FrameGUITest, TheWindowWorksWhileTheDatabaseIsBusy) {
    const Hash hash = client().ImportPicture(1);
    context().WriteContentUpdates({{COMBINED_LOCAL_FILE_SERVICE_KEY,
                                    {ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, std::set{hash})}}});
    Page* first = frame().GetCurrentPage();
    Page* loading = nullptr;
    {
        DatabaseHold hold(context());
        for (const Topic<>* topic :
             {&topic::undo, &topic::notify_new_services_data, &topic::notify_new_tag_censorship,
              &topic::refresh_local_booru_shares, &topic::notify_new_pending, &topic::notify_new_options}) {
            context().publisher().pub(*topic);
        }
        frame().session_keeper().SaveLastSession();
        loading = notebook().PresentImportedFilesToPage({hash}, "loading");
        notebook().ShowPage(loading);
        WaitUntilPainted(frame());
        notebook().ShowPage(first);
        ChooseFromMenuBar(MenuName::PAGES, {"new search page", "trash"});
        const JobKeyPtr job = Publish("a job", {.cancellable = true});
        job->SetVariable(popup_text_1, "further");
        WaitForText(WaitForPopup(job), "further");
        Click(WaitForPopup(job), "stop");
        EXPECT_TRUE(job->IsCancelled());
        EXPECT_EQ(DescribeTabs(), "files, loading, files*");
        EXPECT_TRUE(WaitFor([&] { return frame().GetStatusBar()->GetStatusText(5) == "db read locked"; }));
    }
    EXPECT_TRUE(
        WaitFor([&] { return loading->IsInitialised() && context().undo_manager().GetUndoRedoStrings().second; }));
}

TEST_F(FrameGUITest, PagesThatWaitForAMinimisedWindowOutliveTheClient) {
    const Hash a = client().ImportPicture(1), b = client().ImportPicture(2);
    frame().Iconize();
    ASSERT_TRUE(WaitFor([&] { return frame().IsIconized(); }));
    context().publisher().pub(topic::imported_files_to_page, {a}, "new");
    context().publisher().pub(topic::imported_files_to_page, {a, b}, "new");
    PublishImport();
    Settle();
    EXPECT_TRUE(WaitFor([&] {  // a worker prepares the import first
        frame().session_keeper().SaveLastSession();
        return frame().sessions().GetCatalogue()->names.contains(LAST_SESSION_NAME) &&
               frame().sessions().Load(LAST_SESSION_NAME).size() == 3;
    })) << "a power cut would lose them";
    Restart();
    EXPECT_EQ(DescribeTabs(), "files*, import, new");
    EXPECT_THAT(notebook().GetMediaPages().back()->GetHashes(), ElementsAre(a, b));
}

TEST_F(FrameGUITest, TheFilesOfARunThatTheExitEndsReachTheirPage) {
    const Hash a = client().ImportPicture(1), b = client().ImportPicture(2);
    NewPage("open", {a});
    FilesOfRun subscription("open", false, true), folder("closed", true, true), other_folder("popup", true, false);
    for (FilesOfRun* run : {&subscription, &folder, &other_folder}) {
        for (const Hash& hash : {a, b}) run->Add(hash);
    }
    Restart();
    EXPECT_EQ(DescribeTabs(), "files*, open, closed");
    for (const Page* page : notebook().GetMediaPages()) {
        if (page->GetPageName() != "files") EXPECT_THAT(page->GetHashes(), ElementsAre(a, b));
    }
}

TEST_F(FrameGUITest, AnImportThatIsRefusedAtThePageLimitWaitsForRoom) {
    const PageTuple page = notebook().GetPageTuple().pages.at(0);
    notebook().AppendSessionPageTuples(PageTuples(PagesNotebook::MAX_TOTAL_PAGES - 1, page));
    AnswerNextDialog("no", "open more pages?");
    PublishImport();
    WaitForDialogs();
    EXPECT_EQ(notebook().GetNumPages(), PagesNotebook::MAX_TOTAL_PAGES);
    WaitForText(popups(), "Your import waits");

    notebook().ClosePage(notebook().GetPages().front());
    EXPECT_TRUE(WaitFor([&] { return notebook().HasMediaPageName("import"); }));
    EXPECT_EQ(notebook().GetCurrentMediaPage()->GetPageName(), "files");
    EXPECT_EQ(notebook().GetNumPages(), PagesNotebook::MAX_TOTAL_PAGES);
}

TEST_F(FrameGUITest, StatusTextsAreWholeBesideALongOne) {
    wxStatusBar& bar = *frame().GetStatusBar();
    bar.SetStatusText(wxString('x', 300), 0);
    for (const char* text : {"1B", "15KB", "150KB", "1.5KB", "15KB (75B/s)"}) {
        bar.SetStatusText(text, 1);
        bar.SendSizeEvent();
        wxRect field;
        ASSERT_TRUE(bar.GetFieldRect(1, field));
        EXPECT_LE(bar.GetTextExtent(text).x + 4, field.width) << text;
    }
}

TEST_F(FrameGUITest, AWindowWhoseUpdateFailsIsDropped) {
    int num_good = 0, num_bad = 0;
    wxWindow* good = NewFrame();
    frame().RegisterUIUpdateWindow(good, [&] { ++num_good; });
    frame().RegisterUIUpdateWindow(NewFrame(), [&] {
        ++num_bad;
        throw DataMissing("in an update");
    });
    ASSERT_TRUE(WaitFor([&] { return num_good >= 3; }));
    frame().UnregisterUIUpdateWindow(good);
    Settle();
    EXPECT_EQ(num_bad, 1);
    EXPECT_THAT(client().TakeErrors(), ElementsAre(HasSubstr("in an update")));
}

TEST_F(FrameGUITest, UpdatesGoOnOnceAMinimisedWindowIsBack) {
    wxFrame& window = *NewFrame();
    Show(new wxPanel(&window));
    UpdateWindows updates("test", 1, UpdateWindows::OnError::SHOW);
    int count = 0;
    updates.Register(&window, [&] { ++count; });
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(WaitFor([&] { return count > 0; }));
        window.Iconize();
        ASSERT_TRUE(WaitFor([&] { return window.IsIconized(); }));
        Settle();
        count = 0;
        window.Restore();
    }
    EXPECT_TRUE(WaitFor([&] { return count > 0; }));
}

}  // namespace
}  // namespace tarvel::client
