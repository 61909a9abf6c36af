#include <gtest/gtest.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/pages/viewer/AnimationBar.h"
#include "client/gui/pages/viewer/CanvasMediaListFilterArchiveDelete.h"
#include "client/gui/pages/viewer/Zoom.h"

namespace tarvel::client {

namespace {

MediaSingleton MakeMedia(int width, int height, Mime mime = IMAGE_PNG) {
    FileInfoManager info;
    info.mime = mime;
    info.width = width;
    info.height = height;
    return MediaSingleton(
        std::make_shared<MediaResult>(info, std::make_shared<TagsManager>(ServiceKeysToStatusesToTags(), nullptr),
                                      std::make_shared<LocationsManager>(), std::make_shared<RatingsManager>(),
                                      std::make_shared<FileViewingStats>()));
}

ZoomRules MakeRules(MediaViewerScale scale, bool exact) {
    return {scale, scale, exact, ClientOptions().GetMediaZooms()};
}

TEST(Zoom, DefaultZoomInACanvasOf1000Pixels) {
    constexpr auto FULL = MEDIA_VIEWER_SCALE_100, REGULAR = MEDIA_VIEWER_SCALE_MAX_REGULAR,
                   FIT = MEDIA_VIEWER_SCALE_TO_CANVAS;
    const struct {
        int width, height;
        Mime mime;
        MediaViewerScale scale;
        bool exact;
        double zoom;
    } cases[] = {
        {2000, 1000, IMAGE_PNG, FIT, false, 0.5},
        {2000, 1000, IMAGE_PNG, REGULAR, false, 0.3},
        {2000, 1000, IMAGE_PNG, REGULAR, true, 0.5},
        {2000, 1000, IMAGE_PNG, FULL, false, 1},
        {1000, 1000, IMAGE_PNG, REGULAR, false, 1},
        {250, 250, IMAGE_PNG, REGULAR, true, 2},
        {200000, 10, IMAGE_PNG, REGULAR, false, 0.005},
        {490, 490, VIDEO_MP4, FIT, false, 2},
        {0, 100, IMAGE_PNG, FIT, false, 1},
    };
    for (const auto& test : cases) {
        const CanvasZooms zooms =
            CalculateCanvasZooms(MakeMedia(test.width, test.height, test.mime), {1000, 1000},
                                 MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL, MakeRules(test.scale, test.exact));
        EXPECT_DOUBLE_EQ(zooms.default_zoom, test.zoom) << "case " << &test - cases;
    }
}

TEST(Zoom, StepsIncludeTheCanvasZoom) {
    const struct {
        double zoom;
        bool exact;
        std::optional<double> smaller, larger;
    } cases[] = {
        {0.5, false, 0.3, 0.6}, {0.6, false, 0.5, 0.7}, {20, false, 10, {}}, {0.01, false, {}, 0.05},
        {1, true, 0.6, 2},      {0.6, true, 0.5, 1},    {3, true, 2, 4},     {0.25, true, 0.125, 0.5},
    };
    for (const auto& test : cases) {
        const ZoomRules rules = MakeRules(MEDIA_VIEWER_SCALE_100, test.exact);
        EXPECT_EQ(GetSmallerZoom(test.zoom, 0.6, rules), test.smaller) << test.zoom;
        EXPECT_EQ(GetLargerZoom(test.zoom, 0.6, rules), test.larger) << test.zoom;
    }
}

TEST(Zoom, Rounding) {
    EXPECT_EQ(CalculateMediaSize(MakeMedia(5, 7), 0.5), wxSize(2, 4));
    EXPECT_EQ(CalculateMediaSize(MakeMedia(10000, 1), 0.1), wxSize(1000, 1));
    EXPECT_EQ(GetCentredPosition({103, 97}, {100, 100}), wxPoint(-2, 1));
}

TEST(Scanbar, EndsAndNarrowBars) {
    EXPECT_EQ(GetFrameFromScanbarX(-20, 210, 101), 0);
    EXPECT_EQ(GetFrameFromScanbarX(105, 210, 101), 50);
    EXPECT_EQ(GetFrameFromScanbarX(209, 210, 101), 100);
    EXPECT_EQ(GetFrameFromScanbarX(7, 10, 101), 0);
}

TEST(ArchiveDeleteJobs, DeletesInChunksBeforeArchiving) {
    const auto make_hash = [](int number) { return Hash::FromHex(fmt::format("{:064x}", number)); };
    Hashes deleted;
    for (int i = 0; i < 130; ++i) deleted.insert(make_hash(i));
    std::vector<std::pair<ContentUpdateAction, size_t>> written;
    for (const auto& job : MakeArchiveDeleteJobs({make_hash(500)}, deleted).jobs) {
        const ContentUpdate& update = job.begin()->second.at(0);
        written.emplace_back(update.GetAction(), update.GetHashes().size());
    }
    EXPECT_EQ(written, (decltype(written){{CONTENT_UPDATE_DELETE, 64},
                                          {CONTENT_UPDATE_DELETE, 64},
                                          {CONTENT_UPDATE_DELETE, 2},
                                          {CONTENT_UPDATE_ARCHIVE, 1}}));
}

}  // namespace

}  // namespace tarvel::client
