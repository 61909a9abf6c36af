#include <fstream>

#include <gmock/gmock.h>
#include <opencv2/imgcodecs.hpp>

#include "client/core/services/KnownServices.h"
#include "client/media/duplicates/DuplicateComparison.h"
#include "client/media/duplicates/MergeDuplicates.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const ServiceKey TAGS{"tags"};
const ServiceKey REPOSITORY{"repository"};
const ServiceKey STARS{"stars"};
const Hash A{"a"};
const Hash B{"b"};

struct Services : test::FakeServices {
    Services()
        : FakeServices({{TAGS, LOCAL_TAG, ""}, {REPOSITORY, TAG_REPOSITORY, ""}, {STARS, LOCAL_RATING_NUMERICAL, ""}}) {
    }
};

MediaResult MakeFile(FileInfoManager info, const ServiceKeysToStatusesToTags& tags = {},
                     const LocationsManager& locations = {}, const RatingsManager& ratings = {}) {
    return MediaResult(std::move(info), std::make_shared<TagsManager>(tags, nullptr),
                       std::make_shared<LocationsManager>(locations), std::make_shared<RatingsManager>(ratings),
                       std::make_shared<FileViewingStats>());
}

FileInfoManager Info(Hash hash, int64_t size, Mime mime, int width, int height) {
    return {1, std::move(hash), size, mime, width, height, {}, {}, {}, {}};
}

ContentUpdate Mapping(ContentUpdateAction action, const char* tag, const Hash& hash) {
    return {CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, {hash}}};
}
ContentUpdate Rating(std::optional<double> rating, const Hash& hash) {
    return {CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{rating, {hash}}};
}

MediaResult MakeJudgedFile(const Hash& hash, const TagSet& tags, const ServiceKey& location, bool inbox,
                           const std::set<std::string>& urls, double rating) {
    ServiceKeysToStatusesToTags service_keys_to_tags;
    service_keys_to_tags[TAGS][CONTENT_STATUS_CURRENT] = service_keys_to_tags[REPOSITORY][CONTENT_STATUS_CURRENT] =
        tags;
    LocationsManager locations;
    locations.current = {{location, 0}};
    locations.inbox = inbox;
    locations.urls = urls;
    return MakeFile(Info(hash, 1, IMAGE_JPEG, 1, 1), service_keys_to_tags, locations, {{{STARS, rating}}});
}

class MergeDuplicatesTest : public testing::Test {
protected:
    ServiceKeysToContentUpdates Merge(ContentMergeAction action) {
        auto filter = std::make_shared<const TagFilter>(TagFilter::Rules{{":", FILTER_BLACKLIST}});
        DuplicateActionOptions options;
        options.tag_actions = {{TAGS, action, filter}, {REPOSITORY, action, filter}};
        options.rating_actions = {{STARS, action}};
        return MergeDuplicates(options, first, second, {}, services);
    }

    Services services;
    MediaResult first = MakeJudgedFile(A, {"x", "both"}, LOCAL_FILE_SERVICE_KEY, true, {"u"}, 0.5);
    MediaResult second = MakeJudgedFile(B, {"y", "both", "page:1"}, TRASH_SERVICE_KEY, false, {"u", "v"}, 0.25);
};

TEST_F(MergeDuplicatesTest, TagsAndRatings) {
    auto copied = Merge(CONTENT_MERGE_ACTION_COPY);
    EXPECT_THAT(copied[TAGS], ElementsAre(Mapping(CONTENT_UPDATE_ADD, "y", A)));
    EXPECT_THAT(copied[REPOSITORY], ElementsAre(Mapping(CONTENT_UPDATE_PEND, "y", A)));
    EXPECT_FALSE(copied.contains(STARS));

    auto moved = Merge(CONTENT_MERGE_ACTION_MOVE);
    EXPECT_THAT(moved[TAGS], ElementsAre(Mapping(CONTENT_UPDATE_ADD, "y", A), Mapping(CONTENT_UPDATE_DELETE, "both", B),
                                         Mapping(CONTENT_UPDATE_DELETE, "y", B)));
    EXPECT_FALSE(moved.contains(REPOSITORY));
    EXPECT_THAT(moved[STARS], ElementsAre(Rating(std::nullopt, B)));

    auto merged = Merge(CONTENT_MERGE_ACTION_TWO_WAY_MERGE);
    EXPECT_THAT(merged[REPOSITORY],
                ElementsAre(Mapping(CONTENT_UPDATE_PEND, "y", A), Mapping(CONTENT_UPDATE_PEND, "x", B)));
    EXPECT_THAT(merged[STARS], ElementsAre(Rating(0.5, B)));
}

TEST_F(MergeDuplicatesTest, ArchiveURLsAndDeletion) {
    DuplicateActionOptions options;
    EXPECT_THAT(MergeDuplicates(options, first, second, {}, services), IsEmpty());
    options.sync_archive = true;
    options.sync_urls_action = CONTENT_MERGE_ACTION_TWO_WAY_MERGE;
    auto updates = MergeDuplicates(options, first, second, {true, true, "worse"}, services);
    EXPECT_THAT(updates[COMBINED_LOCAL_FILE_SERVICE_KEY],
                ElementsAre(ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, Hashes{A}),
                            ContentUpdate(CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{{"v"}, {A}})));
    EXPECT_THAT(updates[LOCAL_FILE_SERVICE_KEY],
                ElementsAre(ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{A})));
    EXPECT_THAT(updates[TRASH_SERVICE_KEY],
                ElementsAre(ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{B})));
    EXPECT_EQ(updates[TRASH_SERVICE_KEY].front().GetReason(), "worse");
}

std::vector<std::string> Compare(DuplicateComparison& comparison, const MediaResult& shown, const MediaResult& other) {
    std::vector<std::string> texts;
    for (const auto& statement : comparison.GetDuplicateComparisonStatements(shown, other, {})) {
        texts.push_back(statement.text + " " + std::to_string(statement.score));
    }
    return texts;
}

TEST(DuplicateComparison, Records) {
    test::TestClock clock(100 * 86400);
    DuplicateComparison comparison([](const MediaResult&) { return std::filesystem::path(); });
    ServiceKeysToStatusesToTags tags;
    tags[TAGS][CONTENT_STATUS_PENDING] = {"x"};
    LocationsManager old, young;
    old.current = {{COMBINED_LOCAL_FILE_SERVICE_KEY, 0}};
    young.current = {{COMBINED_LOCAL_FILE_SERVICE_KEY, 40 * 86400}};
    auto full_hd = MakeFile(Info(A, 3000, IMAGE_JPEG, 1920, 1080), tags, old);
    auto hd = MakeFile(Info(B, 1000, VIDEO_WEBM, 1280, 720), {}, young);
    EXPECT_THAT(Compare(comparison, full_hd, hd),
                ElementsAre("2.9KB >> 1,000B 20", "1080p >> 720p 50", "both 16:9 0", "image/jpg vs video/webm 0",
                            "1 tag >> 0 tags 8", "3 months 10 days ago older than 2 months ago 4"));

    auto odd = MakeFile(Info(A, 1010, VIDEO_WEBM, 1281, 720));
    auto unknown = MakeFile(Info(A, 0, VIDEO_WEBM, 0, 720));
    EXPECT_THAT(Compare(comparison, odd, MakeFile(Info(B, 1000, VIDEO_WEBM, 1280, 720))),
                ElementsAre("1,010B ≈ 1,000B 0", "1,281x720 (unusual) > 720p 20", "unusual < 16:9 -10"));
    EXPECT_THAT(Compare(comparison, odd, unknown), IsEmpty());
}

TEST(DuplicateComparison, LooksIntoImages) {
    test::TemporaryFolder folder;
    cv::Mat picture(64, 64, CV_8UC3);
    cv::randu(picture, 0, 255);
    auto path = [&](const MediaResult& file) { return folder.path() / file.GetHash().str(); };
    auto write = [&](const char* name, const char* extension, const cv::Mat& pixels, int quality) {
        std::vector<uchar> bytes;
        cv::imencode(extension, pixels, bytes, {cv::IMWRITE_JPEG_QUALITY, quality});
        std::ofstream(folder.path() / name, std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    };
    write("good", ".jpg", picture, 95);
    write("bad", ".jpg", picture, 20);
    write("png", ".png", cv::imread((folder.path() / "good").string()), 0);

    DuplicateComparison comparison(path);
    auto good = MakeFile(Info(Hash("good"), 1, IMAGE_JPEG, 64, 64));
    auto bad = MakeFile(Info(Hash("bad"), 1, IMAGE_JPEG, 64, 64));
    auto png = MakeFile(Info(Hash("png"), 1, IMAGE_PNG, 64, 64));
    EXPECT_EQ(comparison.GetDuplicateComparisonScore(good, bad, {}), 20);
    EXPECT_EQ(comparison.GetDuplicateComparisonScore(good, png, {}), 100);
    EXPECT_EQ(comparison.GetDuplicateComparisonScore(png, good, {}), -100);
}

}  // namespace
}  // namespace tarvel::client
