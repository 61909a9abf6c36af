#include <fmt/format.h>
#include <gtk/gtk.h>

#include "bench/Stopwatch.h"
#include "client/controller/Boot.h"
#include "client/controller/sessions/CreateManagementController.h"
#include "client/gui/pages/viewer/CanvasFilterDuplicates.h"
#include "client/gui/pages/viewer/CanvasFrame.h"
#include "client/gui/pages/viewer/StaticImage.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Pixels.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

// The duplicate filter with pairs of 12-megapixel JPEGs, on a screen of 1920 by 1080 pixels.

namespace tarvel::client {

namespace {

constexpr int NUM_PAIRS = 4;

void Await(const std::function<bool()>& condition) {
    if (!test::WaitFor(condition, 120)) throw std::runtime_error("The filter did not get there.");
}

void Idle(double seconds) {
    (void)test::WaitFor([] { return false; }, seconds);
}

void ImportPairs(test::TestClient& client) {
    const test::TemporaryFolder sources;
    std::vector<DuplicatePairDecision> potentials;
    for (int i = 0; i < NUM_PAIRS; ++i) {
        const auto import = [&](int quality) {
            return client.ImportFile(test::MakeWithFFMPEG(
                sources.path() / "a.jpg", fmt::format("testsrc2=s=4000x3000,noise=alls=12:all_seed={}", i),
                fmt::format("-frames:v 1 -q:v {}", quality)));
        };
        potentials.push_back({DUPLICATE_POTENTIAL, import(3), import(9), nullptr});
    }
    client.context().db().WriteSynchronous(action::duplicate_pair_status, potentials);
}

// Returns the milliseconds until the result of the action is on the screen.
double MeasureUntilPainted(CanvasFilterDuplicates& filter, const std::function<void()>& action) {
    return MeasureMilliseconds([&] {
        action();
        GdkFrameClock* clock = gtk_widget_get_frame_clock(filter.GetHandle());
        const gint64 frame = gdk_frame_clock_get_frame_counter(clock);
        Await([&] {
            return gdk_frame_clock_get_frame_counter(clock) > frame && filter.GetCurrentMedia() &&
                   test::Find<StaticImage>(filter).IsRendered();
        });
        gdk_display_sync(gdk_display_get_default());
    });
}

void Measure(GUIContext& context) {
    auto& filter = *ShowInCanvasFrame<CanvasFilterDuplicates>(context.main_window()->GetFrame(), context,
                                                              MakeSearchForEverything(), false);
    fmt::print("first pair, with nothing prefetched: {:.0f} ms\n", MeasureUntilPainted(filter, [] {}));
    const auto report = [&](const char* what, const char* command, int rounds, double pause) {
        std::vector<double> times;
        for (int i = 0; i < rounds; ++i) {
            Idle(pause);
            times.push_back(
                MeasureUntilPainted(filter, [&] { filter.ProcessApplicationCommand(ApplicationCommand(command)); }));
        }
        std::ranges::sort(times);
        fmt::print("{}: median {:.1f} ms, at worst {:.1f} ms\n", what, times[times.size() / 2], times.back());
    };
    Idle(3);
    fmt::print("repainting alone: {:.1f} ms\n", MeasureUntilPainted(filter, [&] { filter.Refresh(); }));
    report("flip", "view_next", 10, 0.2);
    report("next pair", "duplicate_filter_skip", NUM_PAIRS - 1, 2);
    filter.ProcessApplicationCommand(ApplicationCommand("switch_between_100_percent_and_canvas_zoom"));
    report("flip at 100 %", "view_next", 10, 0.2);
    filter.GetParent()->Close();
}

}  // namespace

}  // namespace tarvel::client

int main() {
    using namespace tarvel;
    client::RegisterClientObjects();
    test::StartToolkit(1920, 1080);
    {
        const test::TemporaryFolder folder;
        test::TestClient test_client(folder.path());
        client::ImportPairs(test_client);
        client::Measure(test_client.context());
    }
    test::StopToolkit();
}
