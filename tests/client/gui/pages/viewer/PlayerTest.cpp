#include <fstream>

#include <fmt/format.h>

#include "client/gui/pages/viewer/Animation.h"
#include "client/gui/pages/viewer/AnimationBar.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/ScopeExit.h"
#include "tests/client/gui/pages/viewer/ViewerFixture.h"

namespace tarvel::client {

namespace {

using namespace test;
using PlayerTest = ViewerFixture;

bool WaitForFrame(Canvas& viewer, unsigned index) {
    return WaitForPixel(viewer, {400, 280}, (2 * index + 20) * 0x010101, 0);
}

TEST_F(PlayerTest, SeeksAndStepsToTheRightFrame) {
    SetShowAction(VIDEO_MKV, MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL_PAUSED);
    ChangeLegacyOptions([](LegacyOptions& options) { options.animation_start_position = 0.5; });
    context().options().SetInteger("video_buffer_size_mb", 3);  // 13 frames, so that the decoder has to seek
    auto& viewer = Open({MakeFilm()});
    ASSERT_TRUE(WaitForFrame(viewer, 49));
    auto& bar = Find<AnimationBar>(viewer);
    EXPECT_THAT(bar.GetText(), testing::StartsWith("50/100 - 1.96"));
    Screenshot(viewer, "viewer_player");

    for (const auto& [x, frame] : {std::pair(319, 99), {0, 0}, {255, 80}, {68, 20}, {0, 0}}) {
        SendMouseEvent(bar, wxEVT_LEFT_DOWN, {x, 5});
        SendMouseEvent(bar, wxEVT_LEFT_UP, {x, 5});
        ASSERT_TRUE(WaitForFrame(viewer, frame));
    }
    EXPECT_FALSE(Find<Animation>(viewer).IsPlaying());
    PressKey(viewer, 'B', wxMOD_CONTROL);
    WaitForFrame(viewer, 99);
    PressKey(viewer, 'N', wxMOD_CONTROL);
    PressKey(viewer, 'N', wxMOD_CONTROL);
    WaitForFrame(viewer, 1);

    // The frame stays through a zoom that needs another decoder, and one that is larger than the canvas.
    Run(viewer, "zoom_out");
    WaitForPixel(viewer, {300, 280}, WHITE);
    PressKey(viewer, 'N', wxMOD_CONTROL);
    WaitForFrame(viewer, 2);
    for (int step = 0; step < 6; ++step) Run(viewer, "zoom_in");
    WaitForPixel(viewer, {799, 599}, 24 * 0x010101, 0);
}

TEST_F(PlayerTest, PausesOnAClickAndWhileTheScanbarIsHeld) {
    auto& viewer = Open({MakeFilm()});
    auto& player = Find<Animation>(viewer);
    ASSERT_TRUE(WaitFor([&] { return player.CurrentFrame() > 2; }));
    SendMouseEvent(Find<AnimationBar>(viewer), wxEVT_LEFT_DOWN, {255, 5});
    WaitForFrame(viewer, 80);
    SendMouseEvent(Find<AnimationBar>(viewer), wxEVT_LEFT_UP, {255, 5});
    EXPECT_TRUE(WaitFor([&] { return player.HasPlayedOnceThrough(); }));

    SendMouseEvent(player, wxEVT_LEFT_DOWN);
    EXPECT_FALSE(player.IsPlaying());
    const int64_t frame = player.CurrentFrame();
    WaitForFrame(viewer, static_cast<unsigned>(frame));
    EXPECT_TRUE(WaitFor([&] { return player.IsAtRest(); }));
    SendMouseEvent(player, wxEVT_LEFT_DOWN);
    EXPECT_TRUE(WaitFor([&] { return player.CurrentFrame() != frame; }));
}

TEST_F(PlayerTest, PlaysOnWhileTheFramesOfANewSizeAreDecoded) {
    // Black and white columns, of which a smaller picture makes a grey.
    auto& viewer = Open(
        {Make("film.mkv", "color=black:s=320x240:r=25,format=gray,geq=lum=255*mod(X\\,2)", "-frames:v 250 -c:v ffv1")});
    auto& player = Find<Animation>(viewer);
    while (viewer.GetCurrentZoom() > 0.5) Run(viewer, "zoom_out");
    ASSERT_TRUE(WaitForPixel(viewer, {401, 290}, 0x808080, 40));
    ASSERT_TRUE(WaitFor([&] { return player.CurrentFrame() > 2; }));

    TemporaryFolder programs;
    std::ofstream(programs / "ffmpeg") << fmt::format(
        "#!/bin/sh\nwhile [ ! -e '{}/go' ]; do sleep 0.01; done\nPATH='{}' exec ffmpeg \"$@\"\n",
        programs.path().string(), getenv("PATH"));
    std::filesystem::permissions(programs / "ffmpeg", std::filesystem::perms::owner_all);
    const std::string path = getenv("PATH");
    setenv("PATH", fmt::format("{}:{}", programs.path().string(), path).c_str(), 1);
    const ScopeExit restore([&] { setenv("PATH", path.c_str(), 1); });

    while (viewer.GetCurrentZoom() < 1) Run(viewer, "zoom_in");
    const int64_t frame = player.CurrentFrame();
    EXPECT_TRUE(WaitFor([&] { return player.CurrentFrame() > frame + 20; }, 20));
    std::ofstream(programs / "go").close();
    WaitForPixel(viewer, {401, 290}, WHITE);
    WaitForPixel(viewer, {400, 290}, 0);
}

TEST_F(PlayerTest, ASlideshowWaitsForAnimationsAndPassesABrokenOne) {
    const auto gif = Make("a.gif", "testsrc=s=64x48:r=20", "-frames:v 10");
    const auto film = MakeFilm(200);
    const auto path = context().files().GetFilePath(film->GetHash());
    std::filesystem::permissions(path, std::filesystem::perms::owner_write, std::filesystem::perm_options::add);
    std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);
    auto& viewer = Open({Make("a.png", "color=red:s=80x60"), gif, film, Make("b.png", "color=blue:s=80x60")});

    OnNextMenu([](wxMenu& menu) { ChooseMenuItem(menu, {"start slideshow", "very fast"}); });
    SendMouseEvent(viewer, wxEVT_RIGHT_DOWN);
    int64_t last_gif_frame = 0;
    ASSERT_TRUE(WaitFor([&] {
        if (viewer.GetIndexString() == "2/4") {
            last_gif_frame = std::max(last_gif_frame, Find<Animation>(viewer).CurrentFrame());
        }
        return viewer.GetIndexString() == "4/4";
    }));
    EXPECT_EQ(last_gif_frame, 9);
    PressKey(viewer, WXK_SPACE);
    EXPECT_FALSE(viewer.IsSlideshowRunning());
    PressKey(viewer, WXK_SPACE);
    EXPECT_TRUE(viewer.IsSlideshowRunning());
}

TEST_F(PlayerTest, ASlideshowStaysOnTheFileThatTheUserEdits) {
    auto& viewer = Open(MakePictures(3));
    const auto moves = [&](double seconds) {
        const std::string index = viewer.GetIndexString();
        return WaitFor([&] { return viewer.GetIndexString() != index; }, seconds);
    };
    OnNextMenu([](wxMenu& menu) { ChooseMenuItem(menu, {"start slideshow", "custom interval"}); });
    OnNextDialog([](wxDialog& dialog) {
        Find<wxTextCtrl>(dialog).SetValue("0,08");
        Click(dialog, "ok");
    });
    SendMouseEvent(viewer, wxEVT_RIGHT_DOWN);
    ASSERT_TRUE(moves(10));

    OnNextDialog([&](wxDialog& dialog) {
        EXPECT_FALSE(moves(1)) << "the question is about the file in view";
        Click(dialog, "cancel");
    });
    PressKey(viewer, WXK_DELETE);
    EXPECT_TRUE(moves(10));

    PressKey(viewer, WXK_F3);
    wxTopLevelWindow& tags = *FindTopLevelWindow("manage tags");
    WaitUntilPainted(tags);
    Activate(tags);
    ASSERT_TRUE(WaitFor([&] { return TLPHasFocus(&tags); }));
    EXPECT_FALSE(moves(1));
    tags.Close();
    EXPECT_TRUE(moves(10));
}

}  // namespace

}  // namespace tarvel::client
