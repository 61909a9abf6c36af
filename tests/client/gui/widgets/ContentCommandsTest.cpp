#include <fmt/format.h>
#include <gtest/gtest.h>

#include "client/gui/widgets/questions/ContentCommands.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

const ServiceKey SERVICE{"service"};

MediaSingletonPtr MakeFile(int number, StatusesToTags tags, std::optional<double> rating) {
    FileInfoManager info{number, Hash(std::string(32, static_cast<char>(number))), 10, IMAGE_PNG, 1, 1, {}, {}, {}, {}};
    auto ratings = std::make_shared<RatingsManager>();
    if (rating) ratings->ratings[SERVICE] = *rating;
    return std::make_shared<MediaSingleton>(std::make_shared<MediaResult>(
        info, std::make_shared<TagsManager>(ServiceKeysToStatusesToTags{{SERVICE, std::move(tags)}}, nullptr),
        std::make_shared<LocationsManager>(), ratings, std::make_shared<FileViewingStats>()));
}

std::vector<ContentUpdate> Apply(const KnownService& service, ContentUpdateAction action, JsonValue value,
                                 const std::vector<MediaSingletonPtr>& files) {
    const ContentType type = value.is_string() ? CONTENT_TYPE_MAPPINGS : CONTENT_TYPE_RATINGS;
    return GetContentCommandUpdates(
               {SERVICE, type, action, value}, service, files,
               [](const std::string&) { return std::vector<std::string>{"animal"}; }, [] { return "a typo"; })
        .value();
}

TEST(ContentCommands, ATagIsSetOrFlippedByWhatTheFilesHave) {
    struct Case {
        ServiceType service;
        ContentUpdateAction action;
        std::vector<std::vector<ContentStatus>> files;
        std::string expected;  // each with the numbers of the files that it changes
    };
    constexpr auto CURRENT = CONTENT_STATUS_CURRENT, PENDING = CONTENT_STATUS_PENDING;
    const Case cases[] = {
        {LOCAL_TAG, CONTENT_UPDATE_FLIP, {{CURRENT}, {}}, "add cat 2, add animal 12"},
        {LOCAL_TAG, CONTENT_UPDATE_FLIP, {{CURRENT}, {CURRENT}}, "delete cat 12"},
        {LOCAL_TAG, CONTENT_UPDATE_SET, {{CURRENT}}, ""},
        {TAG_REPOSITORY, CONTENT_UPDATE_SET, {{CURRENT}}, ""},
        {TAG_REPOSITORY, CONTENT_UPDATE_SET, {{CURRENT, CONTENT_STATUS_PETITIONED}, {}}, "rescind petition cat 1"},
        {TAG_REPOSITORY, CONTENT_UPDATE_FLIP, {{PENDING}, {}, {CURRENT}}, "pending cat 2, pending animal 123"},
        {TAG_REPOSITORY, CONTENT_UPDATE_FLIP, {{PENDING}, {CURRENT}}, "rescind pending cat 1"},
        {TAG_REPOSITORY, CONTENT_UPDATE_FLIP, {{CURRENT}}, "petition cat 1"},
    };
    for (const Case& test : cases) {
        std::vector<MediaSingletonPtr> files;
        for (const auto& statuses : test.files) {
            StatusesToTags tags;
            for (ContentStatus status : statuses) tags[status] = TagSet{"cat"};
            files.push_back(MakeFile(static_cast<int>(files.size()) + 1, tags, std::nullopt));
        }
        std::vector<std::string> texts;
        for (const ContentUpdate& update : Apply({SERVICE, test.service, "tags"}, test.action, "cat", files)) {
            std::string numbers;
            for (const Hash& hash : update.GetHashes()) numbers += std::to_string(hash.view().front());
            texts.push_back(fmt::format("{} {} {}", content_update_string_lookup[update.GetAction()],
                                        update.GetRow<MappingRow>().tag, numbers));
            EXPECT_EQ(update.GetReason() == "a typo", update.GetAction() == CONTENT_UPDATE_PETITION);
        }
        EXPECT_EQ(JoinTexts(texts, ", "), test.expected);
    }
}

TEST(ContentCommands, ARatingStepsByWholeStarsAndFlipsOff) {
    struct Case {
        int stars;
        bool allow_zero;
        ContentUpdateAction action;
        std::optional<double> before;
        std::vector<std::optional<double>> written;
    };
    const Case cases[] = {
        {5, false, CONTENT_UPDATE_INCREMENT, 0.5, {0.75}},
        {5, false, CONTENT_UPDATE_INCREMENT, 1.0, {}},
        {5, false, CONTENT_UPDATE_INCREMENT, std::nullopt, {0.0}},
        {5, true, CONTENT_UPDATE_DECREMENT, std::nullopt, {1.0}},
        {10, true, CONTENT_UPDATE_INCREMENT, 0.2, {0.3}},
        {1, false, CONTENT_UPDATE_INCREMENT, std::nullopt, {1.0}},
        {1, false, CONTENT_UPDATE_DECREMENT, 1.0, {}},
        {10, true, CONTENT_UPDATE_FLIP, 0.3, {std::nullopt}},
        {10, true, CONTENT_UPDATE_FLIP, 0.2, {0.3}},
        {10, true, CONTENT_UPDATE_SET, 0.3, {0.3}},
    };
    for (const Case& test : cases) {
        const KnownService service{SERVICE, LOCAL_RATING_NUMERICAL, "stars", test.stars, test.allow_zero};
        std::vector<std::optional<double>> written;
        for (const ContentUpdate& update : Apply(service, test.action, 0.3, {MakeFile(1, {}, test.before)}))
            written.push_back(update.GetRow<RatingRow>().rating);
        EXPECT_EQ(written, test.written) << "case " << &test - cases;
    }
}

}  // namespace

}  // namespace tarvel::client
