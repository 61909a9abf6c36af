// Import queues of 100,000 seeds, 500 idle watchers, and the check of an unchanged import folder.

#include <ctime>
#include <fstream>

#include "bench/Stopwatch.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/downloader/importers/MultipleWatcherImport.h"
#include "client/downloader/importers/URLsImport.h"
#include "tests/support/downloader/ImporterTest.h"

namespace tarvel::client {
namespace {

void Report(const char* name, double figure, const char* unit) {
    fmt::print("{:<58} {:10.2f} {}\n", name, figure, unit);
}

class Queues : public ImporterTest {
public:
    void TestBody() override {
        MeasureQueue();
        MeasureImportFolder();
        MeasureIdleWatchers();
    }

private:
    std::vector<std::string> MakeURLs(int first, int count) const {
        std::vector<std::string> urls;
        for (int i = first; i < first + count; ++i) urls.push_back(site_.GetPostURL(i));
        return urls;
    }

    void MeasureQueue() {
        URLsImport import;
        import.PendURLs(MakeURLs(0, 90'000));
        const std::vector<std::string> urls = MakeURLs(90'000, 10'000);
        Report("add 10,000 URLs to 90,000", MeasureMilliseconds([&] { import.PendURLs(urls); }), "ms");

        FileSeedCache& cache = *import.GetFileSeedCache();
        constexpr int STEPS = 50'000;
        const double seconds = MeasureSeconds([&] {
            for (int i = 0; i < STEPS; ++i) {
                FileSeedPtr seed = cache.GetNextFileSeed(STATUS_UNKNOWN);
                seed->SetStatus(STATUS_SUCCESSFUL_AND_NEW);
                cache.NotifyFileSeedsUpdated({seed});
                cache.GetStatus();
            }
        });
        Report("next seed, its new status, and the status text", seconds * 1e6 / STEPS, "µs");
        publisher_.Process();

        std::string text;
        Report("save 100,000 seeds", MeasureMilliseconds([&] { text = import.DumpToString(); }), "ms");
        Report("load 100,000 seeds", MeasureMilliseconds([&] { CreateFromString(text); }), "ms");
        Report("  floor: parse their JSON", MeasureMilliseconds([&] { ParseJson(text); }), "ms");
    }

    void MeasureImportFolder() {
        test::TemporaryFolder source;
        ImportFolder folder("unchanged", source.path());
        FileSeeds seeds;
        for (int i = 0; i < 20'000; ++i) {
            const std::filesystem::path path = source / fmt::format("{}/{}.jpg", i % 20, i);
            std::filesystem::create_directory(path.parent_path());
            std::ofstream file(path);
            seeds.push_back(std::make_shared<FileSeed>(FILE_SEED_TYPE_HDD, path));
            seeds.back()->SetStatus(STATUS_SUCCESSFUL_AND_NEW);
        }
        folder.GetFileSeedCache()->AddFileSeeds(seeds);
        auto check = [&] {
            folder.CheckNow();
            folder.DoWork();
        };
        auto find = [&] { return std::system(fmt::format("find '{}' > /dev/null", source.path().string()).c_str()); };
        Report("check and save an unchanged folder of 20,000 files", MeasureMilliseconds(check, 3), "ms");
        Report("  floor: find", MeasureMilliseconds(find, 3), "ms");
    }

    // Moves the stopped clock along with the real one, and returns the share of a core that the process used.
    double MeasureIdleLoad(int seconds) {
        const std::clock_t start = std::clock();
        for (int i = 0; i < seconds * 10; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            clock_.Advance(0.1);
            publisher_.Process();
        }
        return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / seconds;
    }

    void MeasureIdleWatchers() {
        const double floor = MeasureIdleLoad(2);
        auto page = std::make_shared<MultipleWatcherImport>();
        for (int thread = 1; thread <= 500; ++thread) page->AddURL(site_.GetThreadURL(thread))->PausePlayChecking();
        page->Start(page_key_);
        Report("500 idle watchers, over one period of their jobs", 100 * MeasureIdleLoad(30), "% of a core");
        Report("  floor: without watchers", 100 * floor, "% of a core");
    }
};

}  // namespace
}  // namespace tarvel::client

int main() {
    tarvel::client::Queues().TestBody();
}
