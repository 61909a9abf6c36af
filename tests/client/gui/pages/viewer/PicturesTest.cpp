#include <fstream>

#include "client/gui/pages/viewer/MediaButtons.h"
#include "client/gui/pages/viewer/MediaContainer.h"
#include "client/gui/pages/viewer/StaticImage.h"
#include "client/media/lists/PageTopics.h"
#include "client/media/rendering/RenderedImageCache.h"
#include "client/media/store/ClientFilesManager.h"
#include "tests/client/gui/pages/viewer/ViewerFixture.h"

namespace tarvel::client {

namespace {

using namespace test;
using PicturesTest = ViewerFixture;

// Red and green above blue and yellow.
std::string Quarters(int width, int height) {
    std::string graph;
    for (const char* colour : {"red", "lime", "blue", "yellow"}) {
        graph += fmt::format("color={0}:s={1}x{2},format=rgb24[{0}];", colour, width / 2, height / 2);
    }
    return graph + "[red][lime][blue][yellow]xstack=grid=2x2";
}

TEST_F(PicturesTest, FitsZoomsAndPansWithoutALargeWindow) {
    auto& viewer = Open({Make("a.png", Quarters(2400, 1200))});
    ASSERT_TRUE(WaitForPixel(viewer, {1, 101}, RED));
    WaitForPixel(viewer, {798, 498}, YELLOW);
    WaitForPixel(viewer, {400, 98}, WHITE);
    Screenshot(viewer, "viewer_picture");

    for (int step = 0; step < 20; ++step) Run(viewer, "zoom_in");
    EXPECT_EQ(viewer.GetCurrentZoom(), 20);
    EXPECT_EQ(Find<StaticImage>(viewer).GetSize(), wxSize(800, 600));
    ASSERT_TRUE(WaitForPixel(viewer, {5, 5}, RED));
    WaitForPixel(viewer, {340, 240}, RED);
    WaitForPixel(viewer, {460, 240}, GREEN);
    WaitForPixel(viewer, {340, 360}, BLUE);
    WaitForPixel(viewer, {460, 360}, YELLOW);

    const auto drag = [&](wxEventType type, wxPoint position) {
        wxMouseEvent event(type);
        event.SetPosition(position);
        event.SetLeftDown(type != wxEVT_LEFT_UP);
        event.SetEventObject(&Find<StaticImage>(viewer));
        Find<StaticImage>(viewer).HandleWindowEvent(event);
    };
    drag(wxEVT_LEFT_DOWN, {400, 300});
    drag(wxEVT_MOTION, {700, 500});
    drag(wxEVT_LEFT_UP, {700, 500});
    drag(wxEVT_MOTION, {100, 100});
    WaitForPixel(viewer, {640, 440}, RED);
    WaitForPixel(viewer, {760, 560}, YELLOW);

    PressKey(viewer, 'Z');
    EXPECT_EQ(viewer.GetCurrentZoom(), 1);
    PressKey(viewer, 'Z');
    WaitForPixel(viewer, {400, 98}, WHITE);
    WaitForPixel(viewer, {402, 302}, YELLOW);

    // Partly beyond the left edge.
    for (int step = 0; step < 3; ++step) PressKey(viewer, WXK_LEFT, wxMOD_SHIFT);
    WaitForPixel(viewer, {200, 200}, RED);
    WaitForPixel(viewer, {204, 200}, GREEN);
    WaitForPixel(viewer, {604, 200}, WHITE);
}

TEST_F(PicturesTest, TransparencyShowsTheBackground) {
    auto& viewer = Open({Make("a.png", "color=red:s=80x60,format=rgba,geq=r=255:g=0:b=0:a='128*gte(X,40)'")});
    WaitForPixel(viewer, {600, 300}, 0xff7f7f);
    WaitForPixel(viewer, {200, 300}, WHITE);

    context().options().SetColour(COLOUR_MEDIA_BACKGROUND, "default", {0, 0, 255});
    context().publisher().pub(topic::notify_new_colourset);
    WaitForPixel(viewer, {600, 300}, 0x80007f);
    WaitForPixel(viewer, {200, 300}, BLUE);
}

TEST_F(PicturesTest, ATurnedPhotoStandsUpright) {
    const auto path = MakeWithFFMPEG(sources_.path() / "a.jpg", Quarters(300, 200), "-frames:v 1");
    std::ifstream input(path, std::ios::binary);
    std::string bytes{std::istreambuf_iterator<char>(input), {}};
    const std::string orientation_6(
        "\xff\xe1\0\x22"
        "Exif\0\0MM\0\x2a\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0",
        36);
    std::ofstream(path, std::ios::binary) << bytes.insert(2, orientation_6);

    auto& viewer = Open({Read(client().ImportFile(path))});
    WaitForPixel(viewer, {210, 100}, BLUE);
    WaitForPixel(viewer, {590, 100}, RED);
    WaitForPixel(viewer, {590, 500}, GREEN);
    WaitForPixel(viewer, {190, 500}, WHITE);
}

TEST_F(PicturesTest, NeighboursAreReadyBeforeTheyAreShown) {
    const std::vector files{Make("a.png", "color=red:s=80x60"), Make("b.png", "color=blue:s=80x60")};
    auto& viewer = Open(files);
    ASSERT_TRUE(WaitFor([&] { return viewer.GetPrefetchedImage(files[1]->GetHash()).data() != nullptr; }));
    // Without the file and the cache, only the prefetched picture is left to show.
    context().image_cache().Clear();
    std::filesystem::remove(context().files().GetFilePath(files[1]->GetHash()));
    PressKey(viewer, WXK_RIGHT);
    WaitForPixel(viewer, {400, 300}, BLUE);
    EXPECT_TRUE(WaitFor([&] { return !client().TakeErrors().empty(); }));
}

TEST_F(PicturesTest, AMissingFileIsReportedOnceAndShowsTheBackground) {
    const std::vector files{Make("a.png", "color=red:s=80x60"), MakeFilm()};
    for (const MediaResultPtr& file : files) {
        std::filesystem::remove(context().files().GetFilePath(file->GetHash()));
        auto& viewer = Open({file});
        std::vector<std::string> errors;
        ASSERT_TRUE(WaitFor([&] { return !(errors = client().TakeErrors()).empty(); }));
        EXPECT_EQ(errors.size(), 1);
        Run(viewer, "zoom_out");
        WaitUntilPainted(viewer);
        WaitForPixel(viewer, {400, 300}, WHITE);
        EXPECT_TRUE(WaitFor([&] { return Find<MediaContainer>(viewer).ReadyToSlideshow(); }));
        PressKey(viewer, WXK_ESCAPE);
        ASSERT_TRUE(WaitUntilClosed());
    }
}

TEST_F(PicturesTest, FilesShowThemselvesOnceTheirDriveIsBack) {
    for (const MediaResultPtr& file : {Make("a.png", "color=red:s=80x60"), MakeFilm()}) {
        const auto location = context().files().GetLocation(FileStoreFolders::GetFilePrefix(file->GetHash()));
        const auto away = location.string() + " away";
        std::filesystem::rename(location, away);
        auto& viewer = Open({file});
        ASSERT_TRUE(WaitFor([&] { return Find<MediaContainer>(viewer).ReadyToSlideshow(); }));
        WaitForPixel(viewer, {400, 200}, WHITE);
        std::filesystem::rename(away, location);
        EXPECT_TRUE(WaitFor([&] { return GetPixel(viewer, {400, 200}) != WHITE; }));
        EXPECT_THAT(client().TakeErrors(), testing::IsEmpty());
        PressKey(viewer, WXK_ESCAPE);
        ASSERT_TRUE(WaitUntilClosed());
    }
}

TEST_F(PicturesTest, ButtonsStandInForTheFile) {
    SetShowAction(IMAGE_PNG, MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED);
    SetShowAction(VIDEO_MKV, MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON);
    const auto opened = sources_.path() / "opened";
    context().options().SetMimeLaunch(VIDEO_MKV, fmt::format("cp %path% {}", opened.string()));
    auto& viewer = Open({Make("a.png", Quarters(400, 200)), MakeFilm()});

    WaitForPixel(viewer, {100, 200}, RED);
    Screenshot(viewer, "viewer_embed_button");
    EXPECT_TRUE(FindAll<StaticImage>(viewer).empty());
    SendMouseEvent(Find<EmbedButton>(viewer), wxEVT_LEFT_DOWN);
    WaitForPixel(viewer, {390, 290}, RED);

    PressKey(viewer, WXK_RIGHT);
    ASSERT_TRUE(WaitFor([&] { return GetPixel(viewer, {400, 260}) < 0x808080; }));
    Screenshot(viewer, "viewer_open_externally");
    Click(Find<wxButton>(Find<OpenExternallyPanel>(viewer)));
    EXPECT_TRUE(WaitFor([&] { return std::filesystem::exists(opened); }));
}

}  // namespace

}  // namespace tarvel::client
