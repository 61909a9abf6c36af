// What the user asks for and is told.

#include <thread>

#include <gmock/gmock.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/commands/ApplicationCommand.h"
#include "client/core/commands/ContentUpdateTools.h"
#include "client/core/display/Colour.h"
#include "client/core/display/ReadableColour.h"
#include "client/core/display/ViewTools.h"
#include "client/core/jobs/JobKey.h"
#include "client/core/jobs/PopupReporter.h"
#include "client/core/services/KnownServices.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/Publisher.h"
#include "tests/support/TestClock.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {
namespace {

const ServiceKey TAGS{"tags"}, REPOSITORY{"repository"}, FILES{"files"};

struct Services : test::FakeServices {
    Services()
        : FakeServices({{TAGS, LOCAL_TAG, "my tags"},
                        {REPOSITORY, TAG_REPOSITORY, "their tags"},
                        {FILES, LOCAL_FILE_DOMAIN, "my files"}}) {}
};

TEST(ApplicationCommand, TextsAndStoredForms) {
    RegisterCoreObjects();
    ApplicationCommand tag(ApplicationCommand::Content{TAGS, CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, "a tag"});
    ApplicationCommand rating(
        ApplicationCommand::Content{ServiceKey("gone"), CONTENT_TYPE_RATINGS, CONTENT_UPDATE_SET, 0.5});
    EXPECT_EQ(ApplicationCommand().ToString(Services()), "archive_file");
    EXPECT_THAT(tag.ToString(Services()), testing::EndsWith("\"a tag\" for my tags"));
    EXPECT_THAT(rating.ToString(Services()), testing::EndsWith("\"0.5\" for unknown service!"));
    for (const auto& command : {ApplicationCommand(), tag, rating}) EXPECT_EQ(*command.Duplicate(), command);

    auto old = CreateFromString<ApplicationCommand>(R"([42, 1, [0, "duplicate_filter_not_dupes"]])");
    EXPECT_EQ(old->ToString(Services()), "duplicate_filter_false_positive");
    EXPECT_THROW(CreateFromString<ApplicationCommand>(R"([42, 2, [7, "a"]])"), SerialisationException);
}

TEST(ContentUpdateTools, TagsAndSummaries) {
    auto updates = ConvertServiceKeysToTagsToServiceKeysToContentUpdates(
        {Hash("1"), Hash("2")}, {{TAGS, {"a", "b"}}, {REPOSITORY, {"c"}}, {FILES, {}}}, Services());
    EXPECT_EQ(updates.size(), 2);
    EXPECT_EQ(updates[TAGS].size(), 2);
    EXPECT_EQ(updates[REPOSITORY].front().GetAction(), CONTENT_UPDATE_PEND);
    EXPECT_EQ(ConvertServiceKeysToContentUpdatesToPrettyString({{TAGS, updates[TAGS]}}, Services()),
              std::string("my tags->") + content_update_string_lookup[CONTENT_UPDATE_ADD] + " tags for 2 files");

    ContentUpdate archive(CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, Hashes{Hash("1"), Hash("2")});
    EXPECT_EQ(ConvertServiceKeysToContentUpdatesToPrettyString({{FILES, {archive}}}, Services()),
              std::string(content_update_string_lookup[CONTENT_UPDATE_ARCHIVE]) + " 2 files");
}

TEST(PopupReporter, ErrorsBecomeMessages) {
    test::TestClock clock(1000);
    Publisher publisher;
    std::vector<JobKeyPtr> shown;
    auto window = std::make_shared<int>();
    publisher.sub(topic::message, std::weak_ptr(window), [&](const JobKeyPtr& job_key) { shown.push_back(job_key); });
    {
        PopupReporter reporter(publisher);
        ShowText("some text");
        ShowException(std::make_exception_ptr(DataMissing("first\nsecond\nthird")));
        ShowException(std::make_exception_ptr(ShutdownException("the end")));
        ShowException(std::make_exception_ptr(InsufficientCredentialsException("The repository is full.")));
        EXPECT_EQ(GetNow(), 1000);  // the GUI thread does not wait
        std::thread([] { ShowException(std::make_exception_ptr(std::runtime_error("other"))); }).join();
        EXPECT_EQ(GetNow(), 1001);
    }
    ShowText("only in the log");
    publisher.Process();
    ASSERT_EQ(shown.size(), 4);
    EXPECT_EQ(shown[0]->GetIfHasVariable(popup_text_1), "some text");
    EXPECT_EQ(shown[1]->GetIfHasVariable(popup_title), "DataMissing");
    EXPECT_EQ(shown[1]->GetIfHasVariable(popup_text_1), "first");
    EXPECT_THAT(*shown[1]->GetIfHasVariable(popup_traceback), testing::HasSubstr("second\nthird"));
    EXPECT_EQ(shown[2]->ToString(), "The repository is full.");  // neither a kind nor a trace
}

TEST(Colour, Variations) {
    EXPECT_EQ(GetLighterDarkerColour({200, 200, 100}), (Colour{170, 170, 85}));
    EXPECT_EQ(GetLighterDarkerColour({0, 0, 0}), (Colour{65, 65, 65}));
    EXPECT_EQ(GetLighterDarkerColour({1, 2, 3}, 0), (Colour{1, 2, 3}));
    EXPECT_FALSE(GetDifferentLighterDarkerColour({200, 200, 200}) == GetLighterDarkerColour({200, 200, 200}));
    EXPECT_EQ(GetReadableColour({170, 0, 0}, {255, 255, 255}), (Colour{170, 0, 0}));
    EXPECT_EQ(GetReadableColour({170, 170, 170}, {0, 0, 0}), (Colour{170, 170, 170}));
    EXPECT_LT(GetReadableColour({255, 255, 240}, {255, 255, 255}).red, 230);
    EXPECT_TRUE(ColourIsBright(GetReadableColour({170, 0, 0}, {51, 51, 51})));
}

TEST(ViewTools, ZoomAsText) {
    EXPECT_EQ(ConvertZoomToPercentage(1), "100%");
    EXPECT_EQ(ConvertZoomToPercentage(1.0 / 3), "33.33%");
    EXPECT_EQ(ConvertZoomToPercentage(0.999999), "100%");
}

}  // namespace
}  // namespace tarvel::client
