// The thumbnail grid at 1920x1080 on the large library: loading a screenful, scrolling, opening the viewer, sorting,
// collecting, removing and deleting. The first argument is the number of files in the library; the large page has a
// tenth of them.

#include <fstream>

#include <fmt/format.h>
#include <gdk/gdk.h>

#include "bench/client/db/LargeLibrary.h"
#include "client/controller/Boot.h"
#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/thumbnails/MediaPanelActions.h"
#include "client/gui/pages/thumbnails/MediaPanelThumbnails.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/rendering/ThumbnailCache.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/files/images/ImageHandling.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Tagging.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::client::bench {
namespace {

constexpr double PATIENCE = 600;  // seconds
constexpr int NUM_PICTURES = 300;

double GetResidentMegabytes() {
    int64_t total = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return static_cast<double>(resident * sysconf(_SC_PAGESIZE)) / (1 << 20);
}

class GridBench {
public:
    // The library's own files have no thumbnails on disk, so every page begins with imported pictures.
    GridBench(test::TestClient& client, int64_t page_size)
        : client_(client), context_(client.context()), page_(test::Find<Page>(*wxTheApp->GetTopWindow())) {
        std::vector<Hash> hashes;
        for (int seed = 0; seed < NUM_PICTURES; ++seed) hashes.push_back(client.ImportPicture(seed));
        test::AddTag(client, "creator:somebody", {hashes.begin(), hashes.end()});
        test::AddTag(client, "page:12", {hashes.begin(), hashes.end()});
        files_ = context_.db().Read(action::media_results, hashes, true);

        std::vector<HashId> hash_ids(static_cast<size_t>(page_size));
        std::iota(hash_ids.begin(), hash_ids.end(), 1);
        std::ranges::copy(context_.db().Read(action::media_results_from_ids, hash_ids), std::back_inserter(files_));

        auto& frame = static_cast<wxTopLevelWindow&>(*wxTheApp->GetTopWindow());
        frame.Maximize();
        Wait([&] { return frame.GetSize().x > 1900; });
    }

    void Screenful() {
        const std::vector<MediaResultPtr> files(files_.begin(), files_.begin() + 72);
        const double floor = TimeBest(2, [&] {
            for (const auto& file : files)
                GeneratePixelArray(context_.files().GetThumbnailPath(*file), file->GetMime());
        });
        ThumbnailCache& cache = context_.thumbnail_cache();
        cache.ClearThumbnails(GetHashList(files_));
        ShowPage(0);
        const double seconds = Time([&] {
            grid().AddMediaResults(grid().GetPageKey(), files);
            Wait([&] { return !cache.DoingWork() && !context_.publisher().WorkToDo(); });  // all have begun to fade in
        });
        PrintFigure("a screenful of 72 thumbnails from disk", seconds, floor);
    }

    // Up and down through the pictures, a row for each frame, once they have all faded in.
    void Frames(size_t num_files) {
        ShowPage(num_files);
        constexpr int ROWS = 16;
        for (int row = 0; row <= ROWS; row += 4) {
            ScrollTo(row);
            WaitUntilDrawn();
        }
        constexpr int FRAMES = ROWS * 8;
        const double seconds = Time([&] {
            for (int frame = 1; frame <= FRAMES; ++frame) ScrollTo(std::abs(frame % (2 * ROWS) - ROWS));
        });
        PrintFigure(fmt::format("a frame while scrolling {} files", grid().GetNumFiles()).c_str(), seconds / FRAMES);
    }

    // How long the window does nothing else. The floor is a page of one file.
    void Viewer() {
        const auto open = [this](size_t num_files) {
            ShowPage(num_files);
            const double seconds = Time([&] { grid().actions().FullScreen(grid().list().GetFirst()); });
            test::FindTopLevelWindow("tarvel client media viewer")->Close();
            Wait([] { return !test::FindTopLevelWindow("tarvel client media viewer"); });
            return seconds;
        };
        open(1);
        const double floor = open(1);
        PrintFigure(fmt::format("opening the viewer on {} files", files_.size()).c_str(), open(files_.size()), floor);
    }

    void Memory() {
        const int num_rows = grid().GetScrollRange(wxVERTICAL);
        std::string figures;
        for (int step = 0; step <= 200; ++step) {
            ScrollTo(num_rows * step / 200);
            Wait([&] { return !context_.thumbnail_cache().DoingWork(); });
            if (step % 50 == 0) figures += fmt::format(" {:.0f}", GetResidentMegabytes());
        }
        fmt::print("resident MB at each quarter of scrolling through:{}\n", figures);
    }

    void Changes() {
        const Bytes page_key = grid().GetPageKey();
        MediaCollect by_creator;
        by_creator.namespaces = {"creator"};
        const size_t some = files_.size() / 10;
        PrintChange("select all", [&] { grid().list().SelectAll(); });
        PrintChange("select none", [&] { grid().list().SelectNone(); });
        PrintChange(fmt::format("removing {}", some), [&] {
            grid().RemoveMedia(page_key, GetHashList({files_.end() - static_cast<ptrdiff_t>(some), files_.end()}));
        });
        ShowPage(some);
        PrintChange(fmt::format("sorting {}", some),
                    [&] { grid().Sort(grid().GetPageKey(), MediaSort(SORT_FILES_BY_FILESIZE)); });
        PrintChange(fmt::format("collecting {}", some), [&] { grid().Collect(grid().GetPageKey(), by_creator); });
    }

    void Delete() {
        ShowPage(files_.size() / 10);
        grid().list().SelectAll();
        WaitUntilDrawn();
        const std::vector<MediaResultPtr> files = grid().list().GetSelectedFiles();
        double longest_pause = 0;
        double last_turn = GetNowPrecise();
        const double seconds = Time([&] {
            WriteDeleteJobs(context_, MakeDeleteJobs(GetDeleteChoices(files, {}, false).front(), "benchmark"));
            Wait([&] {
                const double now = GetNowPrecise();
                longest_pause = std::max(longest_pause, now - std::exchange(last_turn, now));
                return files.back()->GetLocationsManager()->IsTrashed();
            });
        });
        PrintFigure(fmt::format("sending {} files to the trash", files.size()).c_str(), seconds);
        PrintFigure("  the longest pause of the window meanwhile", longest_pause);
    }

    size_t GetNumFiles() const { return files_.size(); }

private:
    static void Wait(const std::function<bool()>& condition) {
        if (!test::WaitFor(condition, PATIENCE)) throw std::runtime_error("The grid did not answer.");
    }
    MediaPanelThumbnails& grid() { return static_cast<MediaPanelThumbnails&>(*page_.GetMediaPanel()); }

    void ShowPage(size_t num_files) {
        const auto end = files_.begin() + static_cast<ptrdiff_t>(std::min(num_files, files_.size()));
        page_.SwapMediaPanel(new MediaPanelThumbnails(page_.GetMediaPanelParent(), context_, page_.GetPageKey(),
                                                      LOCAL_FILE_SERVICE_KEY, {files_.begin(), end}));
        WaitUntilDrawn();
    }
    void WaitUntilDrawn() {
        test::WaitUntilPainted(grid());
        Wait([&] { return !context_.thumbnail_cache().DoingWork(); });
        client_.Settle();
        Wait([&] { return !grid().IsFading(); });
    }
    // Includes the time that the X server takes.
    void Paint() {
        grid().Update();
        gdk_display_sync(gdk_display_get_default());
    }
    void ScrollTo(int row) {
        grid().Scroll(-1, row);
        Paint();
    }
    void PrintChange(const std::string& name, const std::function<void()>& change) {
        PrintFigure(name.c_str(), Time([&] {
                        change();
                        test::RunPostedCalls();
                        Paint();
                    }));
        WaitUntilDrawn();
    }

    test::TestClient& client_;
    GUIContext& context_;
    Page& page_;
    std::vector<MediaResultPtr> files_;
};

}  // namespace
}  // namespace tarvel::client::bench

int main(int argc, char** argv) {
    using namespace tarvel;
    using namespace tarvel::client::bench;
    client::RegisterClientObjects();
    const LibraryCopy library(GetLargeLibrary(argc, argv));
    test::StartToolkit(1920, 1080);
    {
        test::TestClient client(library.GetFolder());
        GridBench bench(client, (argc > 1 ? std::atoll(argv[1]) : 1000000) / 10);
        bench.Screenful();
        bench.Frames(NUM_PICTURES);
        bench.Frames(bench.GetNumFiles());
        bench.Viewer();
        bench.Memory();
        bench.Changes();
        bench.Delete();
        client.TakeErrors();  // of the missing thumbnails
    }
    test::StopToolkit();
}
