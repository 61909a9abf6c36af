#include <gmock/gmock.h>

#include "client/media/maintenance/FilesMaintenanceManager.h"
#include "client/media/rendering/ThumbnailCache.h"
#include "foundation/files/images/ImageHandling.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/SilentDrive.h"
#include "tests/support/client/FileStore.h"

namespace tarvel::client {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

const Bytes PAGE{"page"};

class ThumbnailCacheTest : public FileStore {
protected:
    ~ThumbnailCacheTest() override {
        cache_->Shutdown();
        const std::weak_ptr<ThumbnailCache> running = std::exchange(cache_, nullptr);  // its thread holds it
        const auto is_its_own = [](const ThreadSummary& worker) { return worker.job == "DAEMONWaterfall"; };
        EXPECT_TRUE(PassTimeUntil(
            [&] { return running.expired() && std::ranges::none_of(workers_.GetLongRunningWorkers(), is_its_own); }));
        maintenance_->Shutdown();  // takes its lock, after the last thread that used it
    }

    // A file of 200x100, whose thumbnail should have 150x75.
    MediaResultPtr AddFile(int number) { return GetMedia(*Import(MakeJpeg(number)).hash); }
    void SetThumbnail(const MediaResultPtr& file, const Bytes& bytes) {
        files_->AddThumbnailFromBytes(file->GetHash(), bytes, true);
    }
    Resolution GetStoredSize(const MediaResultPtr& file) {
        return GeneratePixelArray(files_->GetThumbnailPath(*file), IMAGE_JPEG).GetResolution();
    }
    std::filesystem::path MoveToDrive(const std::string& prefix) {
        const std::filesystem::path drive = folder_ / "drive";
        std::filesystem::create_directory(drive);
        std::filesystem::rename(location_ / prefix, drive / prefix);
        db_->WriteSynchronous(action::relocate_client_files, prefix, drive);
        files_->Initialise();
        return drive;
    }
    // The same file as one of another type. The loader goes by a thumbnail's content.
    static MediaResultPtr WithMime(const MediaResultPtr& file, Mime mime) {
        FileInfoManager info = file->GetFileInfoManager();
        info.mime = mime;
        return std::make_shared<MediaResult>(info, file->GetTagsManager(), file->GetLocationsManager(),
                                             file->GetRatingsManager(), file->GetFileViewingStats());
    }

    test::ShownErrors shown_;
    std::shared_ptr<FilesMaintenanceManager> maintenance_ =
        std::make_shared<FilesMaintenanceManager>(*db_, publisher_, workers_, options_, *files_, host_, folder_.path());
    std::shared_ptr<ThumbnailCache> cache_ =
        std::make_shared<ThumbnailCache>(publisher_, options_, legacy_options_, *files_, *maintenance_);
};

TEST_F(ThumbnailCacheTest, ServesStoredThumbnailsAtTheRightSize) {
    const struct {
        Resolution stored, served, stored_afterwards;
    } cases[] = {
        {{150, 75}, {150, 75}, {150, 75}},
        {{75, 150}, {75, 150}, {75, 150}},  // turned
        {{300, 150}, {150, 75}, {150, 75}},
        {{50, 25}, {150, 75}, {50, 25}},  // until it is regenerated
    };
    int number = 0;
    for (const auto& [stored, served, stored_afterwards] : cases) {
        SCOPED_TRACE(stored.width);
        const MediaResultPtr file = AddFile(++number);
        SetThumbnail(file, MakeJpeg(number, stored.width, stored.height));
        EXPECT_FALSE(cache_->GetCachedThumbnail(*file));
        EXPECT_EQ(cache_->GetThumbnail(file)->GetPixels().GetResolution(), served);
        EXPECT_TRUE(cache_->HasThumbnailCached(*file));
        EXPECT_EQ(GetStoredSize(file), stored_afterwards);
    }
    EXPECT_THAT(shown_.Get(), ElementsAre());
}

TEST_F(ThumbnailCacheTest, ASmallThumbnailIsRegeneratedOrScheduledWhenCancelled) {
    const MediaResultPtr shown = AddFile(1), scrolled_away = AddFile(2);
    publisher_.Process();  // each import clears the cache of its file
    for (const MediaResultPtr& file : {shown, scrolled_away}) {
        SetThumbnail(file, MakeJpeg(3, 50, 25));
        cache_->GetThumbnail(file);
    }
    cache_->CancelWaterfall(PAGE, {scrolled_away});
    EXPECT_EQ(db_->Read(action::file_maintenance_get_job, {})->first, std::vector{scrolled_away->GetHash()});

    cache_->Start(workers_);
    EXPECT_TRUE(PassTimeUntil([&] {
        publisher_.Process();
        return !cache_->HasThumbnailCached(*shown);
    }));
    EXPECT_EQ(GetStoredSize(shown), (Resolution{150, 75}));
    EXPECT_EQ(GetStoredSize(scrolled_away), (Resolution{50, 25}));
}

TEST_F(ThumbnailCacheTest, DamageIsRepairedOrReportedOnce) {
    const MediaResultPtr repairable = AddFile(1), lost = AddFile(2), also_lost = AddFile(3);
    SetThumbnail(repairable, Bytes("garbage"));
    SetThumbnail(lost, Bytes("garbage"));
    std::filesystem::remove(files_->GetThumbnailPath(*also_lost));
    for (const auto& file : {lost, also_lost}) std::filesystem::remove(files_->GetFilePath(file->GetHash()));

    EXPECT_EQ(cache_->GetThumbnail(repairable)->GetSize(), (Resolution{150, 75}));
    const TarvelBitmapPtr placeholder = cache_->GetThumbnail(lost);
    EXPECT_EQ(cache_->GetThumbnail(also_lost), placeholder);
    EXPECT_EQ(cache_->GetCachedThumbnail(*lost), placeholder);
    EXPECT_THAT(shown_.Get(), ElementsAre(AllOf(HasSubstr("A thumbnail error has occurred."),
                                                HasSubstr("An attempt to regenerate it failed."))));
}

TEST_F(ThumbnailCacheTest, TheWaterfallRendersCheapTypesFirst) {
    const MediaResultPtr video = WithMime(AddFile(1), VIDEO_WEBM), gif = WithMime(AddFile(2), IMAGE_GIF);
    const MediaResultPtr jpeg = AddFile(3), pdf = WithMime(AddFile(4), APPLICATION_PDF), cancelled = AddFile(5);
    std::vector<MediaResultPtr> rendered;
    publisher_.sub(topic::waterfall_thumbnails, std::weak_ptr(cache_), [&](const Bytes& page_key, const auto& loaded) {
        EXPECT_EQ(page_key, PAGE);
        for (const LoadedThumbnail& thumbnail : loaded) rendered.push_back(thumbnail.file);
    });
    cache_->Waterfall(PAGE, {video, cancelled, gif, jpeg, pdf});
    cache_->CancelWaterfall(PAGE, {cancelled});
    cache_->CancelWaterfall(Bytes("another page"), {gif});
    cache_->Start(workers_);
    cache_->WaitUntilFree();
    EXPECT_TRUE(PassTimeUntil([&] {
        publisher_.Process();
        return rendered.size() >= 4;
    }));
    EXPECT_THAT(rendered, ElementsAre(pdf, jpeg, gif, video));
}

TEST_F(ThumbnailCacheTest, ThoseOnASilentDriveFollowWhenItIsBack) {
    const MediaResultPtr away = AddFile(1), here = AddFile(2);
    const auto drive = MoveToDrive(FileStoreFolders::GetThumbnailPrefix(away->GetHash()));
    auto silent = std::make_unique<test::SilentDrive>(drive);
    if (!*silent) GTEST_SKIP() << "may not mount a drive";

    std::vector<MediaResultPtr> rendered;
    publisher_.sub(topic::waterfall_thumbnails, std::weak_ptr(cache_), [&](const Bytes&, const auto& loaded) {
        for (const LoadedThumbnail& thumbnail : loaded) rendered.push_back(thumbnail.file);
    });
    const auto is_rendered = [&](const MediaResultPtr& file) {
        return PassTimeUntil([&] {
            publisher_.Process();
            return Contains(rendered, file);
        });
    };
    cache_->Start(workers_);
    cache_->Waterfall(PAGE, {away});
    cache_->WaitUntilFree();
    cache_->Waterfall(PAGE, {here});
    EXPECT_TRUE(is_rendered(here));
    EXPECT_FALSE(Contains(rendered, away));
    silent.reset();
    EXPECT_TRUE(is_rendered(away));
}

TEST_F(ThumbnailCacheTest, ThoseOnAnUnpluggedDriveFollowWhenItIsBack) {
    const MediaResultPtr file = AddFile(1);
    MoveToDrive(FileStoreFolders::GetThumbnailPrefix(file->GetHash()));
    const auto drive = MoveToDrive(FileStoreFolders::GetFilePrefix(file->GetHash()));
    publisher_.Process();
    cache_->Start(workers_);
    std::filesystem::rename(drive, folder_ / "unplugged");
    const TarvelBitmapPtr placeholder = cache_->GetThumbnail(file);
    EXPECT_EQ(cache_->GetCachedThumbnail(*file), placeholder);
    std::filesystem::rename(folder_ / "unplugged", drive);
    EXPECT_TRUE(PassTimeUntil([&] {
        publisher_.Process();
        return !cache_->HasThumbnailCached(*file);
    }));
    EXPECT_EQ(cache_->GetThumbnail(file)->GetSize(), (Resolution{150, 75}));
    EXPECT_THAT(shown_.Get(), ElementsAre(HasSubstr("A thumbnail error has occurred.")));
}

TEST_F(ThumbnailCacheTest, OneThatIsDueDuringASilenceIsMadeLater) {
    const MediaResultPtr file = AddFile(1);
    SetThumbnail(file, MakeJpeg(3, 50, 25));
    publisher_.Process();
    cache_->GetThumbnail(file);
    const test::SilentDrive silent(MoveToDrive(FileStoreFolders::GetFilePrefix(file->GetHash())));
    if (!silent) GTEST_SKIP() << "may not mount a drive";
    cache_->Start(workers_);
    EXPECT_TRUE(PassTimeUntil([&] {
        publisher_.Process();
        return db_->Read(action::file_maintenance_get_job, {}).has_value();
    }));
}

}  // namespace
}  // namespace tarvel::client
