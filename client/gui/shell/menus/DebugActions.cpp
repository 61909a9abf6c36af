#include "client/gui/shell/menus/DebugActions.h"

#include <malloc.h>

#include <boost/core/demangle.hpp>

#include "client/controller/Controller.h"
#include "client/controller/sessions/GUISession.h"
#include "client/core/Topics.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/jobs/JobKey.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/gui/manage/network/ReviewThreads.h"
#include "client/gui/pages/notebook/NotebookSessions.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/menus/UITest.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {
namespace {

// ---- gui actions

void ShowTextLater(GUIContext& context, double delay, std::string text) {
    context.schedulers().CallLater(delay, "show a test popup", [text = std::move(text)] { ShowText(text); });
}

void MakeSomePopups(GUIContext& context) {
    for (int i = 1; i <= 6; ++i) ShowText(fmt::format("This is a test popup message -- {}", i));

    std::string long_text = "This is a very long test message.";
    for (int i = 1; i <= 12; ++i)
        long_text += fmt::format(
            "\n\nThis is its paragraph number {}. A popup has room for only so much text, so the client has to cut "
            "this message short somewhere.",
            i);
    auto cut = std::make_shared<JobKey>();
    cut->SetVariable(popup_text_2, long_text);  // the first text is never cut
    context.publisher().pub(topic::message, cut);

    auto decorated = std::make_shared<JobKey>();
    decorated->SetVariable(popup_title, "Ⓣⓔⓢⓣ ⓣⓘⓣⓛⓔ");
    decorated->SetVariable(popup_text_1, "𝕋𝕖𝕤𝕥 𝕥𝕖𝕩𝕥");
    decorated->SetVariable(popup_text_2, "Ŧëşť ťëxť");
    context.publisher().pub(topic::message, decorated);

    auto job = std::make_shared<JobKey>(JobKeyOptions{.pausable = true, .cancellable = true});
    job->SetVariable(popup_title, "test job");
    job->SetVariable(popup_text_1, "Currently processing test job 5/8");
    job->SetVariable(popup_gauge_1, {5, 8});
    context.publisher().pub(topic::message, job);
    context.schedulers().CallLater(2, "pulse the test job", [job] {
        job->SetVariable(popup_text_2, "Pulsing subjob");
        job->SetVariable(popup_gauge_2, {0, std::nullopt});
    });

    ShowException(std::make_exception_ptr(DataMissing("This is a test exception")));
    for (int i = 1; i <= 3; ++i)
        ShowTextLater(context, 0.5 * i, fmt::format("This is a delayed popup message -- {}", i));
}

void RunModalJob(Publisher& publisher) {
    auto job = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job->SetVariable(popup_title, "debug modal job");
    publisher.pub(topic::modal_message, job);
    for (int i = 0; i < 5 && !job->IsCancelled(); ++i) {
        job->SetVariable(popup_text_1, fmt::format("Will auto-dismiss in {}.", TimeDeltaToPrettyTimeDelta(5 - i)));
        job->SetVariable(popup_gauge_1, {i, 5});
        job->WaitUntilDone(1);
    }
    job->Delete();
}

void ShowParentlessDialog() {
    DialogNullipotent dialog(nullptr, "parentless debug dialog");
    auto* panel = new ReviewPanel(&dialog);
    auto* text = new TextCtrl(panel, "debug test input");
    SetMinSizeInCharacters(text, 40);
    FillWithSingleControl(panel, text);
    dialog.SetPanel(panel);
    dialog.ShowModal();
}

std::string GetTypeName(const wxWindow& window) {
    return boost::core::demangle(typeid(window).name());
}

void LayoutOtherWindows(FrameGUI& frame, bool fit) {
    for (wxWindow* window : std::vector<wxWindow*>(wxTopLevelWindows.begin(), wxTopLevelWindows.end())) {
        if (window == &frame || !window->IsShown()) continue;
        const auto report = [window](const char* when) {
            const wxRect rect = window->GetRect();
            ShowText(fmt::format("TLW {} \"{}\": {} size/pos - ({}, {}) ({}, {})", GetTypeName(*window),
                                 FromWx(window->GetLabel()), when, rect.width, rect.height, rect.x, rect.y));
        };
        report("pre");
        if (fit) {
            const wxSize size = window->GetSize();
            window->Fit();
            window->SetSize(size);
        }
        window->Layout();
        report("post");
    }
}

// ---- data actions

void CountWindows(const wxWindow& window, std::map<std::string, int64_t>& counts) {
    ++counts[GetTypeName(window)];
    for (const wxWindow* child : window.GetChildren()) {
        if (!child->IsTopLevel()) CountWindows(*child, counts);
    }
}

// Windows are the only objects that can be listed; all others show in the size of the heap.
void PrintGarbage() {
    ShowText("Printing garbage to log");
    std::map<std::string, int64_t> counts;
    for (const wxWindow* window : wxTopLevelWindows) CountWindows(*window, counts);
    std::multimap<int64_t, std::string, std::greater<>> largest_first;
    for (const auto& [type, count] : counts) {
        if (count > 25) largest_first.emplace(count, type);
    }
    for (const auto& [count, type] : largest_first) Print(fmt::format("{}: {}", type, ToHumanInt(count)));

    const auto heap = mallinfo2();
    Print(fmt::format("heap in use: {}", ToHumanBytes(static_cast<int64_t>(heap.uordblks + heap.hblkhd))));
    DebugPrint("garbage printing finished");
}

void DeleteServiceInfo(FrameGUI& frame) {
    if (Confirm(&frame,
                "Are you sure you want to clear the cached service info? Rebuilding it may slow some GUI elements for "
                "a little while."))
        frame.context().db().Write(action::delete_service_info);
}

// ---- network actions

std::shared_ptr<NetworkJob> Fetch(GUIContext& context, const std::string& url) {
    auto job = std::make_shared<NetworkJob>("GET", url);
    auto popup = std::make_shared<JobKey>();
    popup->SetVariable(popup_title, "debug network job");
    popup->SetVariable(popup_network_job, job);
    context.publisher().pub(topic::message, popup);
    ScopeExit remove_popup([&] { popup->Delete(3); });
    context.network_engine().AddJob(job);
    job->WaitUntilDone();
    return job;
}

void OfferResponse(FrameGUI& frame, NetworkJob& job) {
    const Bytes content = job.GetContentBytes();
    const auto save = GetYesYesNo<bool>(
        &frame,
        fmt::format("Request complete. Length of response is {}.", ToHumanBytes(static_cast<int64_t>(content.size()))),
        {{"save to file", true}, {"copy to clipboard", false}}, "forget it");
    if (!save) return;
    if (!*save) return frame.context().publisher().pub(topic::clipboard, job.GetContentText());
    if (const auto path = ChooseSaveFile(&frame, "select where to save content", "result.html"))
        frame.context().workers().CallToThread("save a response", [path, content] { WriteFile(*path, content); });
}

void FetchAURL(FrameGUI& frame) {
    const auto url = EnterText(&frame, "Enter the URL.");
    if (!url) return;
    frame.tasks().Run(
        "fetch a url", [&context = frame.context(), url] { return Fetch(context, *url); },
        [&frame](const std::shared_ptr<NetworkJob>& job) { OfferResponse(frame, *job); });
}

}  // namespace

void FillGUIActionsMenu(wxMenu* menu, FrameGUI& frame) {
    GUIContext& context = frame.context();
    const auto in_five_seconds = [&context](std::function<void()> call) {
        return [&context, call] { context.schedulers().CallLater(5, "delayed debug action", call); };
    };
    AppendMenuItem(menu, "make some popups", "Show popups of all kinds.", [&context] { MakeSomePopups(context); });
    AppendMenuItem(menu, "make a popup in five seconds", "Show a popup after a delay.",
                   in_five_seconds([] { ShowText("This is a delayed popup message."); }));
    AppendMenuItem(menu, "make a modal popup in five seconds", "Show a modal popup after a delay.",
                   in_five_seconds([&context] { RunModalJob(context.publisher()); }));
    AppendMenuItem(menu, "make a new page in five seconds", "Open a search page after a delay.",
                   in_five_seconds([&context] {
                       context.publisher().pub(topic::new_page_query, PageQuery{LOCAL_FILE_SERVICE_KEY});
                   }));
    AppendMenuItem(menu, "make a parentless text ctrl dialog", "Show a dialog that has no parent window.",
                   ShowParentlessDialog);
    AppendMenuItem(menu, "force a main gui layout now", "Lay out the main window again.", [&frame] { frame.Layout(); });
    AppendMenuItem(menu, "force a layout for all non-main-gui tlws now", "Lay out all other windows again.",
                   [&frame] { LayoutOtherWindows(frame, false); });
    AppendMenuItem(menu, "force a fit for all non-gui tlws now", "Fit and lay out all other windows again.",
                   [&frame] { LayoutOtherWindows(frame, true); });
    AppendMenuItem(menu, "save 'last session' gui session", "Save the open pages now.", [&frame] {
        if (frame.IsSessionLoaded()) SaveGUISession(frame.notebook(), LAST_SESSION_NAME);
    });
    AppendMenuItem(menu, "run the ui test", "Open, use and close some pages automatically.",
                   [&frame] { RunUITest(frame); });
}

void FillDataActionsMenu(wxMenu* menu, FrameGUI& frame) {
    Controller& controller = frame.context().controller();
    const auto append_work = [&](const char* label, std::string_view description, std::function<void()> work) {
        AppendMenuItem(menu, label, description, [&controller, label, work] { controller.CallToThread(label, work); });
    };
    append_work("run fast memory maintenance", "Trim the caches now.",
                [&controller] { controller.MaintainMemoryFast(); });
    append_work("run slow memory maintenance", "Do the slower memory upkeep now.",
                [&controller] { controller.MaintainMemorySlow(); });
    AppendMenuItem(menu, "review threads", "See what each thread is doing.",
                   [&frame, &controller] { ShowInFrame<ReviewThreads>(&frame, "review threads", controller); });
    AppendMenuItem(menu, "show scheduled jobs", "List the jobs that wait for their time.",
                   [&controller] { controller.DebugShowScheduledJobs(); });
    AppendMenuItem(menu, "flush log", "Write what is buffered to the log file.", [] { DebugPrint("Flushing log"); });
    AppendMenuItem(menu, "print garbage", "Write a count of the live objects to the log.", PrintGarbage);
    AppendMenuItem(menu, "enable truncated image loading", "Load images that are cut short, until the client exits.",
                   [&frame] {
                       if (!EnableLoadTruncatedImages())
                           ShowMessageBox(&frame, "Truncated image loading could not be turned on.");
                   });
    AppendMenuItem(menu, "clear image rendering cache", "Forget all decoded images.",
                   [&controller] { controller.ClearCaches(); });
    AppendMenuItem(menu, "clear thumbnail cache", "Load all thumbnails again.",
                   [&controller] { controller.pub(topic::clear_all_thumbnails); });
    AppendMenuItem(menu, "clear db service info cache", "Count the services' files and tags again.",
                   [&frame] { DeleteServiceInfo(frame); });
    append_work("load whole db in disk cache", "Read the database files, so that the system keeps them in memory.",
                [&controller] { controller.Read(action::load_into_disk_cache, std::nullopt, std::nullopt, false); });
}

void FillNetworkActionsMenu(wxMenu* menu, FrameGUI& frame) {
    AppendMenuItem(menu, "fetch a url", "Download one URL through the network engine.", [&frame] { FetchAURL(frame); });
}

}  // namespace tarvel::client
