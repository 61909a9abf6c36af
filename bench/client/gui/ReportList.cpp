// A report list of 100,000 rows: opening it (aim: 0.2 s) and sorting it (aim: 0.3 s).

#include <algorithm>
#include <random>

#include <fmt/format.h>
#include <wx/frame.h>

#include "bench/Stopwatch.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "foundation/base/text/HumanTexts.h"
#include "tests/support/gui/Toolkit.h"

using namespace tarvel;
using namespace tarvel::client;

namespace {

constexpr int NUM_ROWS = 100'000;

struct Seed {
    int number;
    std::string url;
    std::string status;
    int64_t time;
};
using SeedPtr = std::shared_ptr<const Seed>;

ListRow GetSeedRow(const SeedPtr& seed) {
    return {{ToHumanInt(seed->number), seed->number}, seed->url, seed->status, {"5 minutes ago", seed->time}, ""};
}

std::vector<SeedPtr> MakeSeeds() {
    std::mt19937 random(1);
    std::vector<SeedPtr> seeds;
    for (int number = 0; number < NUM_ROWS; ++number) {
        seeds.push_back(
            std::make_shared<Seed>(Seed{number, fmt::format("https://example.com/post/view/{}", random() % 10'000'000),
                                        random() % 10 ? "successful" : "failed", static_cast<int64_t>(random())}));
    }
    return seeds;
}

void Report(std::string_view what, double milliseconds) {
    fmt::print("{:<52}{:8.1f} ms\n", what, milliseconds);
}

}  // namespace

int main() {
    test::StartToolkit();
    const std::vector<SeedPtr> seeds = MakeSeeds();

    std::vector<std::string> urls;
    for (const SeedPtr& seed : seeds) urls.push_back(seed->url);
    Report("floor: std::sort of the bare URLs", MeasureMilliseconds([&] { std::ranges::sort(urls); }));

    auto* frame = new wxFrame(nullptr, wxID_ANY, "report list");
    auto* list = new BetterListCtrl<SeedPtr>(
        frame, {"seeds", 30, 40, {{{"#", 8}, {"source", STRETCH}, {"status", 12}, {"added", 16}, {"note", 12}}}},
        GetSeedRow);
    frame->SetClientSize(1000, 600);
    frame->Show();
    test::WaitUntilPainted(*list);

    const auto measure = [&](std::string_view what, const std::function<void()>& change) {
        Report(what, MeasureMilliseconds([&] {
                   change();
                   list->Update();
               }));
    };
    measure("fill, sort and paint", [&] { list->SetData(seeds); });
    measure("sort by URL, the first time", [&] { list->Sort(1); });
    measure("sort by URL, reversed", [&] { list->Sort(1, false); });
    measure("sort by a status with two values", [&] { list->Sort(2, true); });
    measure("select all", [&] { list->SelectAll(); });
    measure("sort by time with all selected", [&] { list->Sort(3); });
    measure("delete all", [&] { list->DeleteSelected(); });

    frame->Destroy();
    test::RunPostedCalls();
    test::StopToolkit();
}
