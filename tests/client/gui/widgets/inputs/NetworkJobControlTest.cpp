#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/gui/widgets/controls/Gauge.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"
#include "foundation/base/text/Text.h"
#include "tests/support/gui/WindowTest.h"
#include "tests/support/web/WebServer.h"

namespace tarvel::client {
namespace {

using namespace test;

TEST(DownloadProgressTextTest, ShowsTheSpeedOnlyUntilTheJobIsDone) {
    EXPECT_EQ(GetDownloadProgressText({"", 512, 1024, 2048}, false), "1.0KB/2.0KB 512B/s");
    EXPECT_EQ(GetDownloadProgressText({"", 512, 1024, std::nullopt}, false), "1.0KB 512B/s");
    EXPECT_EQ(GetDownloadProgressText({"", 512, 2048, 2048}, true), "2.0KB");
}

using NetworkJobControlTest = WindowTest;

TEST_F(NetworkJobControlTest, FollowsAndCancelsADownload) {
    WebServer server;
    server.Serve("/slow",
                 {.body = std::string(1000000, 'x'), .chunked = true, .piece_size = 1000, .piece_delay = 0.05});
    auto* control = new NetworkJobControl(NewFrame(), context());
    Show(control, {400, 60});
    auto& stop = Find<wxBitmapButton>(*control, 1);
    EXPECT_FALSE(stop.IsEnabled());

    const auto job = std::make_shared<NetworkJob>("GET", server.GetURL("/slow"));
    control->SetNetworkJob(job);
    context().network_engine().AddJob(job);
    ASSERT_TRUE(WaitFor([&] { return HasText(GetTexts(*control), "B/s"); }));
    EXPECT_TRUE(Find<Gauge>(*control).IsPulsing());
    Screenshot(*control, "network job");

    Click(stop);
    ASSERT_TRUE(WaitFor([&] { return !stop.IsEnabled(); }));
    EXPECT_THAT(GetTexts(*control), testing::HasSubstr("Cancelled by user."));
    EXPECT_FALSE(Find<Gauge>(*control).IsPulsing());

    control->ClearNetworkJob();
    EXPECT_EQ(GetTexts(*control), "");
}

}  // namespace
}  // namespace tarvel::client
