// How quickly the main window starts, loads and saves a session of 200 pages with 500,000 files, takes 1,000 popups,
// and ends. The library is small: the other pages are not read from it until they are shown.

#include <ctime>

#include <wx/evtloop.h>

#include "bench/Stopwatch.h"
#include "bench/client/gui/Stalls.h"
#include "client/controller/Controller.h"
#include "client/controller/sessions/CreateManagementController.h"
#include "client/controller/sessions/SessionStore.h"
#include "client/gui/pages/notebook/NotebookSessions.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/media/lists/PageTopics.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;
using test::TestClient;

namespace {

void Report(const char* name, double figure, const char* unit = "ms") {
    fmt::print("{:<58}{:>9.1f} {}\n", name, figure, unit);
}

PageTuples MakeSession(TestClient& client) {
    GUIContext& context = client.context();
    PageTuples tuples;
    for (int page = 0; page < 200; ++page) {
        auto search = MakeSearchForNewPage(context.options(), context.services(), LOCAL_FILE_SERVICE_KEY);
        tuples.push_back(
            {CreateManagementControllerQuery(context.options(), "page", LOCAL_FILE_SERVICE_KEY, search, true)});
        for (int i = 0; i < 2500; ++i)
            tuples.back().hashes.push_back(page == 0 && i < 50 ? client.ImportPicture(i) : GenerateKey());
    }
    return tuples;
}

}  // namespace

int main() {
    test::StartToolkit();
    test::TemporaryFolder folder;
    std::optional<TestClient> client(folder.path());
    auto start = [&] {
        client.emplace(folder.path());
        Await([&] { return client->main_window().GetCurrentPage()->IsInitialised(); });
        test::WaitUntilPainted(client->main_window());
    };
    Report("first end of a new library, with its maintenance", MeasureMilliseconds([&] {
               client->main_window().Exit();
               Await([&] { return client->HasEnded(); });
               client.reset();
           }));
    Report("start with one page", MeasureMilliseconds(start));

    client->main_window().notebook().CloseCurrentPage();
    client->main_window().notebook().AppendSessionPageTuples(MakeSession(*client));
    client.reset();
    Report("start with 200 pages of 2,500 files", MeasureMilliseconds(start));
    FrameGUI& frame = client->main_window();

    bool saved = false;
    Report("automatic save, on the GUI thread",
           MeasureMilliseconds([&] { SaveGUISession(frame.notebook(), LAST_SESSION_NAME, [&] { saved = true; }); }));
    Report("  longest stall while it is written", MeasureLongestStall([&] { return saved; }));

    // In the toolkit's own loop, because WaitFor wakes up often.
    for (int round = 0; round < 2; ++round) {
        const std::clock_t before = std::clock();
        wxEventLoop loop;
        frame.tasks().CallLater(3, "end of the rest", [&] { loop.Exit(); });
        loop.Run();
        if (round == 1) Report("at rest", 100.0 * (std::clock() - before) / CLOCKS_PER_SEC / 3, "% of a core");
    }

    for (int i = 0; i < 1000; ++i) ShowText(fmt::format("popup {}", i));
    const double end = GetNowPrecise() + 1.5;
    Report("longest stall after 1,000 popups", MeasureLongestStall([&] { return GetNowPrecise() > end; }));

    // Importers run although nobody looks at their pages, so these get their windows soon.
    PageTuples downloads;
    TG::no_page_limit_mode = true;
    for (int page = 0; page < 50; ++page)
        downloads.push_back({CreateManagementControllerImportGallery(client->context().options())});
    Report("longest stall after 50 more download pages", MeasureLongestStall([&, end = GetNowPrecise() + 8] {
               if (!downloads.empty()) frame.notebook().AppendSessionPageTuples(std::exchange(downloads, {}));
               return GetNowPrecise() > end;
           }));

    // From here on all pages have been shown, so they all have their windows.
    PagesNotebook& notebook = frame.notebook();
    auto show = [&](size_t page) {
        notebook.SetSelection(page);
        client->Settle();
        test::WaitUntilPainted(frame);
    };
    for (size_t i = 0; i < notebook.GetPageCount(); ++i) show(i);
    Report("with 250 pages that were shown: turn to another", MeasureMilliseconds([&] { show(100); }));
    Report("  pass of the event loop", MeasureMilliseconds([&] { wxTheApp->ProcessIdle(); }));
    Report("  close a page", MeasureMilliseconds([&] {
               notebook.CloseCurrentPage();
               client->Settle();
           }));
    Report("  open a page", MeasureMilliseconds([&] {
               notebook.NewPageQuery({LOCAL_FILE_SERVICE_KEY});
               client->Settle();
           }));

    ChangeLegacyOptions(client->context(),
                        [](LegacyOptions& options) { options.idle_shutdown = IDLE_NOT_ON_SHUTDOWN; });
    Report("exit", MeasureMilliseconds([&] {
               frame.Exit();
               Await([&] { return client->HasEnded(); });
               client.reset();
           }));
    test::StopToolkit();
}
