// Files in and out, with the aims: 500 photographs are imported in 13 s; a folder of 100,000 files shows its first rows
// in 0.5 s and never holds the window for 50 ms, nor does its import with tags; a queue of 100,000 opens in 0.5 s;
// 1,000 files are exported in 1.3 times what `cp -p` takes; checking an unchanged import folder takes twice what `find`
// does. An argument replaces the 100,000.

#include <fstream>

#include <fmt/format.h>

#include "bench/Stopwatch.h"
#include "bench/client/db/BareImport.h"
#include "bench/client/gui/Stalls.h"
#include "client/controller/sessions/CreateManagementController.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/gui/editors/importing/EditFileSeedCachePanel.h"
#include "client/gui/manage/files/FilenameTaggingSimplePage.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/notebook/PagesNotebook.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/windows/Frames.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/export/ManualExport.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"
#include "client/media/store/FilePaths.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Dialogs.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"
#include "tests/support/web/TestSite.h"

using namespace tarvel;
using namespace tarvel::client;
using bench::Await, bench::MeasureLongestStall;
namespace fs = std::filesystem;

namespace {

void Report(std::string_view what, double milliseconds) {
    fmt::print("{:<52}{:9.1f} ms\n", what, milliseconds);
}

double MeasureCommand(const std::string& command) {
    return MeasureMilliseconds([&] {
        if (std::system(command.c_str()) != 0) throw std::runtime_error("A command failed.");
    });
}

void MeasureImportWindow(test::TestClient& client, const fs::path& folder) {
    wxTopLevelWindow* window = nullptr;
    Report("import window: first rows", MeasureMilliseconds([&] {
               client.main_window().ImportFiles({folder});
               window = test::FindTopLevelWindow("importing files");
               Await([&] { return test::Find<wxListCtrl>(*window).GetItemCount() > 0; });
           }));

    const wxControl& import_button = test::FindControl(*window, "import now");
    double stall = 0;
    Report("import window: the remaining rows",
           MeasureMilliseconds([&] { stall = MeasureLongestStall([&] { return import_button.IsEnabled(); }); }));
    Report("import window: longest stall", stall);

    double closing_time = 0;
    test::OnNextDialog([&](wxDialog& dialog) {
        test::Click(test::Find<FilenameTaggingSimplePage>(dialog), "add filename? [namespace]");
        test::Click(dialog, "apply");
        stall = MeasureLongestStall([&] { return !dialog.IsModal(); });
        closing_time = GetNowPrecise();
    });
    test::Click(*window, "add tags based on filename");
    stall = std::max(stall, 1000 * (GetNowPrecise() - closing_time));
    PagesNotebook& notebook = client.main_window().notebook();
    const size_t num_pages = notebook.GetPageCount();
    stall = std::max(stall, MeasureLongestStall([&] { return notebook.GetPageCount() > num_pages; }));
    Report("import with tags by file names: longest stall", stall);
}

void MeasureImportPage(test::TestClient& client, int count) {
    const test::TemporaryFolder pictures, copies;
    bench::WritePictures(pictures.path(), count, 1, {2000, 1500});
    Report("floor: hash, copy and shrink them on 3 processors",
           1000 * bench::Share(3, pictures.path(), count,
                               [&](const fs::path& path) { bench::DoBareWork(path, copies.path()); }));
    std::vector<fs::path> paths = GetAllFilePaths({pictures.path()});
    auto request = std::make_shared<const HDDImportRequest>(
        std::move(paths), client.context().options().GetDefaultFileImportOptions("loud"));
    double stall = 0;
    Report(fmt::format("import page: {} pictures", count), MeasureMilliseconds([&] {
               client.context().publisher().pub(client::topic::new_hdd_import, request);
               stall = MeasureLongestStall([&] {
                   const Page* page = client.main_window().GetCurrentPage();
                   return page && page->GetHashes().size() == static_cast<size_t>(count);
               });
           }));
    Report("import page: longest stall", stall);
}

void MeasureQueue(test::TestClient& client, const fs::path& folder) {
    ImportFolder import_folder("benchmark", folder);
    FileSeeds seeds;
    for (const fs::path& path : GetAllFilePaths({folder})) {
        seeds.emplace_back(std::make_shared<FileSeed>(FILE_SEED_TYPE_HDD, path))->SetStatus(STATUS_SKIPPED);
    }
    import_folder.GetFileSeedCache()->AddFileSeeds(seeds);
    client.Settle();

    wxWindow* panel = nullptr;
    Report("queue list: open", MeasureMilliseconds([&] {
               panel = ShowInFrame<EditFileSeedCachePanel>(&client.main_window(), "queue", client.context(),
                                                           import_folder.GetFileSeedCache());
               test::WaitUntilPainted(*panel);
           }));
    panel->GetParent()->Close();

    Report("floor: find", MeasureCommand(fmt::format("find '{}' -type f >/dev/null", folder.string())));
    import_folder.CheckNow();
    Report("unchanged import folder: check and save", MeasureMilliseconds([&] { import_folder.DoWork(); }));
}

void MeasureExport(test::TestClient& client, int count) {
    GUIContext& context = client.context();
    const test::TemporaryFolder ours, theirs;
    ManualExport job{.paths = ExportPaths(ours.path(), "{hash}")};
    std::ofstream sources(theirs / "sources");
    for (int number = 0; number < count; ++number) {
        const Hash hash = client.ImportPicture(number);
        const MediaResultPtr media = context.db().Read(action::media_results, {hash}, true).at(0);
        job.files.push_back({job.files.size(), media, {}});
        sources << context.files().GetFilePath(hash).string() << '\0';
    }
    sources.close();
    client.Settle();

    Report("floor: cp -p",
           MeasureCommand(fmt::format("xargs -0 -a '{0}/sources' cp -p -t '{0}'", theirs.path().string())));
    Report(fmt::format("export of {} files", count), MeasureMilliseconds([&] {
               job.Run(
                   {context.db(), context.files(), context.options(), GetImportContext().tag_rules},
                   [](const auto&) { return true; }, [](const std::string&) {});
           }));
}

}  // namespace

int main(int argc, char** argv) {
    const int num_files = argc > 1 ? std::stoi(argv[1]) : 100'000;
    const test::TemporaryFolder library, folder;
    const std::string picture = test::MakeTestPicture(1);
    for (int number = 0; number < num_files; ++number) {
        const fs::path album = folder / fmt::format("album {}", number / 1000);
        if (number % 1000 == 0) fs::create_directory(album);
        std::ofstream(album / fmt::format("picture {}.png", number)) << picture;
    }

    test::StartToolkit();
    {
        test::TestClient client(library.path());
        MeasureImportPage(client, std::max(num_files / 200, 1));
        MeasureQueue(client, folder.path());
        MeasureExport(client, std::max(num_files / 100, 1));
        MeasureImportWindow(client, folder.path());
    }
    test::StopToolkit();
}
