#include <random>

#include "client/media/rendering/RasterContainerVideo.h"
#include "client/media/rendering/RenderedImageCache.h"
#include "client/media/results/MediaResult.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/files/reading/InputFile.h"
#include "foundation/runtime/system/Processes.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/FileStore.h"

namespace tarvel::client {
namespace {

class Rendering : public FileStore {
protected:
    // 80 grey frames at 30 a second; frame n has the brightness 20 (n mod 13).
    MediaResultPtr ImportClip(const std::string& name, const std::vector<std::string>& settings) {
        std::vector<std::string> command = {
            "ffmpeg", "-f", "lavfi", "-i", "color=s=64x48:r=30,format=gray,geq=lum='20*mod(N,13)'", "-frames:v", "80"};
        command.insert(command.end(), settings.begin(), settings.end());
        command.push_back(folder_ / name);
        RunProcess(command);
        const auto bytes = InputFile(folder_ / name).ReadAt(0, 1 << 20);
        return GetMedia(*Import(Bytes(bytes.data(), bytes.size())).hash);
    }
};

TEST_F(Rendering, PlayingAndSeekingGiveTheRightFrames) {
    options_.SetInteger("video_buffer_size_mb", 0);  // the smallest window, so that every jump seeks
    for (const auto& media : {ImportClip("a.mp4", {"-pix_fmt", "yuv420p", "-qp", "1"}), ImportClip("a.gif", {})}) {
        ASSERT_EQ(media->GetNumFrames(), 80);
        RasterContainerVideo video(media->GetFileInfoManager(), Resolution{32, 24});
        video.Start(workers_, *files_, options_, 78);
        for (int index : {78, 79, 0, 1, 2, 45, 3, 72}) {
            video.GetReadyForFrame(index);
            ASSERT_TRUE(test::WaitFor([&] { return video.HasFrame(index); })) << index;
            const PixelArray frame = video.GetFrame(index)->GetPixels();
            EXPECT_EQ(frame.GetResolution(), (Resolution{32, 24}));
            EXPECT_NEAR(frame.data()[1], 20 * (index % 13), 6) << media->GetMime();
        }
        EXPECT_NEAR(video.GetTotalDuration(), 2667, 15);
    }
}

TEST_F(Rendering, JumpsThatFollowEachOtherTooFastStillGivePictures) {
    options_.SetInteger("video_buffer_size_mb", 0);
    const auto media = ImportClip("a.mp4", {"-pix_fmt", "yuv420p"});
    RasterContainerVideo video(media->GetFileInfoManager());
    video.Start(workers_, *files_, options_);
    ASSERT_TRUE(test::WaitFor([&] { return video.HasFrame(0); }));
    EXPECT_EQ(video.TakeInterimFrame(), nullptr);
    int index = 0;
    EXPECT_TRUE(test::WaitFor([&] {
        index = (index + 37) % 80;
        video.GetReadyForFrame(index);
        return video.TakeInterimFrame() != nullptr;
    }));
    EXPECT_TRUE(test::WaitFor([&] { return video.HasFrame(index); }));
    EXPECT_EQ(video.TakeInterimFrame(), nullptr);
}

TEST_F(Rendering, AMissingFileIsReportedOnce) {
    const auto picture = GetMedia(*Import(MakeJpeg(1)).hash);
    const auto clip = ImportClip("a.gif", {});
    for (const auto& path : ListStore()) std::filesystem::remove(path);
    test::ShownErrors shown;

    const auto cache = std::make_shared<RenderedImageCache>(workers_, *files_, options_, LegacyOptions());
    cache->LoadNow(*picture);
    const auto image = cache->GetImageRenderer(*picture);
    RasterContainerVideo video(clip->GetFileInfoManager());
    video.Start(workers_, *files_, options_);
    ASSERT_TRUE(test::WaitFor([&] { return image->HasFailed() && video.HasFailed() && shown.Get().size() >= 2; }));
    EXPECT_EQ(shown.Get().size(), 2);
}

TEST_F(Rendering, ADriveThatIsAwayIsReportedOnceUntilItIsBackAndAShortCutNever) {
    std::vector<MediaResultPtr> pictures;
    for (int i = 0; i < 7; ++i) pictures.push_back(GetMedia(*Import(MakeJpeg(i)).hash));
    const auto cache = std::make_shared<RenderedImageCache>(workers_, *files_, options_, LegacyOptions());
    test::ShownErrors shown;
    const auto unplugged = folder_ / "unplugged";
    const auto fails = [&](int i) {
        const auto image = cache->GetImageRenderer(*pictures[i]);
        EXPECT_TRUE(PassTimeUntil([&] { return image->IsReady(); }));
        return image->IsDriveAway();
    };
    std::filesystem::rename(location_, unplugged);
    EXPECT_TRUE(fails(0));
    const auto next = cache->GetImageRenderer(*pictures[1]);
    EXPECT_TRUE(test::WaitFor([&] { return next->IsReady(); }));  // at once: pictures of other drives are behind it
    EXPECT_TRUE(next->IsDriveAway());
    EXPECT_THAT(shown.Get(), testing::ElementsAre(testing::HasSubstr("Everything else goes on")));
    std::filesystem::rename(unplugged, location_);
    EXPECT_FALSE(fails(2));
    std::filesystem::rename(location_, unplugged);
    for (int i : {3, 4}) EXPECT_TRUE(fails(i));
    EXPECT_EQ(shown.Get().size(), 2);
    std::filesystem::rename(unplugged, location_);
    EXPECT_FALSE(fails(5));

    std::filesystem::rename(location_, unplugged);
    const auto image = cache->GetImageRenderer(*pictures[6]);
    clock_.Advance(1);
    std::filesystem::rename(unplugged, location_);
    EXPECT_TRUE(PassTimeUntil([&] { return image->IsReady(); }));
    EXPECT_FALSE(image->HasFailed());
    EXPECT_EQ(shown.Get().size(), 2);
}

TEST_F(Rendering, AnEvictedImageThatIsStillHeldIsNotDecodedAgain) {
    const auto first = GetMedia(*Import(MakeJpeg(1)).hash), second = GetMedia(*Import(MakeJpeg(2)).hash);
    LegacyOptions legacy;
    legacy.fullscreen_cache_size = 1;
    const auto cache = std::make_shared<RenderedImageCache>(workers_, *files_, options_, legacy);
    const auto held = cache->LoadNow(*first);
    const std::weak_ptr<ImageRenderer> dropped = cache->LoadNow(*second);
    ASSERT_FALSE(cache->HasImageRenderer(first->GetHash()));
    EXPECT_EQ(cache->GetImageRenderer(*first), held);
    EXPECT_TRUE(dropped.expired());
}

// Whatever the player asks for must arrive, within the memory allowed, and playing on must not seek.
TEST(FrameBuffer, RandomPlayback) {
    const auto frame = GenerateTarvelBitmapFromPixelArray({{1, 1}, 3, AllocateEmptyPixels(3)}, false);
    std::mt19937 random(1);
    for (int64_t num_frames : {1, 2, 4, 17, 18, 200}) {
        for (int64_t length : {0, 16, 48}) {
            SCOPED_TRACE(fmt::format("{} frames, {} in memory", num_frames, length));
            FrameBuffer buffer(num_frames, 1e6, {1, 1}, 3 * length);
            int64_t shown = 0, position = 0;
            const auto render = [&] {
                const auto index = buffer.ChooseNext(position);
                if (!index) return false;
                buffer.Store(*index, frame);
                return std::exchange(position, (*index + 1) % num_frames) != *index;  // whether that was a seek
            };
            for (int step = 0; step < 2000; ++step) {
                const bool plays = step < 500 || random() % 4 != 0;
                shown = (plays ? shown + (step > 0) : static_cast<int64_t>(random())) % num_frames;
                buffer.MoveTo(shown);
                int seeks = 0;
                for (int i = 0; i < 2 * length + 6 && (!buffer.Find(shown) || random() % 2); ++i) seeks += render();
                ASSERT_TRUE(buffer.Find(shown)) << step;
                ASSERT_LE(seeks, step < 500 ? 0 : 2) << step;
                const auto is_stored = [&](int64_t index) { return buffer.Find(index) != nullptr; };
                ASSERT_LE(std::ranges::count_if(std::views::iota(int64_t{0}, num_frames), is_stored), 2 * length + 4);
            }
        }
    }
}

TEST(ViewerResize, APartIsThatPartOfTheWhole) {
    const auto pixels = AllocatePixels(200 * 100 * 3);
    for (int i = 0; i < 200 * 100; ++i) {
        std::ranges::copy(std::array{i % 200, i / 200 * 2, 0}, pixels.get() + i * 3);
    }
    const PixelArray picture({200, 100}, 3, pixels);
    const ClientOptions options;
    for (Resolution target : {Resolution{140, 70}, {200, 100}, {730, 365}}) {
        const PixelArray whole = ResizePixelArrayForMediaViewer(IMAGE_PNG, picture, target, options);
        const PixelArray part = ResizePixelArrayForMediaViewer(IMAGE_PNG, picture, target, {90, 31, 20, 9999}, options);
        ASSERT_EQ(part.GetResolution(), (Resolution{20, target.height - 31}));
        for (int c = 0; c < 2; ++c) EXPECT_NEAR(part.data()[c], whole.data()[(31 * target.width + 90) * 3 + c], 2);
    }
    const PixelArray corner =
        ResizePixelArrayForMediaViewer(IMAGE_PNG, picture, {40'000, 20'000}, {39'990, 19'990, 10, 10}, options);
    EXPECT_NEAR(corner.data()[0], 199, 1);
}

}  // namespace
}  // namespace tarvel::client
